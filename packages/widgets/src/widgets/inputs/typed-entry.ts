import type { TagValue } from '@zelmora/plugin-api'
import { parseUngroupedNumber } from '@zelmora/project-schema'
import { type WindowClock, windowClock } from '../../engine/window-clock.ts'

/** The tag behind a field. */
export interface EntryTarget {
  /** The present value of the tag as text. */
  shown: string
  canWrite: boolean
  user: string | null
  /** The value that a text writes; `undefined` for a text that must not be written. */
  valueOf(text: string): TagValue | undefined
  /** Whether the typed text stands for the value that is shown. */
  isSame(typed: string, shown: string): boolean
  /** Writes a value; answers whether the engine has accepted it. */
  write(value: TagValue): Promise<boolean>
}

/** A written text stands for so long without any new value of the tag, which the device may have ignored. */
const ECHO_MS = 10_000

/**
 * The text that an operator types into a field that writes a tag. The field shows it until it is written and the tag
 * has a new value. Texts are written one after the other, and each only once the operator has committed it.
 */
export class TypedEntry {
  readonly #changed: () => void
  readonly #clock: WindowClock
  #target: EntryTarget | undefined
  /** The tag as it was when the operator began to type. */
  #typedFor: EntryTarget | undefined
  #draft: string | undefined
  /** "typed": not committed yet. "written": the engine has accepted it. */
  #state: 'typed' | 'committed' | 'written' = 'typed'
  #isWriting = false
  /** Whether the shown value of the tag is older than the last one that was written. */
  #awaitsEcho = false
  #cancelWait = () => {}

  constructor(changed: () => void, clock: WindowClock = windowClock) {
    this.#changed = changed
    this.#clock = clock
  }

  get text(): string {
    return this.#draft ?? this.#target?.shown ?? ''
  }

  get isTyped(): boolean {
    return this.#draft !== undefined
  }

  /** Whether the operator is still typing: whoever comes back to a text that is done replaces it. */
  get isOpen(): boolean {
    return this.isTyped && this.#state === 'typed'
  }

  /** Called before each drawing. */
  follow(target: EntryTarget): void {
    const isNew = this.#target?.shown !== target.shown
    this.#target = target
    if (isNew) this.#endWait()
    const isOthers = this.#typedFor?.user !== target.user
    if (isOthers || (!target.canWrite && !this.#isWriting)) this.#draft = undefined
  }

  type(text: string): void {
    if (this.#draft === undefined || this.#state !== 'typed') this.#typedFor = this.#target
    this.#draft = text
    this.#state = 'typed'
    this.#changed()
  }

  drop(): void {
    this.#draft = undefined
    this.#changed()
  }

  /** The operator is done with the text. */
  commit(): void {
    if (this.#draft === undefined || this.#state !== 'typed') return
    this.#state = 'committed'
    this.#changed()
    if (!this.#isWriting) void this.#write(this.#draft)
  }

  async #write(text: string): Promise<void> {
    const target = this.#target!
    const isKnown = !this.#awaitsEcho && target.isSame(text, target.shown)
    const value = isKnown || !target.canWrite ? undefined : target.valueOf(text)
    if (value === undefined) {
      this.drop()
      return
    }
    this.#isWriting = true
    const isWritten = await this.#typedFor!.write(value)
    this.#isWriting = false
    if (isWritten && this.#target!.shown === target.shown) this.#waitForEcho()
    // The operator has typed something else since, which stays as it is.
    if (this.#state !== 'committed' || this.#draft === undefined) return
    if (this.#draft !== text) await this.#write(this.#draft)
    else if (isWritten && this.#awaitsEcho) this.#state = 'written'
    else this.drop()
  }

  #waitForEcho(): void {
    this.#cancelWait()
    this.#awaitsEcho = true
    this.#cancelWait = this.#clock.after(ECHO_MS, () => {
      this.#endWait()
      this.#changed()
    })
  }

  #endWait(): void {
    this.#cancelWait()
    this.#awaitsEcho = false
    if (this.#state === 'written') this.#draft = undefined
  }
}

export function isSameNumber(a: string, b: string, locale?: string): boolean {
  if (a.trim() === '' || b.trim() === '') return a.trim() === b.trim()
  const value = parseUngroupedNumber(a, locale)
  return value !== undefined && value === parseUngroupedNumber(b, locale)
}
