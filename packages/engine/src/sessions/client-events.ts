import type { EngineEvent, EngineEvents, EngineNotice, UiPatch, Vqt } from '@zelmora/plugin-api'
import type { AlarmNotify } from '@zelmora/project-schema'
import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import type { Clock } from '../base/clock.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientSessions } from './client-sessions.ts'
import { scrubNotifyText } from './redaction.ts'
import { isBehind, type Session } from './session.ts'
import { TagSubscriptions } from './tag-subscriptions.ts'

/**
 * How many values and alarms a client is sent before it has to confirm them. A slow window takes so many in a moment,
 * and a distant one need not confirm each flush before the next.
 */
const MOST_UNCONFIRMED = 200

type Notice = Omit<EngineNotice, 'audience'>

interface ClientEventsParts<GlobalChanges = unknown> {
  clock: Clock
  state: Pick<ProjectState, 'project'>
  sessions: Pick<ClientSessions, 'all'>
  tags: { get(name: string): Vqt | undefined }
  stores: { alarms: Pick<AlarmEngine, 'active' | 'unknown'> }
  overrides: {
    takeGlobal(): GlobalChanges
    patchFor(session: Session, globalChanges: GlobalChanges): UiPatch | undefined
  }
}

/** What the engine tells its clients unasked. Changes are collected and sent together, ten times a second. */
export class ClientEvents {
  readonly #parts: ClientEventsParts
  readonly #subscriptions = new TagSubscriptions()
  /** The text of an event that several clients get, by its data. Nobody changes data that was sent. */
  readonly #texts = new WeakMap<object, string>()
  #alarmsChanged = false

  constructor(parts: ClientEventsParts) {
    this.#parts = parts
  }

  send<Name extends keyof EngineEvents>(session: Session, event: Name, data: EngineEvents[Name]): void {
    const { link } = session
    if (!link.sendText) {
      link.send({ event, data } as EngineEvent)
      return
    }
    let text = this.#texts.get(data)
    if (text === undefined) {
      text = eventText(event, JSON.stringify(data))
      this.#texts.set(data, text)
    }
    link.sendText(text)
  }

  broadcast<Name extends keyof EngineEvents>(event: Name, data: EngineEvents[Name]): void {
    for (const session of this.#parts.sessions.all()) this.send(session, event, data)
  }

  /** Tells everyone, but only engineers the addresses and header values that the text may name. */
  noticeEngineers(notice: Notice, notify?: AlarmNotify): void {
    const full: EngineNotice = { ...notice, audience: 'engineer' }
    const scrubbed = { ...full, desc: scrubNotifyText(notice.desc, notify) }
    for (const session of this.#parts.sessions.all()) {
      this.send(session, 'notice', session.perms.has('engineer') ? full : scrubbed)
    }
  }

  subscribe(session: Session, names: Iterable<string>): void {
    this.#subscriptions.add(session, names)
  }

  unsubscribe(session: Session, names: Iterable<string>): void {
    this.#subscriptions.remove(session, names)
  }

  /** A client has gone. */
  forget(session: Session): void {
    this.#subscriptions.remove(session, session.subs)
  }

  tagChanged(name: string): void {
    this.#subscriptions.changed(name)
  }

  alarmsChanged(): void {
    this.#alarmsChanged = true
  }

  /** After a change of project every client gets all that it watches again. */
  resendAll(): void {
    this.#subscriptions.changedAll()
    this.#alarmsChanged = true
  }

  /**
   * Sends each client what changed since the last flush. One that is behind gets the newest values and alarms once it
   * has caught up.
   */
  flushClients(): void {
    const { clock, overrides, sessions, state, stores, tags } = this.#parts
    const alarmsChanged = this.#alarmsChanged
    this.#alarmsChanged = false
    const globalChanges = overrides.takeGlobal()
    // Nothing follows the plant without a project: what a client still shows must not count as good.
    const missing: Vqt | undefined = state.project
      ? undefined
      : { v: null, q: 'bad', ts: clock.now(), sub: 'NoProject' }
    const tagChanges = this.#subscriptions.takeChanges((name) => tags.get(name) ?? missing)
    let alarms: EngineEvents['alarms'] | undefined
    for (const session of sessions.all()) {
      const patch = overrides.patchFor(session, globalChanges)
      if (patch) this.send(session, 'ui', patch)
      session.alarmsDirty ||= alarmsChanged
      if (isBehind(session)) continue
      const watched = tagChanges.get(session)
      if (watched && session.link.sendText) session.link.sendText(eventText('tags', watched.toJson()))
      else if (watched) session.link.send({ event: 'tags', data: watched.toRecord() })
      session.unmarked += watched?.size ?? 0
      if (session.alarmsDirty) {
        session.alarmsDirty = false
        alarms ??= { active: stores.alarms.active(), unknown: stores.alarms.unknown() }
        this.send(session, 'alarms', alarms)
        session.alarmsSentAt = clock.monotonic()
        session.unmarked += alarms.active.length
      }
      if (session.unmarked > MOST_UNCONFIRMED && session.takenAt !== undefined) {
        session.unmarked = 0
        session.markedAt = clock.monotonic()
        this.send(session, 'alive', { at: session.markedAt })
      }
    }
  }
}

function eventText(event: string, data: string): string {
  return `{"event":${JSON.stringify(event)},"data":${data}}`
}
