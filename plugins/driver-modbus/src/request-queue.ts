interface Job {
  start(): void
  fail(error: Error): void
}

/**
 * Lets one job at a time use the link, first come first served. A poll queues one request after another, so that writes
 * slip in between; what belongs together, such as reading a register and writing it back, is one job.
 */
export class RequestQueue {
  readonly #waiting: Job[] = []
  #running: Job | undefined
  #closed: Error | undefined

  run<Result>(job: () => Promise<Result>): Promise<Result> {
    if (this.#closed) return Promise.reject(this.#closed)
    return new Promise((resolve, reject) => {
      const start = () => {
        job()
          .then(resolve, reject)
          .then(() => this.#next())
      }
      this.#waiting.push({ start, fail: reject })
      if (!this.#running) this.#next()
    })
  }

  /** Fails the running and all waiting jobs at once. */
  close(cause: string): void {
    this.#closed ??= new Error(cause)
    this.#running?.fail(this.#closed)
    for (const job of this.#waiting.splice(0)) job.fail(this.#closed)
  }

  #next(): void {
    this.#running = this.#waiting.shift()
    this.#running?.start()
  }
}
