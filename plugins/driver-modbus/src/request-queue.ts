import { type Job, RoadUser } from './turns.ts'

export const TOO_LATE = 'write timeout'

/**
 * The requests of one connection, of which each gets its turn on the road. A poll queues its requests one after
 * another, so that writes slip in between. Requests that belong together, such as reading a register and writing it
 * back, are one job.
 */
export class RequestQueue {
  readonly #user: RoadUser
  /** The running and the waiting jobs, and how each is told of a failure. */
  readonly #jobs = new Map<Job, (error: Error) => void>()
  #closed: Error | undefined

  constructor(user = new RoadUser()) {
    this.#user = user
  }

  /** Lets all jobs pass that are due before it. A job whose turn has not come by `startBefore` fails then. */
  run<Result>(job: () => Promise<Result>, due = performance.now(), startBefore?: number): Promise<Result> {
    if (this.#closed) return Promise.reject(this.#closed)
    return new Promise((resolve, reject) => {
      let timer: NodeJS.Timeout | undefined
      const start = () => {
        clearTimeout(timer)
        const end = () => void this.#jobs.delete(turn)
        return job().then(resolve, reject).then(end)
      }
      const turn = { user: this.#user, due, start }
      this.#jobs.set(turn, reject)
      if (startBefore !== undefined) {
        const giveUp = () => {
          this.#user.turns.remove(new Set([turn]))
          this.#jobs.delete(turn)
          reject(new Error(TOO_LATE))
        }
        timer = setTimeout(giveUp, startBefore - performance.now())
      }
      this.#user.turns.add(turn)
    })
  }

  /** Lets writes pass for a while. */
  runRead<Result>(job: () => Promise<Result>): Promise<Result> {
    return this.run(job, this.#user.readDue)
  }

  /** To be asked before each request: the job that runs when the queue is closed has failed, too. */
  throwIfClosed(): void {
    if (this.#closed) throw this.#closed
  }

  /** Fails the running and all waiting jobs at once. */
  close(cause: string): void {
    this.#closed ??= new Error(cause)
    this.#user.turns.remove(new Set(this.#jobs.keys()))
    for (const fail of this.#jobs.values()) fail(this.#closed)
  }
}
