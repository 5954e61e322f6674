/** How long nothing slow is evaluated after an evaluation, as a multiple of its time. */
const PAUSE = 2

/** Slow expressions take turns, with pauses that leave most of the time to the engine's other work. */
export class SlowExpressions {
  /** The one that has waited longest first. */
  readonly #waiting = new Set<() => void>()
  #pause: NodeJS.Timeout | undefined

  /** Whether one can be evaluated at once. */
  get isFree(): boolean {
    return this.#pause === undefined
  }

  /** Evaluates one in its turn, once, however often it is asked for until then. */
  add(evaluate: () => void): void {
    this.#waiting.add(evaluate)
  }

  /** One has been evaluated, for so many ms. */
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
