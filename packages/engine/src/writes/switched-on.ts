import type { TagValue } from '@zelmora/plugin-api'
import type { TagDB } from '../tags/tag-database.ts'
import { isOff } from './write-request.ts'

/** Knows which tags may be on: by what was written last, until a reading has shown what became of it. */
export class SwitchedOn {
  readonly #tags: Pick<TagDB, 'get' | 'isBeforeWrite'>
  readonly #written = new Map<string, boolean>()

  constructor(tags: Pick<TagDB, 'get' | 'isBeforeWrite'>) {
    this.#tags = tags
  }

  has(tag: string): boolean {
    const value = this.#tags.get(tag)?.v ?? null
    const isRead = value !== null && !this.#tags.isBeforeWrite(tag)
    return (isRead ? undefined : this.#written.get(tag)) ?? (value !== null && !isOff(value))
  }

  /** To be called before a value is sent. A device may have taken it also where it answers that it has not. */
  noteSent(tag: string, value: TagValue): void {
    this.#written.set(tag, this.has(tag) || !isOff(value))
  }

  noteTaken(tag: string, value: TagValue): void {
    this.#written.set(tag, !isOff(value))
  }
}
