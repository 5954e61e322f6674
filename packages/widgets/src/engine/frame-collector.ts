import { type WindowClock, windowClock } from './window-clock.ts'

/**
 * Collects work that has to be done before the next drawing, and does it all at once, so that React draws only once.
 */
class FrameCollector {
  readonly #clock: WindowClock
  readonly #jobs = new Set<() => void>()

  constructor(clock: WindowClock) {
    this.#clock = clock
  }

  /** Does the job before the next drawing: once, however often it is requested until then. */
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

/** The collector of the window, through which every view that follows live values redraws. */
export const windowFrames = new FrameCollector(windowClock)
