import type { Clock } from '../src/base/clock.ts'

/** A clock that stands still until a test lets time pass, so that nothing depends on the speed of the machine. */
export class TestClock implements Clock {
  #wall: number
  #monotonic = 1000

  constructor(start = Date.UTC(2025, 5, 2, 12)) {
    this.#wall = start
  }

  now = () => this.#wall
  monotonic = () => this.#monotonic

  pass(ms: number): void {
    this.#wall += ms
    this.#monotonic += ms
  }

  /** Sets the time of day ahead, or back, as a correction does. */
  correct(ms: number): void {
    this.#wall += ms
  }
}
