import type { TagValue } from '@zelmora/plugin-api'
import type { Tag } from '@zelmora/project-schema'
import type { ProjectState } from '../projects/project-state.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { outputPlace } from './output-place.ts'
import { isOff } from './write-request.ts'

interface SwitchedOnParts {
  state: Pick<ProjectState, 'running'>
  tags: Pick<TagDB, 'get' | 'isBeforeWrite'>
}

/** Knows which tags may be on: by what was written last, until a reading has shown what became of it. */
export class SwitchedOn {
  readonly #parts: SwitchedOnParts
  readonly #written = new Map<string, boolean>()
  /** The tag by which each place of a device was last written. Others that share the place show that value later. */
  readonly #writers = new Map<string, string>()

  constructor(parts: SwitchedOnParts) {
    this.#parts = parts
  }

  has(tag: Tag): boolean {
    const writer = this.#writers.get(this.#placeOf(tag)) ?? tag.name
    return this.#mayBeOn(tag.name) || this.#mayBeOn(writer)
  }

  #mayBeOn(name: string): boolean {
    const { tags } = this.#parts
    const value = tags.get(name)?.v ?? null
    const isRead = value !== null && !tags.isBeforeWrite(name)
    return (isRead ? undefined : this.#written.get(name)) ?? (value !== null && !isOff(value))
  }

  /** To be called before a value is sent. A device may have taken it also where it answers that it has not. */
  noteSent(tag: Tag, value: TagValue): void {
    this.#written.set(tag.name, this.has(tag) || !isOff(value))
    this.#writers.set(this.#placeOf(tag), tag.name)
  }

  noteTaken({ name }: Tag, value: TagValue): void {
    this.#written.set(name, !isOff(value))
  }

  #placeOf(tag: Tag): string {
    return outputPlace(tag, this.#parts.state.running?.connections ?? []) ?? tag.name
  }
}
