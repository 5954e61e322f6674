/** Opens pages of window code in a real browser, for the tests of every package that draws. */

export * from './finger.ts'
export * from './installed-browser.ts'
export * from './page-server.ts'
export * from './page-time.ts'
export * from './test-browser.ts'
