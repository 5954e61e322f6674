import type { UiList, UiListRow, UiPatch, UiValue } from '@zelmora/plugin-api'

/**
 * The values that scripts gave to properties, by element id. The keys come from scripts: read them only as own
 * properties.
 */
export type ScreenOverrides = ReadonlyMap<string, Readonly<Record<string, UiValue>>>

const NO_OVERRIDES: ScreenOverrides = new Map()

/** The properties that scripts changed on screens, as the engine tells them patch by patch. */
export class UiStore {
  readonly #screens = new Map<string, Map<string, Map<string, UiValue>>>()
  #revision: number | undefined
  #changes = 0
  readonly #versions = new Map<string, number>()
  readonly #built = new Map<string, { version: number; overrides: ScreenOverrides }>()
  readonly #subscribers = new Map<string, Set<() => void>>()

  /** A number that differs after each change of the screen's overrides; 0 for a screen that never had any. */
  version(screenId: string): number {
    return this.#versions.get(screenId) ?? 0
  }

  subscribe(screenId: string, changed: () => void): () => void {
    const subscribers = this.#subscribers.get(screenId) ?? new Set()
    this.#subscribers.set(screenId, subscribers.add(changed))
    return () => {
      subscribers.delete(changed)
      if (subscribers.size === 0 && this.#subscribers.get(screenId) === subscribers) {
        this.#subscribers.delete(screenId)
      }
    }
  }

  screens(): string[] {
    return [...this.#screens.keys()]
  }

  /** The overrides of a screen. Answers the same map until the screen's version changes. */
  overrides(screenId: string): ScreenOverrides {
    const elements = this.#screens.get(screenId)
    if (!elements) return NO_OVERRIDES
    const version = this.version(screenId)
    const built = this.#built.get(screenId)
    if (built?.version === version) return built.overrides
    const overrides = new Map([...elements].map(([id, keys]) => [id, Object.fromEntries(keys)]))
    this.#built.set(screenId, { version, overrides })
    return overrides
  }

  /** Takes over a patch. "gap": patches before this one are missing, so that the whole table must be asked for. */
  apply({ rev, full, set, clear }: UiPatch): 'ok' | 'stale' | 'gap' {
    const last = this.#revision
    const touched = new Set<string>()
    if (full) {
      for (const screenId of this.#screens.keys()) touched.add(screenId)
      this.#screens.clear()
    } else {
      if (last !== undefined && rev <= last) return 'stale'
      for (const scope of clear) {
        if (this.#clear(scope)) touched.add(scope[0])
      }
    }
    for (const [screenId, elementId, key, value] of set) {
      const elements = entry(this.#screens, screenId, () => new Map<string, Map<string, UiValue>>())
      entry(elements, elementId, () => new Map<string, UiValue>()).set(key, value)
      touched.add(screenId)
    }
    this.#revision = rev
    this.#announce(touched)
    return full || rev - 1 === last ? 'ok' : 'gap'
  }

  /** Called for a new connection, whose patches are counted anew. The overrides stay until its first patch. */
  forget(): void {
    this.#revision = undefined
  }

  #clear([screenId, elementId, key]: UiPatch['clear'][number]): boolean {
    const elements = this.#screens.get(screenId)
    if (!elements) return false
    if (elementId === undefined) elements.clear()
    else if (key === undefined) elements.delete(elementId)
    else {
      const keys = elements.get(elementId)
      keys?.delete(key)
      if (keys?.size === 0) elements.delete(elementId)
    }
    if (elements.size === 0) this.#screens.delete(screenId)
    return true
  }

  #announce(screenIds: Set<string>): void {
    for (const screenId of screenIds) {
      this.#changes += 1
      this.#versions.set(screenId, this.#changes)
      this.#built.delete(screenId)
    }
    for (const screenId of screenIds) {
      for (const changed of [...(this.#subscribers.get(screenId) ?? [])]) changed()
    }
  }
}

function entry<Key, Value>(map: Map<Key, Value>, key: Key, make: () => Value): Value {
  let value = map.get(key)
  if (value === undefined) {
    value = make()
    map.set(key, value)
  }
  return value
}

/** One override in the list for engineers. */
export interface UiOverrideRow {
  scope: 'global' | 'session'
  /** The engine's number of the session that has the override. */
  session?: number
  sessionUser?: string
  screenId: string
  elementId: string
  key: string
  value: UiValue
  scriptId: string
  actor: string
  /** Milliseconds since 1970. */
  ts: number
}

export function uiListRows({ global, sessions }: UiList): UiOverrideRow[] {
  const row = (
    from: UiListRow,
    origin: Pick<UiOverrideRow, 'scope' | 'session' | 'sessionUser'>,
  ): UiOverrideRow => {
    const { screenId, elementId, key, v: value, by: scriptId, actor, ts } = from
    return { ...origin, screenId, elementId, key, value, scriptId, actor, ts }
  }
  const rows = [
    ...global.map((from) => row(from, { scope: 'global' })),
    ...sessions.flatMap(({ sessionId: session, user, rows }) =>
      rows.map((from) => row(from, { scope: 'session', session, ...(user && { sessionUser: user }) })),
    ),
  ]
  return rows.sort(
    (a, b) =>
      compare(a.screenId, b.screenId) ||
      compare(a.elementId, b.elementId) ||
      compare(a.key, b.key) ||
      compare(a.scope, b.scope) ||
      (a.session ?? 0) - (b.session ?? 0),
  )
}

function compare(a: string, b: string): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}

/** A value's JSON, cut to fit a table cell. */
export function uiValueText(value: UiValue): string {
  const text = JSON.stringify(value)
  return text.length > 80 ? `${text.slice(0, 79)}…` : text
}
