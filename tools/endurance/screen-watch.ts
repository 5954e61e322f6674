import { setTimeout as pause } from 'node:timers/promises'
import type { OperatorWindow } from './window.ts'

/** Looks at the screen once a second. */
export class ScreenWatch {
  /** The greatest age in seconds of a value that looked good. */
  oldest = 0
  readonly #window: Pick<OperatorWindow, 'values'>
  #isOver = false
  readonly #finished: Promise<void>

  constructor(window: Pick<OperatorWindow, 'values'>) {
    this.#window = window
    this.#finished = this.#look()
  }

  stop(): Promise<void> {
    this.#isOver = true
    return this.#finished
  }

  async #look(): Promise<void> {
    while (!this.#isOver) {
      const ages = (await this.#window.values()).map(({ age = 0 }) => age)
      this.oldest = Math.max(this.oldest, ...ages)
      await pause(1000)
    }
  }
}
