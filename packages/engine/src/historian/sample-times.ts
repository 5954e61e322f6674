import type { Vqt } from '@zelmora/plugin-api'

/** Clocks that differ by less are taken as one. */
export const ONE_CLOCK_MS = 1000
/** So long a server may collect values before it sends them. */
const LONGEST_WAIT_MS = 60_000
/** The least delay is looked for in this period and the one before: no usable clock goes wrong by much in that time. */
const PERIOD_MS = 5 * 60_000

/**
 * Every sample of a tag stands on one clock, the engine's, in the order in which the values came: only then do an outage,
 * a heartbeat and the values of a device whose clock is off follow each other as they did. A value may come late because
 * it waited in its server or because that clock is slow. The least delay of the last minutes is taken for the clock's,
 * and what others have beyond it for their waiting.
 */
export class SampleTimes {
  #periodStart = Number.NEGATIVE_INFINITY
  /** The least delay of this period, and that of the one before. */
  #leastDelay = Number.POSITIVE_INFINITY
  #leastBefore = Number.POSITIVE_INFINITY

  /** The time of a value that comes now, after the sample of `last`. */
  next(value: Vqt, now: number, last = Number.NEGATIVE_INFINITY): number {
    // A last sample that lies ahead is from before the engine's clock was set back, and does not count.
    const before = last <= now + ONE_CLOCK_MS ? last : Number.NEGATIVE_INFINITY
    return Math.max(before, this.#measuredAt(value, now, before))
  }

  #measuredAt({ q, ts: own }: Vqt, now: number, before: number): number {
    const delay = now - own
    const isOneClock = Math.abs(delay) <= ONE_CLOCK_MS
    // Values that are not good are often dated by the engine itself, and tell nothing of the device's clock.
    if (q !== 'good') return isOneClock ? Math.floor(own) : now
    const waited = this.#waited(isOneClock ? 0 : delay, now)
    if (isOneClock) return Math.floor(own)
    if (waited <= LONGEST_WAIT_MS && now - waited >= before) return Math.floor(now - waited)
    this.#leastDelay = delay
    this.#leastBefore = Number.POSITIVE_INFINITY
    return now
  }

  #waited(delay: number, now: number): number {
    const age = now - this.#periodStart
    if (age >= PERIOD_MS || age < 0) {
      this.#leastBefore = age < 2 * PERIOD_MS ? this.#leastDelay : Number.POSITIVE_INFINITY
      this.#leastDelay = Number.POSITIVE_INFINITY
      this.#periodStart = now
    }
    this.#leastDelay = Math.min(this.#leastDelay, delay)
    return delay - Math.min(this.#leastDelay, this.#leastBefore)
  }
}
