import type { AlarmEvent, NotifyResult } from '@zelmora/plugin-api'
import { type AlarmClass, type AlarmNotify, resolveString } from '@zelmora/project-schema'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import type { Clock } from '../base/clock.ts'
import { RpcError } from '../base/errors.ts'
import type { ClientEvents } from '../sessions/client-events.ts'
import { redactUrl, scrubNotifyText } from '../sessions/redaction.ts'
import type { TagDB } from '../tags/tag-database.ts'
import type { AlarmEngine } from './alarm-engine.ts'
import { AlarmNotifications, type AlarmNotificationsParts } from './alarm-notifications.ts'
import { notifyAlarmActive } from './webhook.ts'

interface AlarmReactionsParts extends AlarmNotificationsParts {
  clock: Clock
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
  readonly notifications: AlarmNotifications
  #settingHorn = false
  #hornAsked = false

  constructor(parts: AlarmReactionsParts) {
    this.#parts = parts
    this.notifications = new AlarmNotifications(parts)
  }

  onChanged(): void {
    this.#parts.events.alarmsChanged()
    this.syncHorn()
  }

  onEvent(event: AlarmEvent): void {
    this.#parts.events.broadcast('alarmEvent', event)
    if (event.event === 'ACTIVE' && !this.#parts.stores.alarms.isShelved(event.key)) {
      this.notifications.add(event)
    }
    this.syncHorn()
  }

  /**
   * The horn may have an alarm of its own, which calls this again while the horn is being set. An alarm on the horn's
   * silence would switch it on and off without end, so such calls are answered with one more look.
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

  /** Lets an engineer try out a class's webhook. */
  async notifyTest(user: string, { classId, message, ...unsaved }: NotifyTest): Promise<NotifyResult> {
    const { clock, events, log, state } = this.#parts
    const alarmClass = unsaved.unsavedClass ?? state.project?.alarmClasses.find(({ id }) => id === classId)
    if (!alarmClass) throw new RpcError('not_found', `Unknown alarm class ${classId}`)
    const { id, priority } = alarmClass
    const name = resolveString(state.project, alarmClass.name)
    const settings = unsaved.settings ?? alarmClass.notify

    const payload = {
      event: 'TEST',
      key: `${classId}:test`,
      tag: '(test)',
      alarmId: 'test',
      classId: id,
      priority,
      message: resolveString(state.project, message ?? `Notify test: ${name}`),
      value: null,
      ts: clock.now(),
    } as const
    const result = await notifyAlarmActive(settings, payload, {
      log: (line) => log.log('info', scrubNotifyText(line, settings)),
    })

    const { error, reason = error, status } = result
    const newValue = { status, reason, url: redactUrl(settings?.webhookUrl) }
    recordAfterwards(this.#parts, { user, action: 'alarm.notifyTest', target: id, newValue })
    if (status === 'skipped' && settings?.enabled) {
      const desc = `${name}: no webhook URL — payload ready`
      events.noticeEngineers({ kind: 'info', title: 'Alarm notify test (dry-run)', desc })
    } else if (status === 'failed') {
      const desc = `${name}: ${error}`
      events.noticeEngineers({ kind: 'warn', title: 'Alarm notify test failed', desc }, settings)
    }
    return result
  }
}
