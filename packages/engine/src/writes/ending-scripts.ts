import { EVENT_NAMES, type ResolvedElement } from '@zelmora/project-schema'
import type { Session } from '../sessions/session.ts'
import type { WriteSource } from './write-request.ts'

/** What somebody has begun by an element that ends it by a script of its own. */
export interface BegunByElement {
  user: string
  /** When that user last asked for it, in monotonic time. */
  begunAt: number | undefined
  /** What that user might do then. */
  rights: Pick<Session, 'areas' | 'perms'>
  /** The tags that were set to something else than "off". */
  outputs: Set<string>
}

type ElementSource = Pick<WriteSource, 'screenId' | 'elementId'>

/** No client shows so many elements at once that have begun something. */
const MOST_SCRIPTS = 1000

/** The scripts by which the elements of each client are to end something. */
const begunScripts = new WeakMap<Session, Map<string, BegunByElement>>()

function scriptsOf(session: Session): Map<string, BegunByElement> {
  const scripts = begunScripts.get(session) ?? new Map()
  begunScripts.set(session, scripts)
  return scripts
}

/** To be called when an element begins something for whoever is signed in. Answers where its outputs are noted. */
export function noteBegun(
  session: Session,
  { begunAt, user }: Pick<BegunByElement, 'begunAt' | 'user'>,
  source: ElementSource,
  element: ResolvedElement,
): BegunByElement | undefined {
  const keys = scriptsIn(element, ['release', 'screenClose']).map((id) => keyOf(source, id))
  if (keys.length === 0) return undefined
  const { areas, perms } = session
  const scripts = scriptsOf(session)
  const known = keys.map((key) => scripts.get(key)).find((begun) => begun?.user === user)
  const outputs = known?.outputs ?? new Set()
  const begun = { user, begunAt, rights: { perms: new Set(perms), areas: new Set(areas) }, outputs }
  for (const key of keys) scripts.set(key, begun)
  for (const oldest of [...scripts.keys()].slice(0, -MOST_SCRIPTS)) scripts.delete(oldest)
  return begun
}

/** What the script is to end now, if it is that of an element which has begun something. It counts once. */
export function takeBegun(
  session: Session,
  source: ElementSource,
  scriptId: string,
): BegunByElement | undefined {
  const key = keyOf(source, scriptId)
  const scripts = scriptsOf(session)
  const begun = scripts.get(key)
  scripts.delete(key)
  return begun
}

/** The scripts that have yet to end what a client has begun. */
export function leftEndings(session: Session) {
  return Array.from(scriptsOf(session), ([key, begun]) => {
    const [screenId, elementId, scriptId] = JSON.parse(key) as [string, string, string]
    return { begun, scriptId, source: { screenId, elementId } }
  })
}

/** Whether the element starts the script other than to end something. */
export function beginsWith(element: ResolvedElement, scriptId: string): boolean {
  const beginnings = EVENT_NAMES.filter((name) => name !== 'release' && name !== 'screenClose')
  return scriptsIn(element, beginnings).includes(scriptId)
}

function scriptsIn({ events }: ResolvedElement, names: readonly (typeof EVENT_NAMES)[number][]): string[] {
  const actions = names.flatMap((name) => events[name] ?? [])
  return actions.flatMap((action) => (action.type === 'script' ? [action.scriptId] : []))
}

function keyOf({ elementId, screenId }: ElementSource, scriptId: string): string {
  return JSON.stringify([screenId, elementId, scriptId])
}
