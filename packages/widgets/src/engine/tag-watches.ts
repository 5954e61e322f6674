import type { Vqt } from '@zelmora/plugin-api'
import { inParts } from './long-lists.ts'
import { type HistoryPoint, TagHistory } from './tag-history.ts'
import type { WindowClock } from './window-clock.ts'

/** Requests for tags are collected for so long, and sent as one. */
const BATCH_MS = 16
/**
 * A tag stays subscribed for so long after its last watch, so that a view that is rebuilt, as at a change of screens,
 * keeps its subscription.
 */
const LINGER_MS = 2000

/** So many changes between on and off are kept of each tag, for somebody who presses a switch that has just changed. */
const KEPT_FLIPS = 8

const NO_POINTS: readonly HistoryPoint[] = []

interface SubscribedTag {
  watches: Set<{ changed: () => void }>
  /** Whether the engine has told what it knows of the tag, or has refused to. */
  answered: boolean
  history?: TagHistory
  /**
   * The tag's last changes between on and off, the earliest first: what was shown before each change, and until when.
   */
  flips?: { isOn: boolean; until: number }[]
}

interface TagRequests {
  /** `byItself`: the request repeats an earlier one, and no view has asked for it. */
  subscribe(names: string[], byItself: boolean): Promise<Record<string, Vqt>>
  unsubscribe(names: string[]): void
}

/** The tags that some view watches. Each is subscribed once, and its value is known only while it is. */
export class TagWatches {
  /** The present values. Holds only subscribed tags, so that none is out of date. */
  readonly values = new Map<string, Vqt>()
  readonly #tags = new Map<string, SubscribedTag>()
  readonly #requests: TagRequests
  readonly #clock: WindowClock
  readonly #queue = new Set<string>()
  /** When each tag has lost its last watch, the earliest first. */
  readonly #released = new Map<string, number>()
  #unsubscribing = false

  constructor(requests: TagRequests, clock: WindowClock) {
    this.#requests = requests
    this.#clock = clock
  }

  watch(name: string, changed: () => void): () => void {
    const tag = this.#tags.get(name) ?? { watches: new Set(), answered: false }
    this.#tags.set(name, tag)
    this.#released.delete(name)
    const watch = { changed }
    tag.watches.add(watch)
    if (tag.watches.size === 1) this.#enqueue(name)
    return () => {
      if (tag.watches.delete(watch) && tag.watches.size === 0) this.#release(name)
    }
  }

  answered(name: string): boolean {
    return this.#tags.get(name)?.answered ?? false
  }

  /** The first call for a tag starts its history, which ends with its subscription. */
  history(name: string): readonly HistoryPoint[] {
    const tag = this.#tags.get(name)
    if (!tag) return NO_POINTS
    if (!tag.history) {
      tag.history = new TagHistory()
      const value = this.values.get(name)
      if (value) tag.history.add(value)
    }
    return tag.history.points()
  }

  wasOn(name: string, at: number): boolean | undefined {
    const flip = this.#tags.get(name)?.flips?.find(({ until }) => until > at)
    return flip ? flip.isOn : isOn(this.values.get(name))
  }

  apply(values: Record<string, Vqt>): void {
    for (const [name, value] of Object.entries(values)) {
      const tag = this.#tags.get(name)
      if (tag) this.#set(name, tag, value)
    }
  }

  subscribeAgain(): void {
    const names = [...this.#tags].filter(([, { watches }]) => watches.size > 0).map(([name]) => name)
    this.#subscribe(names, true)
  }

  /** Called when the engine is silent: the values may be out of date. */
  distrust(): void {
    const ts = Date.now()
    for (const [name, tag] of this.#tags) {
      const value = this.values.get(name)
      if (value) this.#set(name, tag, { v: value.v, q: 'bad', ts, sub: 'CommFailure' })
    }
  }

  #set(name: string, tag: SubscribedTag, value: Vqt): void {
    const wasOn = isOn(this.values.get(name))
    if (wasOn !== undefined && wasOn !== isOn(value)) {
      const flip = { isOn: wasOn, until: Number.POSITIVE_INFINITY }
      tag.flips = [...(tag.flips ?? []), flip].slice(-KEPT_FLIPS)
      // The old value is seen until the new one is painted.
      this.#clock.nextFrame(() =>
        this.#clock.after(0, () => {
          flip.until = this.#clock.now()
        }),
      )
    }
    this.values.set(name, value)
    tag.history?.add(value)
    for (const { changed } of tag.watches) changed()
  }

  #enqueue(name: string): void {
    if (this.#queue.size === 0) {
      this.#clock.after(BATCH_MS, () => {
        const names = [...this.#queue]
        this.#queue.clear()
        this.#subscribe(names)
      })
    }
    this.#queue.add(name)
  }

  #subscribe(names: string[], byItself = false): void {
    for (const part of inParts(names)) void this.#subscribePart(part, byItself)
  }

  async #subscribePart(names: string[], byItself: boolean): Promise<void> {
    // When the request was refused, as without the right to view, or was cut off, the values that were known before
    // stay.
    const known = await this.#requests.subscribe(names, byItself).catch(() => undefined)
    for (const name of names) {
      const tag = this.#tags.get(name)
      if (!tag) continue
      tag.answered = true
      const value = known && Object.hasOwn(known, name) ? known[name] : undefined
      if (value) {
        this.#set(name, tag, value)
        continue
      }
      // The running project does not have the tag, or it has no value yet.
      if (known) this.values.delete(name)
      for (const { changed } of tag.watches) changed()
    }
  }

  #release(name: string): void {
    this.#released.set(name, this.#clock.now())
    this.#unsubscribeAfter(LINGER_MS)
  }

  /** Ends subscriptions after a while. Tags that were released shortly after one another are sent as one request. */
  #unsubscribeAfter(ms: number): void {
    if (this.#unsubscribing) return
    this.#unsubscribing = true
    this.#clock.after(ms + BATCH_MS, () => {
      this.#unsubscribing = false
      this.#unsubscribe()
    })
  }

  #unsubscribe(): void {
    const now = this.#clock.now()
    const names: string[] = []
    for (const [name, since] of this.#released) {
      const left = since + LINGER_MS - now
      if (left > 0) {
        this.#unsubscribeAfter(left)
        break
      }
      names.push(name)
      this.#released.delete(name)
      this.#tags.delete(name)
      this.values.delete(name)
    }
    for (const part of inParts(names)) this.#requests.unsubscribe(part)
  }
}

function isOn(value: Vqt | undefined): boolean | undefined {
  return value === undefined || value.v === null ? undefined : Boolean(value.v)
}
