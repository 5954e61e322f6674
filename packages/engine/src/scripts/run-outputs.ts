/** A run that has switched an output on more often goes on for ever, like a light that blinks. */
const MOST_TIMES = 3

/**
 * What a run has switched on and not off again, by itself or later by its timers. It may switch that off also when its
 * operator has left.
 */
export class RunOutputs {
  /** Whether the run begins anew with each start of the station, and so takes up by itself what it had left. */
  readonly beginsAnew: boolean
  /** By tag, when it was last set, in monotonic time. */
  readonly #setAt = new Map<string, number>()
  /** The tags for which an "off" is on its way. */
  readonly ending = new Set<string>()
  /** An alarm tells already that the run cannot go on. */
  isReported = false
  readonly #times = new Map<string, number>()

  constructor({ beginsAnew }: { beginsAnew: boolean }) {
    this.beginsAnew = beginsAnew
  }

  get tags(): string[] {
    return [...this.#setAt.keys()]
  }

  has(tag: string): boolean {
    return this.#setAt.has(tag)
  }

  set(tag: string, askedAt: number): void {
    this.#setAt.set(tag, askedAt)
    this.ending.delete(tag)
    this.#times.set(tag, (this.#times.get(tag) ?? 0) + 1)
  }

  /** To be called when the tag is off by a write that was asked for then. The run may have set it again since. */
  forget(tag: string, askedAt: number): void {
    if ((this.#setAt.get(tag) ?? askedAt) <= askedAt) this.#setAt.delete(tag)
  }

  isRepeated(tag: string): boolean {
    return (this.#times.get(tag) ?? 0) > MOST_TIMES
  }
}
