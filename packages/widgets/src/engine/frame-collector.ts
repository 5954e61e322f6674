import { type WindowClock, windowClock } from './window-clock.ts'

/** Collects what has to be done before the next drawing, and does it in one go, so that React draws once. */
class FrameCollector {
  readonly #clock: WindowClock
  readonly #jobs = new Set<() => void>()

  constructor(clock: WindowClock) {
    this.#clock = clock
  }

  /** Once, however often it is asked for before the frame. */
  request(job: () => void): void {
    if (this.#jobs.size === 0) this.#clock.nextFrame(() => this.#run())
    this.#jobs.add(job)
  }

  cancel(job: () => void): void {
    this.#jobs.delete(job)
  }

  #run(): void {
    const jobs = [...this.#jobs]
    this.#jobs.clear()
    for (const job of jobs) job()
  }
}

/** The window's own: every view that follows live values redraws through it. */
export const windowFrames = new FrameCollector(windowClock)
