import { isRecord } from '@zelmora/basics'
import type { AlarmHistoryFilter } from '@zelmora/plugin-api'
import { AlarmNotify } from '@zelmora/project-schema'
import type { AlarmEngine } from '../../alarms/alarm-engine.ts'
import type { AlarmReactions, NotifyTest } from '../../alarms/alarm-reactions.ts'
import type { AuditLog } from '../../audit/audit-log.ts'
import { recordAfterwards, recordAllAfterwards } from '../../audit/record-afterwards.ts'
import type { Clock } from '../../base/clock.ts'
import { RpcError } from '../../base/errors.ts'
import type { SystemLog } from '../../base/system-log.ts'
import type { ClientSessions } from '../../sessions/client-sessions.ts'
import type { Session } from '../../sessions/session.ts'
import type { Methods } from '../method-table.ts'
import { listOf, numberIf, optStr, type Params, rowLimitOf, textIf, textOf } from '../params.ts'

interface AlarmMethodsParts {
  clock: Pick<Clock, 'monotonic'>
  log: Pick<SystemLog, 'log'>
  stores: { alarms: AlarmEngine; audit: Pick<AuditLog, 'log' | 'logAll'> }
  sessions: Pick<ClientSessions, 'sessionUser' | 'inArea' | 'assertAlarmArea'>
  alarmReactions: Pick<AlarmReactions, 'notifyTest'>
}

/** Everyone reads every alarm; what an operator does to one needs the right to its area. */
export const alarmMethods = (parts: AlarmMethodsParts) =>
  ({
    'alarms.active': {
      permission: 'view',
      run(session) {
        session.alarmsSentAt = parts.clock.monotonic()
        return parts.stores.alarms.active()
      },
    },
    'alarms.history': {
      permission: 'view',
      isLong: true,
      run: (_session, params) =>
        parts.stores.alarms.historyInSlices({ ...(params as AlarmHistoryFilter), limit: rowLimitOf(params) }),
    },
    'alarms.kpis': { permission: 'view', run: () => parts.stores.alarms.kpis() },
    'alarms.ack': { permission: 'ack', run: (session, params) => acknowledge(parts, session, params) },
    'alarms.shelve': {
      permission: 'shelve',
      run(session, params) {
        const { sessions, stores } = parts
        const { minutes } = params
        const duration = numberIf(minutes)
        if (duration === undefined) {
          throw new RpcError('invalid', 'Shelve duration must be a number of minutes')
        }
        const key = textOf(params.key)
        sessions.assertAlarmArea(session, key)
        const user = sessions.sessionUser(session)
        const reason = optStr(params.reason) ?? ''
        stores.alarms.shelve(key, duration, reason, user)
        const newValue = { minutes }
        recordAfterwards(parts, { user, action: 'alarm.shelve', target: key, newValue, comment: reason })
        return true
      },
    },
    'alarms.unshelve': {
      permission: 'shelve',
      run(session, params) {
        const { sessions, stores } = parts
        const key = textOf(params.key)
        sessions.assertAlarmArea(session, key)
        const user = sessions.sessionUser(session)
        stores.alarms.unshelve(key, user)
        recordAfterwards(parts, { user, action: 'alarm.unshelve', target: key })
        return true
      },
    },
    'alarms.setOutOfService': {
      permission: 'engineer',
      run(session, params) {
        const { sessions, stores } = parts
        const key = textOf(params.key)
        sessions.assertAlarmArea(session, key)
        const user = sessions.sessionUser(session)
        const outOfService = Boolean(params.oos)
        const comment = optStr(params.comment)
        stores.alarms.setOutOfService(key, outOfService, user, comment)
        const action = outOfService ? 'alarm.oos' : 'alarm.in_service'
        recordAfterwards(parts, { user, action, target: key, comment })
        return true
      },
    },
    'alarms.notifyTest': {
      permission: 'engineer',
      run: async (session, params) =>
        parts.alarmReactions.notifyTest(parts.sessions.sessionUser(session), notifyTestOf(params)),
    },
  }) satisfies Methods

/**
 * Answers the keys that were acknowledged: none that was raised since the session was last sent the alarms. If one of
 * the named alarms lies in an area of others, none is acknowledged.
 */
function acknowledge(parts: AlarmMethodsParts, session: Session, params: Params): string[] {
  const { sessions, stores } = parts
  const { alarms } = stores
  let keys: string[]
  if (params.all) {
    const open = alarms.active().filter(({ acked, area }) => !acked && sessions.inArea(session, area))
    keys = open.map(({ key }) => key)
  } else {
    keys = Array.isArray(params.keys) ? listOf(params, 'keys').map(textOf) : []
    for (const key of keys) if (alarms.areaOf(key) !== null) sessions.assertAlarmArea(session, key)
  }
  const user = sessions.sessionUser(session)
  const comment = optStr(params.comment)
  const acknowledged = alarms.ack(keys, user, comment, session.alarmsSentAt)
  const rows = acknowledged.map((target) => ({ user, action: 'alarm.ack', target, comment }))
  recordAllAfterwards(parts, rows)
  return acknowledged
}

function notifyTestOf(params: Params): NotifyTest {
  const classId = textOf(params.classId)
  return {
    classId,
    unsavedClass: unsavedClassOf(params.class, classId),
    settings: notifySettingsOf(params.notify),
    message: textIf(params.message),
  }
}

function unsavedClassOf(value: unknown, classId: string): NotifyTest['unsavedClass'] {
  if (!isRecord(value) || textOf(value.id) !== classId) return undefined
  const { name, priority } = value
  if (typeof name !== 'string' || typeof priority !== 'number' || !Number.isFinite(priority)) return undefined
  return { id: classId, name, priority }
}

function notifySettingsOf(value: unknown): AlarmNotify | undefined {
  if (value === undefined || value === null) return undefined
  const settings = AlarmNotify.safeParse(value)
  if (!settings.success) throw new RpcError('invalid', 'These are no notification settings')
  return settings.data
}
