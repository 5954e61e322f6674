import type { AlarmEvent, NotifyResult } from '@zelmora/plugin-api'
import { type AlarmClass, type AlarmNotify, messageOf, resolveString } from '@zelmora/project-schema'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import type { Clock } from '../base/clock.ts'
import { RpcError } from '../base/errors.ts'
import { inSlices, type Steps } from '../base/slices.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientEvents } from '../sessions/client-events.ts'
import { redactUrl, scrubNotifyText } from '../sessions/redaction.ts'
import type { TagDB } from '../tags/tag-database.ts'
import type { AlarmEngine } from './alarm-engine.ts'
import { type NotifyPayload, notifyAlarmActive } from './webhook.ts'

interface AlarmReactionsParts {
  clock: Pick<Clock, 'now'>
  log: Pick<SystemLog, 'log'>
  state: Pick<ProjectState, 'project'>
  stores: { alarms: Pick<AlarmEngine, 'isShelved' | 'isSounding'>; audit: Pick<AuditLog, 'log'> }
  tags: Pick<TagDB, 'definition' | 'set'>
  events: Pick<ClientEvents, 'alarmsChanged' | 'broadcast' | 'noticeEngineers'>
}

/** Settings that are not saved yet take the place of those of the project. */
export interface NotifyTest {
  classId: string
  unsavedClass?: Pick<AlarmClass, 'id' | 'name' | 'priority' | 'notify'> | undefined
  settings?: AlarmNotify | undefined
  message?: string | undefined
}

/** A memory tag of this name is true while some alarm sounds. The name alone makes it the horn. */
const HORN = 'Horn'

/** What an alarm sets off beside the list: clients are told, the horn sounds, its class's webhook is called. */
export class AlarmReactions {
  readonly #parts: AlarmReactionsParts
  /** Activations whose webhooks are still to be called. */
  #unnotified: AlarmEvent[] = []
  #settingHorn = false
  #hornAsked = false

  constructor(parts: AlarmReactionsParts) {
    this.#parts = parts
  }

  onChanged(): void {
    this.#parts.events.alarmsChanged()
    this.syncHorn()
  }

  onEvent(event: AlarmEvent): void {
    this.#parts.events.broadcast('alarmEvent', event)
    if (event.event === 'ACTIVE' && !this.#parts.stores.alarms.isShelved(event.key)) {
      // Starting thousands of calls at once, when a connection is lost, would hold up the engine for seconds.
      if (this.#unnotified.length === 0) setImmediate(() => void inSlices(this.#notifyAll()))
      this.#unnotified.push(event)
    }
    this.syncHorn()
  }

  /**
   * The horn may have an alarm of its own, which comes back here while the horn is being set. An alarm on its silence
   * would go back and forth without end, so what comes back is answered with one more look.
   */
  syncHorn(): void {
    this.#hornAsked = true
    if (this.#settingHorn) return
    this.#settingHorn = true
    try {
      for (let looks = 0; looks < 2 && this.#hornAsked; looks += 1) {
        this.#hornAsked = false
        this.#setHorn()
      }
    } finally {
      this.#settingHorn = false
    }
  }

  #setHorn(): void {
    const { clock, stores, tags } = this.#parts
    if (tags.definition(HORN)?.source.type !== 'memory') return
    tags.set(HORN, { v: stores.alarms.isSounding(), q: 'good', ts: clock.now() })
  }

  *#notifyAll(): Steps<void> {
    // Those that come meanwhile are met at the end.
    for (const event of this.#unnotified) {
      void this.#notify(event)
      yield
    }
    this.#unnotified = []
  }

  /** Calls the webhook of an alarm's class. Nobody waits for it, so it never fails. */
  async #notify(event: AlarmEvent): Promise<void> {
    const { events, log, state } = this.#parts
    const { key, tag, alarmId, classId, priority, value, ts } = event
    const settings = state.project?.alarmClasses.find(({ id }) => id === classId)?.notify
    try {
      const message = resolveString(state.project, event.message)
      const payload = { event: 'ACTIVE', key, tag, alarmId, classId, priority, message, value, ts } as const
      const result = await this.#post(settings, payload)
      if (isDryRun(result)) {
        const desc = `${message} · ${key} — set class webhook URL to POST`
        events.noticeEngineers({ kind: 'info', title: 'Alarm notify (dry-run)', desc })
      } else if (result.status === 'posted') {
        log.log('info', `alarm notify posted: ${key} → HTTP ${result.statusCode}`)
      } else if (result.status === 'failed') {
        const desc = `${key}: ${result.error}`
        events.noticeEngineers({ kind: 'warn', title: 'Alarm notify failed', desc }, settings)
      }
    } catch (error) {
      log.log('warn', `alarm notify unexpected: ${scrubNotifyText(messageOf(error), settings)}`)
    }
  }

  #post(settings: AlarmNotify | undefined, payload: NotifyPayload): Promise<NotifyResult> {
    const log = (line: string) => this.#parts.log.log('info', scrubNotifyText(line, settings))
    return notifyAlarmActive(settings, payload, { log })
  }

  /** Lets an engineer try out a class's webhook. */
  async notifyTest(user: string, { classId, message, ...unsaved }: NotifyTest): Promise<NotifyResult> {
    const { clock, events, state } = this.#parts
    const alarmClass = unsaved.unsavedClass ?? state.project?.alarmClasses.find(({ id }) => id === classId)
    if (!alarmClass) throw new RpcError('not_found', `Unknown alarm class ${classId}`)
    const { id, name, priority } = alarmClass
    const settings = unsaved.settings ?? alarmClass.notify

    const result = await this.#post(settings, {
      event: 'TEST',
      key: `${classId}:test`,
      tag: '(test)',
      alarmId: 'test',
      classId: id,
      priority,
      message: resolveString(state.project, message ?? `Notify test: ${name}`),
      value: null,
      ts: clock.now(),
    })

    const { error, reason = error, status } = result
    const newValue = { status, reason, url: redactUrl(settings?.webhookUrl) }
    recordAfterwards(this.#parts, { user, action: 'alarm.notifyTest', target: id, newValue })
    if (isDryRun(result)) {
      const desc = `${name}: no webhook URL — payload ready`
      events.noticeEngineers({ kind: 'info', title: 'Alarm notify test (dry-run)', desc })
    } else if (status === 'failed') {
      const desc = `${name}: ${error}`
      events.noticeEngineers({ kind: 'warn', title: 'Alarm notify test failed', desc }, settings)
    }
    return result
  }
}

function isDryRun({ reason, status }: NotifyResult): boolean {
  return status === 'skipped' && reason?.includes('dry-run') === true
}
