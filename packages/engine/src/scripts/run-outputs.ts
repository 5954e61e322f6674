import type { ScriptTrigger } from '@zelmora/project-schema'
import type { Again } from './tag-news.ts'

/**
 * What a run has switched on and not off again, by itself or later by its timers. It may switch that off also when its
 * operator has left.
 */
export class RunOutputs {
  /** What has started the run. */
  readonly trigger: ScriptTrigger['type']
  /** Set where a deploy has ended the run before. */
  readonly again: Again | undefined
  /** By tag, when it was last set, in monotonic time. */
  readonly #setAt = new Map<string, number>()
  /** The tags for which an "off" is on its way. */
  readonly ending = new Set<string>()
  /**
   * The run has done something: it could not begin anew. But what it has only switched off before its first pause, it leaves
   * out then.
   */
  hasActed = false
  /** The value of a device for which the run was too early to write something. */
  lacking: string | undefined
  /** The run has switched on something at a device. */
  hasBegun = false
  /** An alarm tells already that the run cannot go on. */
  isReported = false

  constructor(trigger: ScriptTrigger['type'], again?: Again) {
    this.trigger = trigger
    this.again = again
  }

  get tags(): string[] {
    return [...this.#setAt.keys()]
  }

  has(tag: string): boolean {
    return this.#setAt.has(tag)
  }

  setAt(tag: string): number | undefined {
    return this.#setAt.get(tag)
  }

  set(tag: string, askedAt: number): void {
    this.#setAt.set(tag, askedAt)
    this.ending.delete(tag)
  }

  /** To be called when the tag is off by a write that was asked for then. The run may have set it again since. */
  forget(tag: string, askedAt: number): void {
    if ((this.#setAt.get(tag) ?? askedAt) <= askedAt) this.#setAt.delete(tag)
  }
}
