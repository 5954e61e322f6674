import type { Action, AlarmDef, AlarmKind } from '@zelmora/project-schema'
import type { TagValue } from './values.ts'

/** A returned alarm ("RTN") stays listed until somebody acknowledges it. */
export type AlarmState = 'UNACK_ACTIVE' | 'ACK_ACTIVE' | 'UNACK_RTN' | 'NORMAL'

export interface AlarmShelve {
  /** Milliseconds since 1970. */
  until: number
  by: string
  reason: string
}

/** One row of the active alarm list. */
export interface ActiveAlarm {
  /** "<tag name>:<alarm id>" */
  key: string
  tag: string
  alarmId: string
  type: AlarmDef['type']
  limit?: number | undefined
  classId: string
  /** 1 is the highest. */
  priority: number
  kind: AlarmKind
  /** The alarm's text with the present value filled in; it may be a "string:<id>" reference. */
  message: string
  cause?: string | undefined
  consequence?: string | undefined
  action?: string | undefined
  loopIn?: Action | undefined
  state: AlarmState
  active: boolean
  acked: boolean
  /** Times are milliseconds since 1970; 0: never active since the engine started. */
  activeTs: number
  ackTs?: number | undefined
  ackBy?: string | undefined
  rtnTs?: number | undefined
  value: TagValue
  shelved?: AlarmShelve | undefined
  suppressed?: boolean | undefined
  outOfService?: boolean | undefined
  /** Absent: open to every area. */
  area?: string | undefined
}

/**
 * An alarm that may stand without anybody knowing, since its tag has no value that could tell. Of a silent
 * connection's, there is one for each class and area: a lost controller may have thousands.
 */
export interface UnknownAlarm extends Pick<ActiveAlarm, 'tag' | 'classId' | 'priority' | 'area'> {
  /** Absent: the tag's value is made in the station. */
  connectionId?: string | undefined
  /** The connection tells the values of other tags. */
  isHeard?: boolean
}

/** "RTN": returned to normal; "OOS" and "IS": taken out of service and put back. */
export type AlarmEventKind =
  'ACTIVE' | 'RTN' | 'ACK' | 'SHELVE' | 'UNSHELVE' | 'SUPPRESS' | 'UNSUPPRESS' | 'OOS' | 'IS'

/** One row of the alarm journal. */
export interface AlarmEvent {
  /** 0 when the journal could not be written. */
  id: number
  ts: number
  key: string
  tag: string
  alarmId: string
  classId: string
  priority: number
  event: AlarmEventKind
  message: string
  /** The value itself in a live event, its text in one read from the journal. */
  value: TagValue
  user?: string | undefined
  comment?: string | undefined
}

/** Which journal rows to read; times are milliseconds since 1970, both inclusive. */
export interface AlarmHistoryFilter {
  from?: number | undefined
  to?: number | undefined
  /** Absent or empty: every tag. */
  tag?: string | undefined
  limit?: number | undefined
}

export interface AlarmKpis {
  alarmsLast10Min: number
  /** More alarms than an operator can handle. */
  flood: boolean
  /** The most frequent alarms, with their counts. */
  top10Last24h: { akey: string; message: string; n: number }[]
  /** Alarms active for more than a day. */
  stale: number
}

/** How the notification of one alarm went. */
export interface NotifyResult {
  status: 'posted' | 'skipped' | 'failed'
  /** Why it was skipped. */
  reason?: string | undefined
  error?: string | undefined
  /** The receiver's answer, when it took the notification. */
  statusCode?: number | undefined
  /** The body that is, or would be, sent. */
  bodyPreview?: string | undefined
}
