/**
 * A run and its continuations may each last so much longer while the engine only waits. After that the host would take
 * the silent engine for one that hangs.
 */
export const MOST_WAITING_MS = 3000

/**
 * How long script code may run. Time in which the engine only waits does not count, such as for a slow disk that takes
 * the audit row of each write: a script that is cut off there may have opened a valve that it then does not close.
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
    // Read only now, since that takes a while, and most scripts end before anybody looks at their time.
    this.#workedBefore ??= timeWorked()
    return performance.now() - this.#startedAt > limit && timeWorked() - this.#workedBefore > limit
  }
}

/** The time in ms for which this thread has worked. Node before 22.19 knows only the time of the whole process. */
function timeWorked(): number {
  const { user, system } = process.threadCpuUsage ? process.threadCpuUsage() : process.cpuUsage()
  return (user + system) / 1000
}
