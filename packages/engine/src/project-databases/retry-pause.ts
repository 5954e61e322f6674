import { GrowingPause } from '@zelmora/basics'
import type { Clock } from '../base/clock.ts'

/** Tells when what failed may be tried again. */
export class RetryPause {
  readonly #clock: Pick<Clock, 'monotonic'>
  readonly #growing = new GrowingPause()
  #until = Number.NEGATIVE_INFINITY

  constructor(clock: Pick<Clock, 'monotonic'>) {
    this.#clock = clock
  }

  get isOver(): boolean {
    return this.#clock.monotonic() >= this.#until
  }

  /** Begins the next pause. Answers whether it is the first. */
  fail(): boolean {
    const isFirst = this.#until === Number.NEGATIVE_INFINITY
    this.#until = this.#clock.monotonic() + this.#growing.take()
    return isFirst
  }

  reset(): void {
    this.#until = Number.NEGATIVE_INFINITY
    this.#growing.reset()
  }
}
