import type { UiAddress, UiPatch, UiValue } from '@zelmora/plugin-api'

/** One property of one drawn element, as a script set it. */
export interface OverrideEntry {
  v: UiValue
  /** The script that set it. */
  by: string
  cid?: string | undefined
  /** Who ran the script. */
  actor: string
  /** Milliseconds since 1970. */
  ts: number
}

export type ClearedScope = UiPatch['clear'][number]

export interface LayerChanges {
  /** Everything was removed. */
  full: boolean
  /** Screens and elements that were removed whole. */
  clears: readonly ClearedScope[]
  /** Single keys that were set or removed, each once. */
  keys: readonly UiAddress[]
}

type ElementKeys = Map<string, OverrideEntry>

const NO_CHANGES: LayerChanges = { full: false, clears: [], keys: [] }

/** One set of overrides, which remembers what changed in it since it was last asked. */
export class OverrideLayer {
  /** How many keys it holds. */
  size = 0
  readonly #screens = new Map<string, Map<string, ElementKeys>>()
  readonly #dirty = new Map<string, UiAddress>()
  #clears: ClearedScope[] = []
  #full = false

  get(screen: string, element: string, key: string): OverrideEntry | undefined {
    return this.#screens.get(screen)?.get(element)?.get(key)
  }

  /** How many of the keys the element does not hold yet. */
  added(screen: string, element: string, keys: Iterable<string>): number {
    const held = this.#screens.get(screen)?.get(element)
    let added = 0
    for (const key of keys) if (!held?.has(key)) added += 1
    return added
  }

  /** Answers whether the key changed. Setting the value that it has is no change, whoever does it. */
  put(screen: string, element: string, key: string, entry: OverrideEntry): boolean {
    const elements = valueIn(this.#screens, screen, () => new Map<string, ElementKeys>())
    const keys = valueIn(elements, element, () => new Map<string, OverrideEntry>())
    const held = keys.get(key)
    if (held && Object.is(held.v, entry.v)) return false
    if (!held) this.size += 1
    keys.set(key, entry)
    this.#markDirty([screen, element, key])
    return true
  }

  /** Removes one key, an element, a screen or everything; answers how many keys went. */
  remove(screen?: string, element?: string, key?: string): number {
    const before = this.size
    if (screen === undefined) this.#removeAll()
    else if (element === undefined) this.#removeScreen(screen)
    else if (key === undefined) this.#removeElement(screen, element)
    else this.#removeKey(screen, element, key)
    return before - this.size
  }

  #removeAll(): void {
    // An empty layer stays as it is: clients may still have to hear of what was removed before.
    if (this.size === 0) return
    this.#full = true
    this.#screens.clear()
    this.#dirty.clear()
    this.#clears = []
    this.size = 0
  }

  #removeScreen(screen: string): void {
    const elements = this.#screens.get(screen)
    if (!elements) return
    for (const keys of elements.values()) this.size -= keys.size
    this.#screens.delete(screen)
    this.#clears.push([screen])
  }

  #removeElement(screen: string, element: string): void {
    const keys = this.#screens.get(screen)?.get(element)
    if (!keys) return
    this.size -= keys.size
    this.#dropElement(screen, element)
    this.#clears.push([screen, element])
  }

  #removeKey(screen: string, element: string, key: string): void {
    const keys = this.#screens.get(screen)?.get(element)
    if (!keys?.delete(key)) return
    this.size -= 1
    if (keys.size === 0) this.#dropElement(screen, element)
    this.#markDirty([screen, element, key])
  }

  #dropElement(screen: string, element: string): void {
    const elements = this.#screens.get(screen)
    elements?.delete(element)
    if (elements?.size === 0) this.#screens.delete(screen)
  }

  #markDirty(address: UiAddress): void {
    this.#dirty.set(addressKey(address), address)
  }

  /** The entries of the whole layer, one screen or one element, in the order in which they were first set. */
  *entries(screen?: string, element?: string): Generator<[...UiAddress, OverrideEntry]> {
    for (const [screenId, elements] of only(this.#screens, screen)) {
      for (const [elementId, keys] of only(elements, element)) {
        for (const [key, entry] of keys) yield [screenId, elementId, key, entry]
      }
    }
  }

  screens(): string[] {
    return [...this.#screens.keys()]
  }

  /** What changed since the last call. */
  take(): LayerChanges {
    if (!this.#full && this.#clears.length === 0 && this.#dirty.size === 0) return NO_CHANGES
    const changes = { full: this.#full, clears: this.#clears, keys: [...this.#dirty.values()] }
    this.#full = false
    this.#clears = []
    this.#dirty.clear()
    return changes
  }
}

/** A text that differs for different addresses, whatever characters their ids hold. */
export function addressKey(address: ClearedScope): string {
  return JSON.stringify(address)
}

function valueIn<Value>(map: Map<string, Value>, key: string, make: () => Value): Value {
  let value = map.get(key)
  if (value === undefined) {
    value = make()
    map.set(key, value)
  }
  return value
}

function only<Value>(map: Map<string, Value>, key: string | undefined): Iterable<[string, Value]> {
  if (key === undefined) return map
  const value = map.get(key)
  return value === undefined ? [] : [[key, value]]
}
