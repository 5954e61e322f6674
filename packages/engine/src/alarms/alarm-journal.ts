import type { AlarmEvent, AlarmHistoryFilter, AlarmKpis } from '@zelmora/plugin-api'
import type { Database, Statement } from 'better-sqlite3'
import { LATEST_TIME } from '../base/clock.ts'
import type { Steps } from '../base/slices.ts'
import { clip, LONGEST_LINE } from '../base/text.ts'
import { JournalSearch, shortened } from '../runtime-database/journal-search.ts'
import { columnsOf } from '../runtime-database/runtime-database.ts'
import type { AlarmRuntime } from './alarm-record.ts'
import { AlarmTexts } from './alarm-texts.ts'
import {
  isSound,
  type SavedAlarmState,
  STATE_COLUMNS,
  savedStateOf,
  storedText,
} from './saved-alarm-state.ts'

/** A row of `alarm_events`. */
interface JournalRow {
  id: number
  ts: number
  akey: string
  tag: string
  alarm_id: string
  class_id: string
  priority: number
  event: AlarmEvent['event']
  message: string
  value: string | null
  user: string | null
  comment: string | null
}

/** The comment of an alarm that is raised while it is suppressed: nobody is shown it. */
export const WHILE_SUPPRESSED = 'while suppressed'
/** The comment where the suppression of such an alarm ends before the alarm does: now people are shown it. */
export const STILL_ACTIVE = 'still active'

/** Whether people were shown a new alarm, which is what reports and figures count. */
export function isOccurrence({ event, comment }: Pick<AlarmEvent, 'event' | 'comment'>): boolean {
  return event === 'ACTIVE'
    ? comment !== WHILE_SUPPRESSED
    : event === 'UNSUPPRESS' && comment === STILL_ACTIVE
}

/** The same in SQL. */
const IS_OCCURRENCE = `(
  event = 'ACTIVE' AND comment IS NOT '${WHILE_SUPPRESSED}'
  OR event = 'UNSUPPRESS' AND comment = '${STILL_ACTIVE}'
)`

const TEN_MINUTES = 600_000
const DAY = 86_400_000
/** More activations than this in ten minutes are more than one operator can follow. */
const FLOOD_LIMIT = 10

/** The alarm tables of the runtime database: every transition, and the state that survives a restart. */
export class AlarmJournal {
  readonly texts: AlarmTexts
  readonly #db: Database
  readonly #insertEvent: Statement
  readonly #saveState: Statement<[SavedAlarmState]>
  readonly #readStates: Statement<[], SavedAlarmState>
  readonly #search

  constructor(db: Database) {
    this.#db = db
    this.texts = new AlarmTexts(db)
    this.#insertEvent = db.prepare(
      `INSERT INTO alarm_events
         (ts, akey, tag, alarm_id, class_id, priority, event, message, value, user, comment)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    // On a full disk, an update may have found no room for the newest columns.
    const columns = STATE_COLUMNS.filter((column) => columnsOf(db, 'alarm_state').has(column))
    this.#saveState = db.prepare(
      `INSERT OR REPLACE INTO alarm_state (${columns.map((column) => `"${column}"`)})
       VALUES (${columns.map((column) => `@${column}`)})`,
    )
    this.#readStates = db.prepare('SELECT * FROM alarm_state')
    this.#search = new JournalSearch<{ tag: string }, JournalRow, AlarmEvent>(
      db,
      'alarm_events',
      `id, ts, akey, tag, alarm_id, class_id, priority, event,
       ${['message', 'value', 'user', 'comment'].map((column) => shortened(column, LONGEST_LINE))}`,
      "(@tag = '' OR tag = @tag)",
      (row) => ({ ...toAlarmEvent(row), message: this.texts.readable(row.message) }),
    )
  }

  /** Stores all events and states or, failing, none. Stored events carry their row ids. */
  store(events: readonly AlarmEvent[], states: Iterable<AlarmRuntime>): void {
    const ids = this.#db.transaction(() => {
      const stored = events.map((event) => this.#insert(event))
      for (const alarm of states) this.#saveState.run(savedStateOf(alarm))
      return stored
    })()
    events.forEach((event, index) => {
      event.id = ids[index]!
    })
  }

  #insert(event: AlarmEvent): number {
    const { lastInsertRowid } = this.#insertEvent.run(
      event.ts,
      event.key,
      event.tag,
      event.alarmId,
      event.classId,
      event.priority,
      event.event,
      clip(event.message, LONGEST_LINE),
      storedText(event.value),
      storedText(event.user),
      storedText(event.comment),
    )
    return Number(lastInsertRowid)
  }

  /** The saved states; a damaged row is left out and does not stop the others. */
  savedStates(): SavedAlarmState[] {
    return this.#readStates.all().filter(isSound)
  }

  /** The latest first. */
  history({ from, to, tag, limit }: AlarmHistoryFilter): Steps<AlarmEvent[]> {
    return this.#search.newest({
      from: from ?? 0,
      to: to ?? LATEST_TIME,
      tag: tag ?? '',
      limit: limit ?? 500,
    })
  }

  /**
   * The figures that the journal knows; stale alarms are in the live list only. Alarms from after `now` were raised
   * while the clock was ahead, and would count until the clock gets there.
   */
  kpis(now: number): Omit<AlarmKpis, 'stale'> {
    const { n } = this.#db
      .prepare<unknown[], { n: number }>(
        `SELECT COUNT(*) AS n FROM alarm_events WHERE ${IS_OCCURRENCE} AND ts > ? AND ts <= ?`,
      )
      .get(now - TEN_MINUTES, now)!
    const frequent = this.#db
      .prepare<unknown[], { akey: string; message: string; n: number }>(
        `SELECT frequent.akey, ${shortened('message', LONGEST_LINE)}, n FROM (
           SELECT akey, COUNT(*) AS n, MAX(id) AS latest FROM alarm_events
           WHERE ${IS_OCCURRENCE} AND ts > ? AND ts <= ? GROUP BY akey ORDER BY n DESC, latest DESC LIMIT 10
         ) AS frequent JOIN alarm_events ON id = latest ORDER BY n DESC, latest DESC`,
      )
      .all(now - DAY, now)
    return {
      alarmsLast10Min: n,
      flood: n > FLOOD_LIMIT,
      top10Last24h: frequent.map(({ akey, message, n }) => ({
        akey,
        message: this.texts.readable(message),
        n,
      })),
    }
  }
}

function toAlarmEvent(row: JournalRow): AlarmEvent {
  return {
    id: row.id,
    ts: row.ts,
    key: row.akey,
    tag: row.tag,
    alarmId: row.alarm_id,
    classId: row.class_id,
    priority: row.priority,
    event: row.event,
    message: row.message,
    value: row.value,
    user: row.user ?? undefined,
    comment: row.comment ?? undefined,
  }
}
