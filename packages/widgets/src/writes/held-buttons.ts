import type {
  EngineMethods,
  HeldEvent,
  RequestOptions,
  TagValue,
  WindowReleaseReason,
} from '@zelmora/plugin-api'
import type { EngineClient } from '../engine/engine-client.ts'
import { type Cancel, type WindowClock, windowClock } from '../engine/window-clock.ts'
import { type EntryOrigin, failureOf, wantsConfirmation } from './write-intents.ts'

/**
 * The outputs that buttons of this window hold or pulse. The engine writes the values, and ends each hold when it must.
 * This class sends the requests, keeps the session alive meanwhile, and knows which buttons are drawn as held.
 */

interface Entry {
  key: string
  tag: string
  kind: 'hold' | 'pulse'
  /** The engine's id of the hold, once it has answered. */
  holdId?: string
  /** Ends a pulse when the engine has never told its end. */
  fallback?: Cancel
  /** Whether the button was let go before the engine had answered. */
  isLetGo?: boolean
}

export type Notify = (level: 'err' | 'warn', title: string, body: string) => void
type PulseOutcome = { ok: true } | { ok: false; code: string; error: string }

interface PulseOptions {
  confirm?: { token: string; expectedOld: TagValue } | undefined
  /** Set for an alarm's Loop-In, which belongs to no element. */
  source?: 'alarm' | undefined
  request?: RequestOptions | undefined
}

const DEFAULT_HEARTBEAT_MS = 3000
const MIN_PING_MS = 250
const PULSE_GRACE_MS = 2000

/** What the operator is told when the engine lets go of a button by itself. */
const NOTICE = new Map<string, string>([
  ['max_hold', 'The button was held longer than allowed and was released.'],
  ['heartbeat', 'The connection went quiet, so the button was released.'],
  ['stalled', 'The engine did not respond for a while, so the button was released.'],
  ['detach', 'The connection closed, so the button was released.'],
  ['logout', 'Signed out: the button was released.'],
  ['timeout', 'The session timed out: the button was released.'],
  ['session_ended', 'The session ended: the button was released.'],
  ['role_change', 'Your role changed: the button was released.'],
  ['user_change', 'Another user signed in: the button was released.'],
  ['unload', 'The project was reloaded: the button was released.'],
  ['stop', 'The engine stopped: the button was released.'],
  ['hold_failed', 'The device refused the command; the safe value was written.'],
])

const ASKS_CONFIRMATION =
  'This tag asks for a confirmation, which a held button cannot do. Set its risk class to Maintained or the widget to "Never ask".'

/**
 * The key of an element. A screen can be shown several times at once, as faceplates or popups, and each copy has
 * buttons of its own.
 */
export function elementKey(view: number, screenId: string, elementId: string): string {
  return `${view}:${screenId}/${elementId}`
}

export class ClientHolds {
  notify: Notify = () => {}
  readonly #client: Pick<EngineClient, 'call' | 'on'>
  readonly #clock: WindowClock
  readonly #entries = new Set<Entry>()
  readonly #subscribers = new Set<() => void>()
  /** Ids of holds whose end the engine has told before the answer to their start. */
  readonly #endedEarly = new Set<string>()
  #unanswered = 0
  #beatMs = DEFAULT_HEARTBEAT_MS
  #nextPing: Cancel | undefined
  /** When the last held output has had its shortest on-time, even if its button was let go before. */
  #lastsUntil = 0

