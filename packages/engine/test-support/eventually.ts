import { vi } from 'vitest'

/** Waits for something outside the test, in a socket or a timer of the engine, for as long as a busy machine needs. */
export const eventually = <Result>(check: () => Result | Promise<Result>): Promise<Result> =>
  vi.waitFor(check, { timeout: 30_000, interval: 5 })
