/** A window over an installed browser, and what an application needs around it. */

export * from './page/key-patterns.ts'
export type * from './platform.ts'
