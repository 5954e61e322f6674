/**
 * Two clocks: the wall clock for times that are shown or stored, and one that only ever goes forward for spans that are
 * measured (holds, silence, token age), so that a time correction neither ends nor prolongs anything. Old data is
 * deleted by neither, but by the date in `trusted-date.ts`.
 */
export interface Clock {
  /** Milliseconds since 1970. */
  now(): number
  /** Milliseconds since some fixed moment. */
  monotonic(): number
}

export const systemClock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
}

/** Node fires a timer with a longer delay at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1

/** The last moment that a date can name. */
export const LATEST_TIME = 8_640_000_000_000_000
