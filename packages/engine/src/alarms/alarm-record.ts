import type { ActiveAlarm, AlarmEvent, TagValue, UnknownAlarm, Vqt } from '@zelmora/plugin-api'
import {
  type AlarmClass,
  type AlarmDef,
  alarmStateOf,
  formatAlarmMessage,
  isInService,
  type Tag,
} from '@zelmora/project-schema'
import { clip } from '../base/text.ts'
import type { Shelve } from './shelving.ts'

/** Both clocks, read at the same time. */
export interface Moment {
  wall: number
  monotonic: number
}

/** One configured alarm of a tag, and where it stands. Times are milliseconds since 1970 where nothing else is said. */
export interface AlarmRuntime {
  readonly key: string
  tag: Tag
  def: AlarmDef
  cls: AlarmClass
  /** Its place in the configuration. */
  order: number
  /** The condition as last evaluated; the alarm follows it once the delays have passed. */
  cond: boolean
  active: boolean
  /** The latest value does not tell whether the condition holds. */
  unknown: boolean
  acked: boolean
  /** 0: never active. */
  activeTs: number
  /** `activeTs` in monotonic time. */
  activeSince: number
  /** Higher for each alarm that comes up, also after a restart and with a clock that was set back. */
  turn: number
  value: TagValue
  /** What an alarm of the station itself was last raised for, where it may stand for several things. */
  names?: string | undefined
  /** In monotonic time: since when the condition holds, or is gone, while its delay runs. */
  pendingOn?: number | undefined
  pendingOff?: number | undefined
  ackTs?: number | undefined
  ackBy?: string | undefined
  /** The alarm was acknowledged while nobody was shown it. */
  ackedUnseen?: boolean
  /** The alarm came while it was suppressed, and nobody has been shown it since. */
  unseen?: boolean
  rtnTs?: number | undefined
  shelved?: Shelve | undefined
  suppressed?: boolean | undefined
  /** In monotonic time: since when a value is lost by which the alarm is suppressed. */
  suppressionLostAt?: number | undefined
  outOfService?: boolean | undefined
}

/** Stands in for a class that the project does not have. */
export const FALLBACK_CLASS: AlarmClass = {
  id: 'default',
  name: 'Alarm',
  kind: 'alarm',
  priority: 3,
  color: '#FFC53D',
  shape: 'square',
  requireAck: true,
}

/** A value that is lost for less than this, in ms, changes nothing about alarms. */
export const SHORT_LOSS_MS = 3000

export function newAlarm(tag: Tag, def: AlarmDef, cls: AlarmClass, order: number): AlarmRuntime {
  return {
    key: alarmKey(tag, def),
    tag,
    def,
    cls,
    order,
    cond: false,
    active: false,
    unknown: false,
    acked: true,
    activeTs: 0,
    activeSince: 0,
    turn: 0,
    value: null,
  }
}

export function alarmKey(tag: Tag, def: AlarmDef): string {
  return `${tag.name}:${def.id}`
}

/**
 * Whether a value means alarm; `undefined` when it says nothing and the alarm stays as it is. The deadband counts only
 * once the condition holds: the value must then move away from the limit by that much.
 */
export function condition(
  { active, cond: holds, def }: Pick<AlarmRuntime, 'active' | 'cond' | 'def'>,
  value: Vqt,
): boolean | undefined {
  if (def.type === 'quality') {
    // After a start or a load, a lost device stays lost until it was asked again.
    if (active && value.q === 'uncertain' && value.v === null) return undefined
    return value.q === 'bad'
  }
  if (value.q === 'bad' || value.v === null) return undefined
  if (def.type === 'digital') return Boolean(value.v) === (def.alarmState ?? true)

  const number = Number(value.v)
  if (Number.isNaN(number)) return undefined
  const limit = def.limit ?? 0
  switch (def.type) {
    case 'HI':
    case 'HIHI':
      return holds ? number > limit - def.deadband : number >= limit
    case 'LO':
    case 'LOLO':
      return holds ? number < limit + def.deadband : number <= limit
  }
}

