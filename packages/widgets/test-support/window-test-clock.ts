import type { WindowClock } from '../src/engine/window-clock.ts'

/** Timers that run when the test lets time pass. */
export class WindowTestClock implements WindowClock {
  #now = 0
  readonly #timers = new Set<{ at: number; run: () => void }>()

  now = () => this.#now

  after = (ms: number, run: () => void) => {
    const timer = { at: this.#now + ms, run }
    this.#timers.add(timer)
    return () => {
      this.#timers.delete(timer)
    }
  }

  nextFrame = (run: () => void) => this.after(16, run)

  /** Lets time pass, and then the promises settle that follow from the timers. */
  async pass(ms: number): Promise<void> {
    const end = this.#now + ms
    for (;;) {
      const due = [...this.#timers].filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0]
      if (!due) break
      this.#now = due.at
      this.#timers.delete(due)
      due.run()
      await settled()
    }
    this.#now = end
  }
}

export const settled = () => new Promise<void>((resolve) => setTimeout(resolve))
