import type { Quality, TagValue } from '@zelmora/plugin-api'

export interface KnownValue {
  value: TagValue
  quality: Quality
  /** When a run for this value began that went on without end until its project ended. */
  begunAt?: number
}

/**
 * Tells which changes of a tag are news to a script. A value that comes back unchanged, after an outage or with the next
 * project, is none: a script that starts a pump when a switch is on would start it again after somebody has stopped it.
 * But a script that controls something for as long as the switch is on has to go on with the next project.
 */
export class TagNews {
  /** What the script knows of the tag. Absent for a new script, which is told also what has long been so. */
  known: KnownValue | undefined
  readonly #readsQuality: boolean
  /** Whether it changes more than what is shown. */
  readonly #acts: boolean

  /** `known` is what a script of the same id knew in the project before. */
  constructor(code: string, known: KnownValue | undefined) {
    this.#readsQuality = /\bquality\b/.test(code)
    // What a script has shown or kept in variables is gone with the project before: it has to do that again.
    this.#acts = /\b(?:write|load|execute|batch)\b/.test(code)
    if (this.#acts) this.known = known
  }

  /** Answers what is news to the script, with the age of the run that it continues. */
  take({ quality, value }: KnownValue): Pick<KnownValue, 'begunAt'> | undefined {
    const { known } = this
    const isMissing = value === null && quality !== 'good'
    // Nothing acts for a machine that is not known yet: an open door would read as one that is not.
    const isSilent = quality === 'uncertain' || !this.#readsQuality
    if (isMissing && isSilent && (known || this.#acts)) return undefined
    this.known = known && isMissing ? { ...known, quality } : { value, quality }
    if (!known || this.known.value !== known.value) return {}
    if (known.begunAt !== undefined && !isMissing) return { begunAt: known.begunAt }
    return this.#readsQuality && quality !== known.quality ? {} : undefined
  }
}

/** Whether the script itself sets the tag back to "off" somewhere. `trigger` is the tag that has started it. */
export function setsBack(code: string, tag: string, trigger = tag): boolean {
  const setBack = code.matchAll(/\bwrite\(\s*(?:event\.tag|(['"`])((?:(?!\1).)+)\1)\s*,\s*(?:0|false)\s*\)/g)
  return Array.from(setBack).some(([, , name = trigger]) => name === tag)
}
