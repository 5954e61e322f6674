import type { ActiveAlarm, Vqt } from '@zelmora/plugin-api'
import type { AlarmNotify } from '@zelmora/project-schema'
import type { AlarmEngine } from '../alarms/alarm-engine.ts'
import { scrubNotifyText } from '../redaction.ts'
import type { ClientSessions } from './client-sessions.ts'
import type { Session } from './session.ts'

export interface Notice {
  kind: string
  title: string
  desc: string
}

export interface ClientEventsParts<GlobalChanges = unknown> {
  sessions: Pick<ClientSessions, 'all'>
  tags: { get(name: string): Vqt | undefined }
  stores: { alarms: Pick<AlarmEngine, 'active'> }
  overrides: {
    takeGlobal(): GlobalChanges
    patchFor(session: Session, globalChanges: GlobalChanges): object | undefined
  }
}

/** What the engine tells its clients unasked. Changes are collected and sent together, ten times a second. */
export class ClientEvents {
  readonly #parts: ClientEventsParts
  /** The sessions that subscribed to a tag, by its name. */
  readonly #subscribers = new Map<string, Set<Session>>()
  /** The JSON text of event data that several clients get. Nobody changes data that was sent. */
  readonly #texts = new WeakMap<object, string>()
  #alarmsChanged = false

  constructor(parts: ClientEventsParts) {
    this.#parts = parts
  }

  send(session: Session, event: string, data: object): void {
    const { link } = session
    if (!link.sendText) {
      link.send({ event, data })
      return
    }
    let text = this.#texts.get(data)
    if (text === undefined) {
      text = JSON.stringify(data)
      this.#texts.set(data, text)
    }
    link.sendText(eventText(event, text))
  }

  broadcast(event: string, data: object): void {
    for (const session of this.#parts.sessions.all()) this.send(session, event, data)
  }

  /** Tells everyone, but only engineers the addresses and header values that the text may name. */
  noticeEngineers(notice: Notice, notify?: AlarmNotify): void {
    const full = { ...notice, audience: 'engineer' }
    const scrubbed = { ...full, desc: scrubNotifyText(notice.desc, notify) }
    for (const session of this.#parts.sessions.all()) {
      this.send(session, 'notice', session.perms.has('engineer') ? full : scrubbed)
    }
  }

  subscribe(session: Session, names: Iterable<string>): void {
    for (const name of names) {
      session.subs.add(name)
      const subscribers = this.#subscribers.get(name)
      if (subscribers) subscribers.add(session)
      else this.#subscribers.set(name, new Set([session]))
    }
  }

  unsubscribe(session: Session, names: Iterable<string>): void {
    for (const name of names) {
      session.subs.delete(name)
      session.dirty.delete(name)
      const subscribers = this.#subscribers.get(name)
      if (subscribers?.delete(session) && subscribers.size === 0) this.#subscribers.delete(name)
    }
  }

  /** A client has gone. */
  forget(session: Session): void {
    this.unsubscribe(session, session.subs)
  }

  tagChanged(name: string): void {
    const subscribers = this.#subscribers.get(name)
    if (!subscribers) return
    for (const session of subscribers) session.dirty.add(name)
  }

  alarmsChanged(): void {
    this.#alarmsChanged = true
  }

  /** After a project load every client gets all that it watches again. */
  resendAll(): void {
    for (const session of this.#parts.sessions.all()) {
      session.dirty = new Set(session.subs)
      session.alarmsDirty = true
    }
  }

  /** Sends each client what changed since the last flush. */
  flushClients(): void {
    const { overrides, sessions, stores } = this.#parts
    const alarmsChanged = this.#alarmsChanged
    this.#alarmsChanged = false
    const globalChanges = overrides.takeGlobal()
    const tagTexts = new Map<string, string>()
    let alarms: { active: readonly ActiveAlarm[] } | undefined
    for (const session of sessions.all()) {
      const patch = overrides.patchFor(session, globalChanges)
      if (patch) this.send(session, 'ui', patch)
      if (session.dirty.size > 0) this.#sendTags(session, tagTexts)
      if (alarmsChanged || session.alarmsDirty) {
        session.alarmsDirty = false
        alarms ??= { active: stores.alarms.active() }
        this.send(session, 'alarms', alarms)
      }
    }
  }

  /** `texts` keeps what was written for the sessions before, by tag name; empty for a tag without a value. */
  #sendTags({ dirty, link }: Session, texts: Map<string, string>): void {
    const names = [...dirty]
    dirty.clear()
    if (!link.sendText) {
      const values = names.map((name) => [name, this.#parts.tags.get(name)] as const)
      link.send({ event: 'tags', data: Object.fromEntries(values.filter(([, value]) => value)) })
      return
    }
    const entries: string[] = []
    for (const name of names) {
      let text = texts.get(name)
      if (text === undefined) {
        const value = this.#parts.tags.get(name)
        text = value ? `${JSON.stringify(name)}:${JSON.stringify(value)}` : ''
        texts.set(name, text)
      }
      if (text) entries.push(text)
    }
    link.sendText(eventText('tags', `{${entries.join(',')}}`))
  }
}

function eventText(event: string, data: string): string {
  return `{"event":${JSON.stringify(event)},"data":${data}}`
}
