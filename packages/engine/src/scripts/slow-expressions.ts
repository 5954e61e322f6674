/** After an evaluation, no slow expression is evaluated for so many times as long as it took. */
const PAUSE = 2

/** Slow expressions take turns, with pauses that leave most of the time to the engine's other work. */
export class SlowExpressions {
  /** The evaluations that wait, the oldest first. */
  readonly #waiting = new Set<() => void>()
  #pause: NodeJS.Timeout | undefined

  /** Whether a slow expression can be evaluated at once. */
  get isFree(): boolean {
    return this.#pause === undefined
  }

  /** Lets an evaluation wait for its turn. It runs once, however often it is added until then. */
  add(evaluate: () => void): void {
    this.#waiting.add(evaluate)
  }

  /** A slow expression was evaluated, which took so many ms. */
  charge(ms: number): void {
    clearTimeout(this.#pause)
    this.#pause = setTimeout(() => {
      this.#pause = undefined
      const [next] = this.#waiting
      if (!next) return
      this.#waiting.delete(next)
      next()
    }, PAUSE * ms).unref()
  }

  dispose(): void {
    clearTimeout(this.#pause)
    this.#waiting.clear()
  }
}
