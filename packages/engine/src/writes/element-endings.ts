import {
  coerce,
  type ParamValue,
  type Project,
  type ResolvedElement,
  type Tag,
} from '@zelmora/project-schema'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { noteBegun } from './ending-scripts.ts'
import { outputPlace } from './output-place.ts'
import { hasOpenParameter } from './write-checks.ts'
import { isOff, type WriteRequest } from './write-request.ts'

/** What somebody has set by an element that sets it back by itself, when it is released or when its screen closes. */
interface BegunOutput {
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
  /** What the elements of each client have switched on and have yet to switch off. */
  readonly #begun = new WeakMap<Session, Map<string, BegunOutput>>()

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

  /**
   * To be called for each write of an element that is sent. `mayWrite` tells whether whoever asked for it has the right
   * to a tag: the element may set one tag when it is pressed, and another when it is released.
   */
  note(request: WriteRequest, element: ResolvedElement, mayWrite: (tag: string) => boolean): void {
    const outputs = this.#outputsOf(request)
    const ends = endsOf(element, request.tag)
    if (!outputs || ends.get(request.tag)?.some((end) => this.#isSame(request.tag, end, request.value)))
      return
    const { actor, begunAt, source } = request
    const session = this.#parts.sessions.find(actor.sessionId!)
    if (session && !isOff(request.value)) {
      noteBegun(session, { user: actor.user, begunAt }, source, element)?.outputs.add(request.tag)
    }
    for (const [name, values] of ends) {
      const tag = this.#parts.tags.definition(name)
      if (!tag || (name !== request.tag && !mayWrite(name))) continue
      const value = values.find((end) => !isOpen(end)) ?? false
      const ending = { tag: name, value, actor, source, begunAt, finishes: true, correlationId: '' }
      const isEnd = (written: unknown) => values.some((end) => isSame(tag, end, written))
      outputs.set(keyOf(ending), { ending, place: this.#placeOf(tag), isEnd })
    }
    for (const oldest of [...outputs.keys()].slice(0, -MOST_OUTPUTS)) outputs.delete(oldest)
  }

  /** For a write that ends something, answers a function to be called when the device has taken the value. */
  settling(request: WriteRequest): (() => void) | undefined {
    const outputs = this.#outputsOf(request)
    const key = keyOf(request)
    const begun = outputs?.get(key)
    if (!begun?.isEnd(request.value)) return undefined
    return () => {
      // The element may have been pressed again while the device was answering.
      if (outputs?.get(key) === begun) outputs.delete(key)
    }
  }

  /**
   * Ends what the next project does not have at the same place: its elements could not reach it any more. Answers the
   * writes that do so.
   */
  takeLeftOut(next: Project | undefined): WriteRequest[] {
    const open = Array.from(this.#parts.sessions.all(), (session) => this.#begunOn(session))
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

  /** Answers the writes that end what a client has set and, once it has gone, cannot set back any more. */
  takeAll(session: Session): WriteRequest[] {
    const endings = Array.from(this.#begunOn(session).values(), ({ ending }) => ending)
    this.#begun.delete(session)
    return endings
  }

  #begunOn(session: Session): Map<string, BegunOutput> {
    const begun = this.#begun.get(session) ?? new Map()
    this.#begun.set(session, begun)
    return begun
  }

  #isSame(name: string, end: unknown, value: unknown): boolean {
    const tag = this.#parts.tags.definition(name)
    return tag !== undefined && isSame(tag, end, value)
  }

  #outputsOf({ actor, source }: WriteRequest): Map<string, BegunOutput> | undefined {
    if (actor.sessionId === undefined || source.kind !== 'ui' || !source.elementId) return undefined
    const session = this.#parts.sessions.find(actor.sessionId)
    return session && this.#begunOn(session)
  }

  #placeOf(tag: Tag): string | undefined {
    return outputPlace(tag, this.#parts.state.running?.connections ?? [])
  }
}

/** Whether the element is a button that does nothing but switch the tag on for as long as somebody holds it. */
export function isOnWhileHeld({ events }: ResolvedElement, tag: string): boolean {
  const { press = [], release = [] } = events
  const switches = (actions: typeof press, off: boolean) =>
    actions.some(
      (action) =>
        action.type === 'write' &&
        isOff(action.value) === off &&
        (action.tag === tag || hasOpenParameter(action.tag)),
    )
  return switches(press, false) && switches(release, true) && !press.some(({ type }) => type === 'script')
}

/**
 * The values that the element writes in the end, by tag. A name that only the window can complete is taken for that of
 * the tag which was written.
 */
function endsOf({ events }: ResolvedElement, written: string): Map<string, ParamValue[]> {
  const ends = new Map<string, ParamValue[]>()
  for (const action of [...(events.release ?? []), ...(events.screenClose ?? [])]) {
    if (action.type !== 'write') continue
    const tag = hasOpenParameter(action.tag) ? written : action.tag
    ends.set(tag, [...(ends.get(tag) ?? []), action.value])
  }
  return ends
}

function keyOf({ source, tag }: Pick<WriteRequest, 'source' | 'tag'>): string {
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
