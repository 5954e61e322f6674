/**
 * Two clocks: the wall clock for what is shown or stored, and one that only ever goes forward for what is measured
 * (holds, silence, token age), so that a time correction neither ends nor prolongs anything. What is deleted by its age
 * goes by neither, but by the date in `trusted-date.ts`.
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

/** Node runs a timer with a longer delay at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1

/** The last moment that a date can name. */
export const LATEST_TIME = 8_640_000_000_000_000
