/** A run and its continuations may each wait so long before the host takes the silent engine for one that hangs. */
export const MOST_WAITING_MS = 3000

/**
 * How long script code may run. Time in which the engine only waits does not count, such as for a slow disk that takes
 * the record of each write: a script that is cut off there has opened a valve and does not close it.
 */
export class TimeLimit {
  #limit = Number.POSITIVE_INFINITY
  #startedAt = 0
  #workedBefore: number | undefined

  start(milliseconds: number): void {
    this.#limit = milliseconds
    this.#startedAt = performance.now()
    this.#workedBefore = undefined
  }

  get isOver(): boolean {
    const passed = performance.now() - this.#startedAt
    return passed > this.#limit + MOST_WAITING_MS || this.isWorkedOff()
  }

  /** Whether the engine has worked for the whole time, and for so many ms more. */
  isWorkedOff(more = 0): boolean {
    const limit = this.#limit + more
    // Only now, since it takes a while to read: most scripts end before anybody looks at their time.
    this.#workedBefore ??= timeWorked()
    return performance.now() - this.#startedAt > limit && timeWorked() - this.#workedBefore > limit
  }
}

/** In ms, of this thread. Node before 22.19 knows only that of the whole process. */
function timeWorked(): number {
  const { user, system } = process.threadCpuUsage ? process.threadCpuUsage() : process.cpuUsage()
  return (user + system) / 1000
}
