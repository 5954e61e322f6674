/** The parts of the engine's test support that tests of other packages use: small projects and played devices. */

export * from './host-scripts.ts'
export * from './played-device.ts'
export * from './recorded-past.ts'
export * from './small-plant.ts'
export * from './test-project.ts'
