/** Further work starts in the same turn of the event loop only while the turn has taken less than this. */
const TURN_MS = 10

/**
 * Script code that is due, in order. If all of it ran at once, operators and devices would have to wait for the sum of
 * its time limits: here they get their turn in between.
 */
export class ScriptTurns {
  readonly #onFailure: (error: unknown) => void
  #due: (() => void)[] = []

  constructor(onFailure: (error: unknown) => void) {
    this.#onFailure = onFailure
  }

  /** Runs the work in a later turn of the event loop. */
  add(work: () => void): void {
    this.#due.push(work)
    if (this.#due.length === 1) setImmediate(() => this.#runDue())
  }

  #runDue(): void {
    const present = this.#due.length
    const end = performance.now() + TURN_MS
    let done = 0
    try {
      do this.#due[done++]!()
      while (done < present && performance.now() < end)
    } catch (error) {
      this.#onFailure(error)
    }
    this.#due = this.#due.slice(done)
    if (this.#due.length > 0) setImmediate(() => this.#runDue())
  }
}
