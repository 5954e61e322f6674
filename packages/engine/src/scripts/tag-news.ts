import type { Quality, TagValue } from '@zelmora/plugin-api'

export interface KnownValue {
  value: TagValue
  quality: Quality
}

/**
 * Tells which changes of a tag are news to a script. A value that comes back unchanged, after an outage or with the next
 * project, is none: a script that starts a pump when a switch is on would start it again after somebody has stopped it.
 */
export class TagNews {
  /** What the script knows of the tag. Absent for a new script, which is told also what has long been so. */
  known: KnownValue | undefined
  readonly #readsQuality: boolean

  /** `known` is what a script of the same id knew in the project before. */
  constructor(code: string, known: KnownValue | undefined) {
    this.#readsQuality = /\bquality\b/.test(code)
    // What a script has shown or kept in variables is gone with the project before: it has to do that again.
    if (/\b(?:write|load|execute|batch)\b/.test(code)) this.known = known
  }

  take({ quality, value }: KnownValue): boolean {
    const { known } = this
    const isMissing = value === null && quality !== 'good'
    // No device has told the value yet.
    if (known && isMissing && quality === 'uncertain') return false
    this.known = { value: known && isMissing ? known.value : value, quality }
    if (!known || this.known.value !== known.value) return true
    return this.#readsQuality && quality !== known.quality
  }
}

/**
 * Whether the tag that starts the script holds commands: the script sets it back to "off" once it has carried one out.
 * Each value is a command of its own then, also where the next one comes before the script.
 */
export function isCommandOf(code: string, tag: string): boolean {
  const setBack = code.matchAll(/\bwrite\(\s*(['"`])(.+?)\1\s*,\s*(?:0|false)\s*\)/g)
  return Array.from(setBack).some(([, , name]) => name === tag)
}
