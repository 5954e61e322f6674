import type { Tag } from '@zelmora/project-schema'
import type { ProjectState } from '../projects/project-state.ts'
import { isSharedRegister, outputPlace, overlaps } from './output-place.ts'
import type { WriteRefusal, WriteRequest } from './write-request.ts'

interface Word {
  writer: string
  /** When it was asked for, in monotonic time. */
  askedAt: number
}

/** By the place in the device or in memory, which several tags may share. */
type Words = Map<string, Word>

/**
 * What was last set, and by whom. What a person has set stays until somebody or something sets it that was asked for
 * later: a list of actions, a recipe load or a script that was held up replaces nothing that is newer than its own
 * beginning. What scripts do by themselves only keeps other scripts from writing what they had asked for before.
 */
export class LastWords {
  readonly #parts: { state: Pick<ProjectState, 'running'> }
  readonly #people: Words = new Map()
  readonly #scripts: Words = new Map()

  constructor(parts: { state: Pick<ProjectState, 'running'> }) {
    this.#parts = parts
  }

  refusalOf({ askedAt, begunAt }: WriteRequest, tag: Tag): WriteRefusal | undefined {
    const place = this.#placeOf(tag)
    const word = newerWord(this.#people, place, begunAt) ?? newerWord(this.#scripts, place, askedAt)
    if (!word) return undefined
    return {
      code: 'changed',
      error: `${tag.name} stays as it is: ${word.writer} has written to it since this was begun`,
    }
  }

  /** To be called for each write that is sent. */
  note({ actor, askedAt, begunAt, source }: WriteRequest, tag: Tag, now: number): void {
    const isByItself = source.kind === 'script' && actor.sessionId === undefined
    if (isByItself && tag.source.type === 'memory') return
    const place = this.#placeOf(tag)
    if (isByItself) this.#scripts.set(place, { writer: `script ${source.scriptId}`, askedAt: askedAt ?? now })
    else this.#people.set(place, { writer: actor.user, askedAt: begunAt ?? now })
  }

  #placeOf(tag: Tag): string {
    return outputPlace(tag, this.#parts.state.running?.connections ?? []) ?? tag.name
  }
}

function newerWord(words: Words, place: string, since = Number.POSITIVE_INFINITY): Word | undefined {
  if (!isSharedRegister(place)) {
    const word = words.get(place)
    return word && word.askedAt > since ? word : undefined
  }
  for (const [written, word] of words) if (word.askedAt > since && overlaps(written, place)) return word
  return undefined
}
