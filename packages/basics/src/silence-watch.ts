const PERIOD_MS = 2000
const LONGEST_SILENCE_MS = 10_000
/** A watch that asks later than this was itself busy or asleep, and has not read the other process's answers either. */
const LATE_MS = 1000

interface SilenceWatchOptions {
  /** Asks for a sign of life. */
  ask(): void
  /** Whether the process is known to work although it says nothing. */
  isExcused(): boolean
  /** The process hangs. Called again and again until the watch ends. */
  hung(): void
  /** In ms, by a clock that only ever goes forward. */
  now?(): number
}

/** Asks another process for signs of life, and notices when it hangs. */
export class SilenceWatch {
  readonly #now: () => number
  readonly #timer: ReturnType<typeof setInterval>
  #heardAt: number
  #longestWorkMs = 0

  constructor({ ask, hung, isExcused, now = () => performance.now() }: SilenceWatchOptions) {
    this.#now = now
    this.#heardAt = now()
    let expectedAt = now() + PERIOD_MS
    this.#timer = setInterval(() => {
      const at = now()
      if (at - expectedAt > LATE_MS || isExcused()) this.#heardAt = at
      expectedAt = at + PERIOD_MS
      if (at - this.#heardAt > LONGEST_SILENCE_MS + this.#longestWorkMs) hung()
      else ask()
    }, PERIOD_MS)
  }

  /** The process has answered. `longestWorkMs` is the time for which it may now have good reason to answer nothing. */
  heard(longestWorkMs = 0): void {
    this.#heardAt = this.#now()
    this.#longestWorkMs = longestWorkMs
  }

  end(): void {
    clearInterval(this.#timer)
  }
}
