/** What the tests of other packages use of the engine's: small projects and played devices. */

export * from './host-scripts.ts'
export * from './played-device.ts'
export * from './recorded-past.ts'
export * from './small-plant.ts'
export * from './test-project.ts'
