import type { Clock } from '../base/clock.ts'

const FIRST_MS = 1000
const LONGEST_MS = 30_000

/** The growing pauses between attempts that fail. */
export class RetryPause {
  readonly #clock: Pick<Clock, 'monotonic'>
  #until = Number.NEGATIVE_INFINITY
  #nextMs = FIRST_MS

  constructor(clock: Pick<Clock, 'monotonic'>) {
    this.#clock = clock
  }

  get isOver(): boolean {
    return this.#clock.monotonic() >= this.#until
  }

  /** Begins the next pause, of `ms` when given. Answers whether it is the first. */
  fail(ms = this.#nextMs): boolean {
    const isFirst = this.#nextMs === FIRST_MS
    this.#until = this.#clock.monotonic() + ms
    this.#nextMs = Math.min(this.#nextMs * 2, LONGEST_MS)
    return isFirst
  }

  reset(): void {
    this.#until = Number.NEGATIVE_INFINITY
    this.#nextMs = FIRST_MS
  }
}