  constructor(client: Pick<EngineClient, 'call' | 'on'>, clock: WindowClock = windowClock) {
    this.#client = client
    this.#clock = clock
    client.on('held', (event) => this.#ended(event))
    // The engine has released everything by then.
    client.on('disconnected', () => this.#clear())
  }

  get size(): number {
    return this.#entries.size
  }

  isHeld(key: string): boolean {
    return [...this.#entries].some((entry) => entry.key === key)
  }

  /** Answers a function that ends the subscription. */
  subscribe(changed: () => void): () => void {
    this.#subscribers.add(changed)
    return () => {
      this.#subscribers.delete(changed)
    }
  }

  /** Begins a hold; answers whether the engine holds the tag. */
  async hold(key: string, tag: string, origin: EntryOrigin, request?: RequestOptions): Promise<boolean> {
    const entry: Entry = { key, tag, kind: 'hold' }
    try {
      const answer = await this.#start(entry, () =>
        this.#client.call('tags.hold', { name: tag, ...origin }, request),
      )
      this.#setHeartbeat(answer.heartbeatMs)
      // All holds were released while the engine was answering.
      if (!this.#entries.has(entry)) {
        this.#releaseInEngine({ holdId: answer.holdId })
        return false
      }
      const lastsUntil = this.#clock.now() + answer.pulseMs
      if (lastsUntil > this.#lastsUntil) this.#lastsUntil = lastsUntil
      if (entry.isLetGo) this.#letGo(entry)
      return true
    } catch (failure) {
      const { code, message } = failureOf(failure)
      this.notify('err', `${tag} not held`, wantsConfirmation(code) ? ASKS_CONFIRMATION : message)
      return false
    }
  }

  /** Ends the holds of an element; its pulses end by themselves. Without `reason`, the operator has let go. */
  release(key: string, reason?: 'screen' | 'unmount'): void {
    for (const entry of [...this.#entries]) {
      if (entry.key === key && entry.kind === 'hold') this.#letGo(entry, reason)
    }
  }

  async pulse(
    key: string,
    tag: string,
    ms: number,
    origin: EntryOrigin,
    { confirm, source, request }: PulseOptions = {},
  ): Promise<PulseOutcome> {
    const entry: Entry = { key, tag, kind: 'pulse' }
    const params = { name: tag, ms, ...origin, ...(confirm && { confirm }), ...(source && { source }) }
    try {
      const answer = await this.#start(entry, () => this.#client.call('tags.pulse', params, request))
      if (this.#entries.has(entry)) {
        entry.fallback = this.#clock.after((answer.ms ?? ms) + PULSE_GRACE_MS, () => this.#drop(entry))
      }
      return { ok: true }
    } catch (failure) {
      const { code, message } = failureOf(failure)
      return { ok: false, code, error: message }
    }
  }

  /** Ends every hold and pulse of this window; answers whether there were any. */
  releaseAll(reason: 'hidden' | 'blur'): boolean {
    if (this.#entries.size === 0) return false
    this.#clear()
    this.#client.call('tags.releaseAll', { reason }).catch(() => {})
    return true
  }

  /** Starts a hold or a pulse. The button looks held at once, before the engine answers. */
  async #start<Answer extends { holdId: string }>(entry: Entry, ask: () => Promise<Answer>): Promise<Answer> {
    this.#entries.add(entry)
    this.#changed()
    this.#unanswered += 1
    try {
      const answer = await ask()
      entry.holdId = answer.holdId
      if (this.#endedEarly.has(answer.holdId)) this.#drop(entry)
      return answer
    } catch (failure) {
      this.#drop(entry)
      throw failure
    } finally {
      this.#unanswered -= 1
      if (this.#unanswered === 0) this.#endedEarly.clear()
    }
  }

  #letGo(entry: Entry, reason?: WindowReleaseReason): void {
    const { holdId, tag } = entry
    if (holdId === undefined) {
      if (entry.isLetGo) return
      entry.isLetGo = true
      // A slow device answers long after. The release must not wait for that, since it would then end what is written
      // meanwhile.
      this.#releaseInEngine({ name: tag, reason })
      return
    }
    this.#drop(entry)
    this.#releaseInEngine({ holdId, reason })
  }

  /**
   * Asks the engine to end a hold. A failure can be ignored: without signs of life, the engine returns the output to
   * its safe value.
   */
  #releaseInEngine(which: EngineMethods['tags.release']['params']): void {
    this.#client.call('tags.release', which).catch(() => {})
  }

  #ended({ holdId, tag, reason, ok }: HeldEvent): void {
    const entry = [...this.#entries].find((candidate) => candidate.holdId === holdId)
    if (entry) this.#drop(entry)
    else if (this.#unanswered > 0) this.#endedEarly.add(holdId)
    const notice = NOTICE.get(reason)
    if (!ok) {
      this.notify('err', `Release of ${tag} failed`, 'The Runtime keeps retrying and raised an alarm.')
    } else if (notice) this.notify('warn', `${tag} released`, notice)
  }

  #drop(entry: Entry): void {
    if (!this.#entries.delete(entry)) return
    entry.fallback?.()
    this.#changed()
  }

  #clear(): void {
    if (this.#entries.size === 0) return
    for (const { fallback } of this.#entries) fallback?.()
    this.#entries.clear()
    this.#changed()
  }

  /** Whether the engine needs signs of life: without them, it returns every output to its safe value. */
  get #needsHeartbeat(): boolean {
    return this.#entries.size > 0 || this.#clock.now() < this.#lastsUntil
  }

  #changed(): void {
    if (!this.#needsHeartbeat) this.#stopHeartbeat()
    else if (!this.#nextPing) this.#scheduleHeartbeat()
    for (const changed of [...this.#subscribers]) changed()
  }

  #setHeartbeat(ms: number): void {
    if (!(ms > 0) || ms === this.#beatMs) return
    this.#beatMs = ms
    if (!this.#nextPing) return
    this.#stopHeartbeat()
    this.#scheduleHeartbeat()
  }

  #scheduleHeartbeat(): void {
    this.#nextPing = this.#clock.after(Math.max(MIN_PING_MS, Math.floor(this.#beatMs / 3)), () => {
      this.#client.call('session.ping').catch(() => {})
      if (this.#needsHeartbeat) this.#scheduleHeartbeat()
      else this.#stopHeartbeat()
    })
  }

  #stopHeartbeat(): void {
    this.#nextPing?.()
    this.#nextPing = undefined
  }
}

const registries = new WeakMap<object, ClientHolds>()

/** The one registry of a client, shared by all screens of the window. */
export function heldRegistry(client: Pick<EngineClient, 'call' | 'on'>): ClientHolds {
  const registry = registries.get(client) ?? new ClientHolds(client)
  registries.set(client, registry)
  return registry
}
