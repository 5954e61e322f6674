import type { TagValue } from '@zelmora/plugin-api'
import type { TagDB } from '../tags/tag-database.ts'
import { asRead, isHeldAsOne } from '../tags/value-conversion.ts'

/** The process as recipes see it. */
export interface LiveProcess {
  /** The tag's value. Nothing for an unknown tag, nor for a bad value, which may be from before an outage. */
  read(tag: string): TagValue | undefined
  /** Whether the tag's device holds both values as one. */
  isSame(tag: string, a: number, b: number): boolean
}

export function liveProcess(tags: Pick<TagDB, 'definition' | 'get'>): LiveProcess {
  return {
    read(tag) {
      const value = tags.get(tag)
      if (!value || value.q === 'bad') return undefined
      // Recipes hold numbers: a switch is read as it is written, 0 or 1.
      if (typeof value.v !== 'number') return typeof value.v === 'boolean' ? Number(value.v) : value.v
      return asRead(tags.definition(tag)!, value.v)
    },
    isSame(tag, a, b) {
      const definition = tags.definition(tag)
      return definition ? isHeldAsOne(definition, a, b) : a === b
    },
  }
}
