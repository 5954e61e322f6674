import type { UiAddress, UiList, UiListRow, UiPatch, UiValue } from '@zelmora/plugin-api'
import {
  addressKey,
  type ClearedScope,
  type LayerChanges,
  type OverrideEntry,
  OverrideLayer,
} from './override-layer.ts'

export const UI_LIMITS = {
  /** Keys in all layers together. */
  keys: 20_000,
  /** Size of one value. */
  valueBytes: 4096,
  /** A larger patch goes out as a full snapshot. */
  patchEntries: 2000,
}

export class UiLimitError extends Error {
  readonly code = 'ui_limit'

  constructor(limit: string) {
    super(`ui_limit: ${limit}`)
  }
}

/** The layer that every session sees, or the session's own layer, named by the session's id. */
export type LayerName = 'global' | number

type Provenance = Pick<OverrideEntry, 'by' | 'cid' | 'actor'>

type Visible = (screenId: string) => boolean
type SetEntry = UiPatch['set'][number]

interface SessionState {
  rev: number
  /** The next patch is a full snapshot. */
  full: boolean
  layer: OverrideLayer
}

/** What scripts changed about the drawn elements: in a layer for all sessions, and in one of each session over it. */
export class UiOverrides {
  readonly #now: () => number
  readonly #global = new OverrideLayer()
  readonly #sessions = new Map<number, SessionState>()

  constructor(now: () => number) {
    this.#now = now
  }

  /** Sets all keys or, when there is no room for them, none. Answers how many changed. */
  set(
    name: LayerName,
    screen: string,
    element: string,
    values: ReadonlyMap<string, UiValue>,
    provenance: Provenance,
  ): number {
    const layer = name === 'global' ? this.#global : this.#stateOf(name).layer
    const added = layer.added(screen, element, values.keys())
    if (added > 0 && this.#size() + added > UI_LIMITS.keys) {
      throw new UiLimitError(`at most ${UI_LIMITS.keys} override keys per engine`)
    }
    const ts = this.#now()
    let changed = 0
    for (const [key, v] of values) if (layer.put(screen, element, key, { v, ...provenance, ts })) changed += 1
    return changed
  }

  #size(): number {
    let size = this.#global.size
    for (const { layer } of this.#sessions.values()) size += layer.size
    return size
  }

  /** The entry that is in force for an address. For a session's layer that may be one for all sessions. */
  get(name: LayerName, ...address: UiAddress): OverrideEntry | undefined {
    return (
      (name === 'global' ? undefined : this.#layer(name)?.get(...address)) ?? this.#global.get(...address)
    )
  }

  /** Removes a key, an element, a screen or everything from a layer; answers how many keys went. */
  reset(name: LayerName, screen?: string, element?: string, key?: string): number {
    return this.#layer(name)?.remove(screen, element, key) ?? 0
  }

  resetScreens(name: LayerName, accept: Visible): number {
    const layer = this.#layer(name)
    let cleared = 0
    for (const screen of layer?.screens() ?? []) if (accept(screen)) cleared += layer!.remove(screen)
    return cleared
  }

  resetEverywhere(screen?: string, element?: string, key?: string): number {
    let cleared = this.#global.remove(screen, element, key)
    for (const { layer } of this.#sessions.values()) cleared += layer.remove(screen, element, key)
    return cleared
  }

  clearAll(): void {
    this.resetEverywhere()
    for (const state of this.#sessions.values()) state.full = true
  }

  markFull(session: number): void {
    this.#stateOf(session).full = true
  }

  dropSessionLayer(session: number): void {
    const state = this.#stateOf(session)
    state.layer = new OverrideLayer()
    state.full = true
  }

  detach(session: number): void {
    this.#sessions.delete(session)
  }

  /** The changes of the layer that all sessions see, for the patches of one flush. */
  takeGlobal(): LayerChanges {
    return this.#global.take()
  }

  /** All overrides that the session sees now. */
  snapshot(session: number, visible: Visible): UiPatch {
    const state = this.#stateOf(session)
    state.full = false
    state.layer.take()
    return { rev: state.rev, full: true, set: [...this.#effective(session, visible).values()], clear: [] }
  }

  /** What changed for the session since its last patch, if anything did. */
  patchFor(session: number, global: LayerChanges, visible: Visible): UiPatch | undefined {
    const state = this.#stateOf(session)
    const own = state.layer.take()
    const nextSnapshot = () => {
      state.rev += 1
      return this.snapshot(session, visible)
    }
    if (state.full || global.full || own.full) return nextSnapshot()

    const clear = new Map<string, ClearedScope>()
    const set = new Map<string, SetEntry>()
    for (const scope of [...global.clears, ...own.clears]) {
      const [screen, element] = scope
      if (!visible(screen)) continue
      clear.set(addressKey(scope), scope)
      // Where one layer was cleared, the other may still hold keys.
      for (const [key, entry] of this.#effective(session, visible, screen, element)) set.set(key, entry)
    }
    for (const address of [...global.keys, ...own.keys]) {
      if (!visible(address[0])) continue
      const key = addressKey(address)
      const entry = this.get(session, ...address)
      if (entry) set.set(key, [...address, entry.v])
      else clear.set(key, address)
    }
    if (clear.size + set.size === 0) return undefined
    if (clear.size + set.size > UI_LIMITS.patchEntries) return nextSnapshot()
    state.rev += 1
    return { rev: state.rev, set: [...set.values()], clear: [...clear.values()] }
  }

  list(userOf: (session: number) => string | undefined): UiList {
    const sessions = Array.from(this.#sessions, ([sessionId, { layer }]) => ({
      sessionId,
      user: userOf(sessionId),
      rows: rowsOf(layer),
    }))
    return { global: rowsOf(this.#global), sessions: sessions.filter(({ rows }) => rows.length > 0) }
  }

  /** The entries that the session sees, by address: its own values lie over those for everyone. */
  #effective(session: number, visible: Visible, screen?: string, element?: string): Map<string, SetEntry> {
    const seen = new Map<string, SetEntry>()
    for (const layer of [this.#global, this.#stateOf(session).layer]) {
      for (const [screenId, elementId, key, { v }] of layer.entries(screen, element)) {
        if (visible(screenId)) {
          seen.set(addressKey([screenId, elementId, key]), [screenId, elementId, key, v])
        }
      }
    }
    return seen
  }

  #layer(name: LayerName): OverrideLayer | undefined {
    return name === 'global' ? this.#global : this.#sessions.get(name)?.layer
  }

  #stateOf(session: number): SessionState {
    let state = this.#sessions.get(session)
    if (!state) {
      state = { rev: 0, full: true, layer: new OverrideLayer() }
      this.#sessions.set(session, state)
    }
    return state
  }
}

function rowsOf(layer: OverrideLayer): UiListRow[] {
  return Array.from(layer.entries(), ([screenId, elementId, key, entry]) => ({
    screenId,
    elementId,
    key,
    ...entry,
  }))
}