export function onDelay(def: AlarmDef): number {
  return def.type === 'quality' ? Math.max(def.onDelayMs, SHORT_LOSS_MS) : def.onDelayMs
}

/** Something for the operator to see: the alarm stands, or nobody has acknowledged it yet. */
function inList(alarm: AlarmRuntime): boolean {
  return alarm.active || !alarm.acked
}

/** Shelved and out-of-service alarms are listed even when normal, so that they can be put back. */
export function isShown(alarm: AlarmRuntime): boolean {
  return inList(alarm) || alarm.shelved !== undefined || alarm.outOfService === true
}

function messageOfAlarm({ def, names, tag, value }: AlarmRuntime): string {
  const message = formatAlarmMessage(def.message, value, tag)
  return names ? `${clip(names, 100)} · ${message}` : message
}

/** Whether the alarm's message changes with its value. That of a translated one may, which only its readers know. */
export function tellsValue({ message }: AlarmDef): boolean {
  return message.includes('{value}') || message.startsWith('string:')
}

/** An area of the alarm itself wins over its tag's. */
export function alarmArea(alarm: AlarmRuntime): string | undefined {
  return alarm.def.area ?? alarm.tag.area
}

export function toActiveAlarm(alarm: AlarmRuntime): ActiveAlarm {
  const { def, cls, shelved } = alarm
  return {
    key: alarm.key,
    tag: alarm.tag.name,
    alarmId: def.id,
    type: def.type,
    limit: def.limit,
    classId: cls.id,
    priority: cls.priority,
    kind: cls.kind,
    message: messageOfAlarm(alarm),
    cause: def.cause,
    consequence: def.consequence,
    action: def.action,
    loopIn: def.loopIn,
    state: alarmStateOf(alarm),
    active: alarm.active,
    acked: alarm.acked,
    activeTs: alarm.activeTs,
    ackTs: alarm.ackTs,
    ackBy: alarm.ackBy,
    rtnTs: alarm.rtnTs,
    value: alarm.value,
    shelved: shelved && { until: shelved.until, by: shelved.by, reason: shelved.reason },
    suppressed: alarm.suppressed,
    outOfService: alarm.outOfService,
    area: alarmArea(alarm),
  }
}

/** The alarm's text and value at the moment of a transition. It has no row in the journal yet. */
export function toAlarmEvent(
  alarm: AlarmRuntime,
  transition: Pick<AlarmEvent, 'event' | 'ts' | 'user' | 'comment'>,
): AlarmEvent {
  const { cls, def, key, tag, value } = alarm
  const what = { key, tag: tag.name, alarmId: def.id, classId: cls.id, priority: cls.priority }
  return { id: 0, ...what, message: messageOfAlarm(alarm), value, ...transition }
}

/**
 * The alarms of which nobody knows whether they stand: one for each tag, class and area, and of a connection that is not
 * `heard`, one for each class and area.
 */
export function unknownAlarms(
  alarms: Iterable<AlarmRuntime>,
  heard: () => ReadonlySet<string>,
): UnknownAlarm[] {
  const found = new Map<string, UnknownAlarm>()
  let connections: ReadonlySet<string> | undefined
  for (const alarm of alarms) {
    if (!alarm.unknown || !isInService(alarm)) continue
    const { cls, tag } = alarm
    const area = alarmArea(alarm)
    const connectionId = tag.source.type === 'device' ? tag.source.connectionId : undefined
    connections ??= heard()
    const isHeard = connectionId !== undefined && connections.has(connectionId)
    const place = connectionId === undefined || isHeard ? tag.name : connectionId
    found.set([place, cls.id, area].join('\n'), {
      tag: tag.name,
      connectionId,
      ...(isHeard && { isHeard }),
      classId: cls.id,
      priority: cls.priority,
      area,
    })
  }
  return [...found.values()]
}
