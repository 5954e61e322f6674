/** A window over an installed browser, and what an application needs around it. */

export { createPlatform } from './create-platform.ts'
export * from './page/key-patterns.ts'
export type * from './platform.ts'
export * from './system/origin-fetch.ts'
export * from './system/update-feed.ts'
