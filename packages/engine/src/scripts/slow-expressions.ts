/** How long nothing slow is evaluated after an evaluation, as a multiple of its time. */
const PAUSE = 2

/** An expression that takes so long that the engine's other work must not wait for it. */
export interface SlowExpression {
  /** Charges its time. */
  evaluate(): void
  /** The time that it has had, in ms. */
  spent: number
}

/**
 * Evaluates slow expressions one at a time, with a pause after each that leaves most of the time to others. Next is
 * always the one that has had the least time: so one that takes little is tried often, and none waits for those that
 * never end.
 */
export class SlowExpressions {
  readonly #waiting = new Set<SlowExpression>()
  #timer: NodeJS.Timeout | undefined
  #pausedUntil = 0
  /** What the last one had spent: whoever comes back after a time has no more to claim than the others. */
  #level = 0

  /** Whether it can be evaluated at once: the pause is over, and no other waits. */
  isNext(expression: SlowExpression): boolean {
    const others = this.#waiting.size - (this.#waiting.has(expression) ? 1 : 0)
    return others === 0 && performance.now() >= this.#pausedUntil
  }

  /** One has been evaluated, for so many ms. */
  charge(expression: SlowExpression, ms: number): void {
    this.#waiting.delete(expression)
    expression.spent += ms
    this.#pausedUntil = performance.now() + PAUSE * ms
  }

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
    this.#level = next.spent
    next.evaluate()
  }
}
