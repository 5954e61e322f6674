/** How long nothing slow is evaluated after an evaluation, as a multiple of its time. */
const PAUSE = 2

/** An expression that takes so long that the engine's other work must not wait for it. */
export interface SlowExpression {
  evaluate(): void
  /** The time that it has had, in ms. */
  spent: number
}

/**
 * Evaluates slow expressions one at a time, with a pause after each that leaves most of the time to others. Next is always the one that
 * has had the least time: so an expression that fails at once is tried often, and none waits for those that never end.
 */
export class SlowExpressions {
  readonly #waiting = new Set<SlowExpression>()
  #timer: NodeJS.Timeout | undefined
  #pausedUntil = 0
  /** What the last one had spent: whoever comes back after a time has no more to claim than the others. */
  #level = 0

  /** Evaluates it once, soon, however often it is asked for until then. */
  add(expression: SlowExpression): void {
    if (this.#waiting.has(expression)) return
    expression.spent = Math.max(expression.spent, this.#level)
    this.#waiting.add(expression)
    this.#plan()
  }

  dispose(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#waiting.clear()
  }

  #plan(): void {
    if (this.#timer || this.#waiting.size === 0) return
    const pause = Math.max(0, this.#pausedUntil - performance.now())
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      this.#evaluateNext()
      this.#plan()
    }, pause).unref()
  }

  #evaluateNext(): void {
    let next: SlowExpression | undefined
    for (const expression of this.#waiting) if (!next || expression.spent < next.spent) next = expression
    if (!next) return
    this.#waiting.delete(next)
    this.#level = next.spent
    const start = performance.now()
    next.evaluate()
    const end = performance.now()
    next.spent += end - start
    this.#pausedUntil = end + PAUSE * (end - start)
  }
}
