import type { Clock } from '../base/clock.ts'

/** How many runs begin in so many ms, of all scripts together. */
const PACE = { windowMs: 100, runs: 200 }

/**
 * Runs that may come in floods, such as those for measured values. They take half the time at most, so that a button's
 * script comes in between. The others wait, and the run that has waited longest is next.
 */
export class PacedRuns {
  readonly #clock: Pick<Clock, 'monotonic'>
  readonly #takeTurn: (work: () => void) => void
  #waiting: (() => void)[] = []
  #window = { start: Number.NEGATIVE_INFINITY, runs: 0, workedMs: 0 }
  #timer: NodeJS.Timeout | undefined

  /** `takeTurn` runs its work when no other script code has the turn. */
  constructor(clock: Pick<Clock, 'monotonic'>, takeTurn: (work: () => void) => void) {
    this.#clock = clock
    this.#takeTurn = takeTurn
  }

  add(run: () => void): void {
    this.#waiting.push(run)
    this.#takeTurn(() => this.#runNext())
  }

  /** Drops the runs that wait. */
  clear(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#waiting = []
  }

  #runNext(): void {
    if (this.#timer || this.#waiting.length === 0) return
    const now = this.#clock.monotonic()
    const { start, runs, workedMs } = this.#window
    const end = start + Math.max(PACE.windowMs, 2 * workedMs)
    if (now >= end) {
      this.#window = { start: now, runs: 0, workedMs: 0 }
    } else if (runs === PACE.runs || 2 * workedMs >= PACE.windowMs) {
      this.#timer = setTimeout(() => this.#goOn(), end - now).unref()
      return
    }
    this.#waiting.shift()!()
    this.#window.runs += 1
    this.#window.workedMs += this.#clock.monotonic() - now
  }

  #goOn(): void {
    this.#timer = undefined
    for (const _ of this.#waiting) this.#takeTurn(() => this.#runNext())
  }
}
