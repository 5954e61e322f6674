/** For so long, a read lets writes pass that were asked for after it. */
export const READS_YIELD_MS = 2000

interface Job {
  queue: RequestQueue
  /** The job passes all jobs that are asked for after this time. */
  due: number
  start(): Promise<void>
  fail(error: Error): void
}

/** Decides whose job is next. Devices that are wired to one serial line share these turns. */
export class Turns {
  #waiting: Job[] = []
  #running: Job | undefined

  add(job: Job): void {
    const at = this.#waiting.findIndex(({ due }) => due > job.due)
    this.#waiting.splice(at < 0 ? this.#waiting.length : at, 0, job)
    if (!this.#running) this.#next()
  }

  /** Fails the queue's jobs. A running one keeps its turn until it ends, since its request is under way. */
  fail(queue: RequestQueue, error: Error): void {
    const isOf = (job: Job) => job.queue === queue
    const failing = [this.#running, ...this.#waiting].filter((job) => job !== undefined).filter(isOf)
    this.#waiting = this.#waiting.filter((job) => !isOf(job))
    for (const job of failing) job.fail(error)
  }

  #next(): void {
    this.#running = this.#waiting.shift()
    this.#running?.start().then(() => this.#next())
  }
}

/**
 * Lets one job at a time use the link, first come first served. A poll queues its requests one after another, so that
 * writes slip in between. Requests that belong together, such as reading a register and writing it back, are one job.
 */
export class RequestQueue {
  readonly #turns: Turns
  #closed: Error | undefined

  constructor(turns = new Turns()) {
    this.#turns = turns
  }

  /** Lets jobs pass that are asked for up to `yieldMs` later. */
  run<Result>(job: () => Promise<Result>, yieldMs = 0): Promise<Result> {
    if (this.#closed) return Promise.reject(this.#closed)
    return new Promise((resolve, reject) => {
      const start = () => job().then(resolve, reject)
      this.#turns.add({ queue: this, due: performance.now() + yieldMs, start, fail: reject })
    })
  }

  /** To be asked before each request: the job that runs when the queue is closed has failed, too. */
  throwIfClosed(): void {
    if (this.#closed) throw this.#closed
  }

  /** Fails the running and all waiting jobs at once. */
  close(cause: string): void {
    this.#closed ??= new Error(cause)
    this.#turns.fail(this, this.#closed)
  }
}
