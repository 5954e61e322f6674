import type { TagValue } from '@zelmora/plugin-api'
import { clip, LONGEST_LINE } from '../base/text.ts'
import type { AlarmRuntime, Moment } from './alarm-record.ts'
import { MAX_SHELVE_MS } from './shelving.ts'

/** A flag in SQLite. */
type Flag = 0 | 1

/**
 * A row of `alarm_state`: an alarm as its last transition left it, so that a restart changes nothing about it. Versions
 * that did not know a column have left null there.
 */
export interface SavedAlarmState {
  key: string
  acked: Flag
  ackBy: string | null
  shelvedUntil: number | null
  shelvedBy: string | null
  shelvedReason: string | null
  /** In ms, how long the shelve still had to last. */
  shelvedLeft: number | null
  activeTs: number | null
  turn: number | null
  active: Flag | null
  ackTs: number | null
  ackedUnseen: Flag | null
  unseen: Flag | null
  rtnTs: number | null
  suppressed: Flag | null
  value: string | null
  names: string | null
}

/** The columns, and what each may hold beside null. */
const COLUMNS: Record<keyof SavedAlarmState, (value: unknown) => boolean> = {
  key: isText,
  acked: isFlag,
  ackBy: isText,
  shelvedUntil: Number.isFinite,
  shelvedBy: isText,
  shelvedReason: isText,
  shelvedLeft: Number.isFinite,
  activeTs: Number.isFinite,
  turn: Number.isFinite,
  active: isFlag,
  ackTs: Number.isFinite,
  ackedUnseen: isFlag,
  unseen: isFlag,
  rtnTs: Number.isFinite,
  suppressed: isFlag,
  value: isText,
  names: isText,
}

export const STATE_COLUMNS = Object.keys(COLUMNS) as (keyof SavedAlarmState)[]

/** False for a damaged row. */
export function isSound(row: SavedAlarmState): boolean {
  return STATE_COLUMNS.every((name) => (row[name] ?? null) === null || COLUMNS[name](row[name]))
}

function isText(value: unknown): boolean {
  return typeof value === 'string'
}

function isFlag(value: unknown): boolean {
  return value === 0 || value === 1
}

export function savedStateOf(alarm: AlarmRuntime): SavedAlarmState {
  const { shelved } = alarm
  return {
    key: alarm.key,
    acked: flag(alarm.acked),
    ackBy: storedText(alarm.ackBy),
    shelvedUntil: shelved?.until ?? null,
    shelvedBy: storedText(shelved?.by),
    shelvedReason: storedText(shelved?.reason),
    shelvedLeft: shelved?.savedLeft ?? null,
    activeTs: alarm.activeTs,
    turn: alarm.turn,
    active: flag(alarm.active),
    ackTs: alarm.ackTs ?? null,
    ackedUnseen: flag(alarm.ackedUnseen),
    unseen: flag(alarm.unseen),
    rtnTs: alarm.rtnTs ?? null,
    suppressed: flag(alarm.suppressed),
    value: storedText(alarm.value),
    names: alarm.names ?? null,
  }
}

/**
 * Makes a new alarm what it was, until a value says otherwise. Delays start anew, and a shelve that ended without power
 * is over.
 */
export function restoreState(alarm: AlarmRuntime, saved: SavedAlarmState, now: Moment): void {
  const active = saved.active === 1
  const activeTs = saved.activeTs ?? 0
  Object.assign(alarm, {
    cond: active,
    active,
    acked: saved.acked === 1,
    activeTs,
    turn: saved.turn ?? 0,
    activeSince: now.monotonic - Math.max(0, now.wall - activeTs),
    value: saved.value,
    names: saved.names ?? undefined,
    ackTs: saved.ackTs ?? undefined,
    ackBy: saved.ackBy ?? undefined,
    ackedUnseen: saved.ackedUnseen === 1,
    unseen: saved.unseen === 1,
    rtnTs: saved.rtnTs ?? undefined,
    shelved: savedShelve(saved, now),
    // Whether one that was not suppressed still is not has to be known before it is raised.
    suppressed: saved.suppressed === 1 || undefined,
  } satisfies Partial<AlarmRuntime>)
}

/** A clock that was set back meanwhile prolongs a shelve by no more than the minute since it was last saved. */
function savedShelve(
  { shelvedUntil: until, shelvedLeft, shelvedBy, shelvedReason }: SavedAlarmState,
  now: Moment,
): AlarmRuntime['shelved'] {
  if (until === null || until <= now.wall) return undefined
  const left = Math.min(until - now.wall, shelvedLeft ?? MAX_SHELVE_MS)
  return {
    until,
    endsAt: now.monotonic + left,
    savedLeft: left,
    by: shelvedBy ?? '',
    reason: shelvedReason ?? '',
  }
}

function flag(value: boolean | undefined): Flag {
  return value ? 1 : 0
}

export function storedText(value: TagValue | undefined): string | null {
  return value === null || value === undefined ? null : clip(String(value), LONGEST_LINE)
}
