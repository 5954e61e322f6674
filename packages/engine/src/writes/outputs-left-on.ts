import type { ReleaseReason, TagValue } from '@zelmora/plugin-api'
import type { Tag } from '@zelmora/project-schema'
import type { SystemLog } from '../base/system-log.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { isInMemory, outputPlace } from './output-place.ts'
import type { WriteRequest } from './write-request.ts'

/** What was switched on, whatever later projects make of the tag. */
export interface Output {
  tag: string
  /** Empty in a note that an earlier build has left, which knew the tag alone. */
  place: string
}

/** What the end of a hold needs to know of it. */
export interface Ending {
  holdId: string
  kind: 'hold' | 'pulse'
  sessionId: number
  safeValue: TagValue
  output: Output
  /** Names the tag as the present project does. */
  request: Pick<WriteRequest, 'tag' | 'actor' | 'source'>
}

/** An output that nobody could switch off yet. */
interface LeftOn {
  ending: Ending
  reason: ReleaseReason
  place: string | undefined
  /** No tag of the present project writes there. */
  isGone: boolean
  /** Its device has not been asked since it could be reached again. */
  isDue: boolean
}

/** The first session of an engine is 1. */
export const NO_SESSION = 0

interface OutputsLeftOnParts {
  log: Pick<SystemLog, 'sink' | 'event'>
  state: Pick<ProjectState, 'running'>
  tags: Pick<TagDB, 'definition' | 'list'>
}

/**
 * The outputs whose safe value could not be written, from one project to the next. Each stays tied to the place that was
 * switched on: a tag of the same name may be another output by now.
 */
export class OutputsLeftOn {
  readonly #parts: OutputsLeftOnParts
  readonly #all = new Set<LeftOn>()

  constructor(parts: OutputsLeftOnParts) {
    this.#parts = parts
  }

  add(ending: Ending, reason: ReleaseReason, isDue: boolean): void {
    this.#all.add({
      // Its client is told only once.
      ending: { ...ending, sessionId: NO_SESSION },
      reason,
      place: ending.output.place || undefined,
      isGone: false,
      isDue,
    })
  }

  /** Those that the present project can switch off. */
  within(): LeftOn[] {
    return [...this.#all].filter(({ isGone }) => !isGone)
  }

  on(tag: string): LeftOn[] {
    return this.within().filter(({ ending }) => ending.request.tag === tag)
  }

  endings(): Ending[] {
    return Array.from(this.#all, ({ ending }) => ending)
  }

  /** As their operators knew them. */
  names(): string[] {
    return [...new Set(this.endings().map(({ output }) => output.tag))]
  }

  remove(left: LeftOn): void {
    this.#all.delete(left)
  }

  /** Another project has other names, and drivers that were not asked yet. */
  findTags(): void {
    if (this.#all.size === 0) return
    const { state, tags } = this.#parts
    const connections = state.running?.connections ?? []
    const placeOf = (tag: Tag | undefined) => tag && outputPlace(tag, connections)
    const tagAt = new Map(tags.list().map((tag) => [placeOf(tag), tag.name]))
    for (const left of this.#all) {
      const { output, request } = left.ending
      const namesakePlace = placeOf(tags.definition(output.tag))
      left.place ??= namesakePlace
      // Several tags may share a place.
      const tag = namesakePlace === left.place ? output.tag : tagAt.get(left.place)
      left.isGone = left.place === undefined || tag === undefined
      left.isDue = true
      if (tag !== undefined) left.ending = { ...left.ending, request: { ...request, tag } }
    }
  }

  /** Tells of those that only somebody at the device can switch off, and answers those that no start has to know of. */
  reportGone(forGood: boolean): LeftOn[] {
    const { log } = this.#parts
    const gone = [...this.#all].filter(({ isGone }) => isGone)
    for (const left of gone) {
      const { output, safeValue } = left.ending
      // What the station keeps itself is gone with its tag.
      if (left.place && isInMemory(left.place)) {
        this.remove(left)
        continue
      }
      const line = (place = 'an unknown place') =>
        `${output.tag}: may still be on at ${place}, which is no output of this project any more: ` +
        `nobody writes its safe value ${JSON.stringify(safeValue)}. ` +
        `Check the device; the alarm stays until ${forGood ? 'the next start' : 'a start after the next deploy'}.`
      log.sink('error', line(left.place))
      log.event('engine', 'error', line(left.place), line('its device'))
    }
    return gone.filter(({ place }) => forGood || (place !== undefined && isInMemory(place)))
  }
}
