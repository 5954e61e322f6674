import { coerce, type Project, type ResolvedElement, type Tag } from '@zelmora/project-schema'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { outputPlace } from './output-place.ts'
import { hasOpenParameter } from './write-checks.ts'
import { isOff, type WriteRequest } from './write-request.ts'

/** What somebody has set by an element that sets it back by itself, when it is released or when its screen closes. */
export interface BegunOutput {
  /** Sets the value that the element sets in the end. */
  ending: WriteRequest
  /** The place in the device, which the tag may no longer have after a deploy. */
  place: string | undefined
  isEnd(value: unknown): boolean
}

/** No client shows so many elements at once that have set something. */
const MOST_OUTPUTS = 1000

interface ElementEndingsParts {
  state: Pick<ProjectState, 'running'>
  sessions: Pick<ClientSessions, 'all' | 'find'>
  tags: Pick<TagDB, 'definition'>
}

/**
 * What an element has switched on still goes off when whoever pressed it has left or has lost the right. It counts for
 * this element, tag and value alone, and once: no client borrows the right for anything else.
 */
export class ElementEndings {
  readonly #parts: ElementEndingsParts

  constructor(parts: ElementEndingsParts) {
    this.#parts = parts
  }

  /** The write in the name of whoever has begun what it ends; `undefined` for any other write. */
  endingOf(request: WriteRequest): WriteRequest | undefined {
    const tag = this.#parts.tags.definition(request.tag)
    const begun = this.#outputsOf(request)?.get(keyOf(request))
    if (!tag || !begun?.isEnd(request.value) || begun.place !== this.#placeOf(tag)) return undefined
    return { ...request, actor: begun.ending.actor, finishes: true }
  }

  /** To be called for each write of an element that is sent. */
  note(request: WriteRequest, tag: Tag, element: ResolvedElement): void {
    const outputs = this.#outputsOf(request)
    const ends = [...(element.events.release ?? []), ...(element.events.screenClose ?? [])].flatMap(
      (action) => {
        const isForTag = action.type === 'write' && (action.tag === tag.name || hasOpenParameter(action.tag))
        return isForTag ? [action.value] : []
      },
    )
    if (!outputs || ends.length === 0) return
    const isEnd = (value: unknown) => ends.some((end) => isSame(tag, end, value))
    if (isEnd(request.value)) return
    const { actor, source } = request
    const value = ends.find((end) => !isOpen(end)) ?? false
    const ending = { tag: tag.name, value, actor, source, finishes: true, correlationId: '' }
    outputs.set(keyOf(request), { ending, place: this.#placeOf(tag), isEnd })
    const [oldest] = outputs.keys()
    if (outputs.size > MOST_OUTPUTS) outputs.delete(oldest!)
  }

  /** To be called when a device has taken a value. */
  settle(request: WriteRequest): void {
    const outputs = this.#outputsOf(request)
    const key = keyOf(request)
    if (outputs?.get(key)?.isEnd(request.value)) outputs.delete(key)
  }

  /**
   * Ends what the next project does not have at the same place: its elements could not reach it any more. Answers the
   * writes that do so.
   */
  takeLeftOut(next: Project | undefined): WriteRequest[] {
    const open = Array.from(this.#parts.sessions.all(), ({ begunOutputs }) => begunOutputs)
    if (open.every(({ size }) => size === 0)) return []
    const tags = new Map(next?.tags.map((tag) => [tag.name, tag]))
    return open.flatMap((outputs) =>
      [...outputs].flatMap(([key, { ending, place }]) => {
        const tag = tags.get(ending.tag)
        if (next && tag && outputPlace(tag, next.connections) === place) return []
        outputs.delete(key)
        return [ending]
      }),
    )
  }

  #outputsOf({ actor, source }: WriteRequest): Map<string, BegunOutput> | undefined {
    if (actor.sessionId === undefined || source.kind !== 'ui' || !source.elementId) return undefined
    return this.#parts.sessions.find(actor.sessionId)?.begunOutputs
  }

  #placeOf(tag: Tag): string | undefined {
    return outputPlace(tag, this.#parts.state.running?.connections ?? [])
  }
}

function keyOf({ source, tag }: WriteRequest): string {
  return JSON.stringify([source.screenId, source.elementId, tag])
}

function isSame(tag: Tag, end: unknown, value: unknown): boolean {
  if (isOpen(end)) return isOff(value)
  try {
    return coerce(tag, end) === coerce(tag, value)
  } catch {
    return false
  }
}

/** Whether only the window knows the value, which an input of the screen gives. */
function isOpen(value: unknown): boolean {
  return typeof value === 'string' && hasOpenParameter(value)
}
