import type { ReportDef } from './records/automation.ts'
import { isRecord } from './shared/json.ts'

/** A name as part of a file name or an address; its case is kept. */
export function slugify(text: string): string {
  const plain = text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^A-Za-z0-9._-]+/g, '-')
  let start = 0
  let end = plain.length
  while (start < end && isEdge(plain[start]!)) start += 1
  while (end > start && isEdge(plain[end - 1]!)) end -= 1
  return plain.slice(start, Math.min(end, start + 80)) || 'station'
}

function isEdge(character: string): boolean {
  return character === '-' || character === '.'
}

/** HH:MM:SS in the time zone of this machine. */
export function fmtLocalTime(timestamp: number): string {
  const date = new Date(timestamp)
  return [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':')
}

/** YYYY-MM-DD HH:MM:SS in the time zone of this machine, on request with its offset from UTC (+05:30). */
export function fmtLocalDateTime(timestamp: number, withOffset = false): string {
  const date = new Date(timestamp)
  const day = [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('-')
  const local = `${day} ${fmtLocalTime(timestamp)}`
  if (!withOffset) return local
  const minutesEast = -date.getTimezoneOffset()
  const minutes = Math.abs(minutesEast)
  return `${local} ${minutesEast < 0 ? '-' : '+'}${twoDigits(Math.floor(minutes / 60))}:${twoDigits(minutes % 60)}`
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0')
}

export const REPORT_PERIOD_LABELS: Record<ReportDef['period'], string> = {
  lastHour: 'Last hour',
  last24h: 'Last 24 hours',
  last7d: 'Last 7 days',
  last30d: 'Last 30 days',
  today: 'Today (since midnight)',
  yesterday: 'Yesterday (calendar day)',
  shift: 'Current shift',
  lastShift: 'Last completed shift',
}

/** What an alarm list shows whose filter selects nothing. */
export const ALARM_LIST_DEFAULT_STATES = ['UNACK_ACTIVE', 'ACK_ACTIVE', 'UNACK_RTN', 'NORMAL'] as const
/** A shelved alarm counts as this, whatever its own state. */
export const ALARM_SHELVED_STATE = 'shelved'
export const ALARM_LIST_KNOWN_STATES = [...ALARM_LIST_DEFAULT_STATES, ALARM_SHELVED_STATE] as const
export type AlarmListState = (typeof ALARM_LIST_KNOWN_STATES)[number]

/** The known states that an alarm list's filter selects, or null when it selects none. */
export function selectedAlarmListStates(filterStates: unknown): AlarmListState[] | null {
  if (!Array.isArray(filterStates)) return null
  const wanted = filterStates.map((item) => (isRecord(item) ? item.state : item))
  const selected = [...new Set(wanted)].filter(isAlarmListState)
  return selected.length > 0 ? selected : null
}

function isAlarmListState(state: unknown): state is AlarmListState {
  return ALARM_LIST_KNOWN_STATES.some((known) => known === state)
}
