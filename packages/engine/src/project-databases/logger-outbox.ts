import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import type { Steps } from '../base/slices.ts'
import { clip } from '../base/text.ts'
import { OUTBOX_FILE, openOutboxFile, type QueuedSize } from './logger-outbox-file.ts'

/** One value of a row. Times become text only for the database that they go to. */
export type LoggedValue = string | number | boolean | null | { $ts: number }

export interface LoggedRow {
  id: number
  ts: number
  columns: string[]
  values: LoggedValue[]
}

export interface NewRow {
  loggerId: string
  databaseId: string
  ts: number
  columns: readonly string[]
  values: readonly LoggedValue[]
  queueMaxRows: number
}

/** What is known of a logger beside its rows. */
interface LoggerRecord {
  dropped: number
  lastOkTs?: number
  lastError?: string
  databaseId?: string
}

/**
 * In characters, the same as for texts that are written to tags. Devices may send longer ones, which would fill the
 * queue.
 */
export const LONGEST_LOGGED = 100_000
const OUTBOX_MAX_BYTES = 512 * 1024 * 1024
/**
 * How many old rows a new one may push out: of its own logger's queue, and of all queues while these are too large
 * together.
 */
const MOST_DROPPED_OF_LOGGER = 20_000
const MOST_DROPPED_OF_STATION = 1000
const DISCARD_STEP = 2000
/** How much is read in one go. A single row may be larger: older versions stored texts of many megabytes. */
const MOST_BYTES_READ = 16 * 1024 * 1024
/** While the disk has no room, so many rows of all loggers wait in memory. Later, so many at a time are written. */
const MOST_WAITING = 10_000
const WAITING_STEP = 2000
const MOST_UNANSWERED = 10_000

/**
 * The rows of all loggers that wait for their databases. They outlive the project: rows of a logger that is no longer
 * in it wait for its return, and are the first to go when the station runs out of room.
 */
export class Outbox {
  readonly #db
  readonly #maxBytes: number
  readonly #sql
  #totalBytes = 0
  #rows = new Map<string, number>()
  /** `undefined` until a project says which loggers it has. */
  #live: ReadonlySet<string> | undefined
  #orphanDrops = new Map<string, number>()
  #waiting: NewRow[] = []
  readonly #written = new Map<string, { ids: readonly number[]; ts: number }>()
  /** Rows that their databases may have, though no answer has told so. */
  readonly #unanswered = new Set<number>()
  /**
   * So may all rows up to this one: the last engine may have been killed before it could strike them off, and a power cut
   * takes back what was struck off last.
   */
  readonly #newestAtStart: number

  constructor(folder: string, maxBytes = OUTBOX_MAX_BYTES) {
    this.#maxBytes = maxBytes
    const { db, newest, sql, totals } = openOutboxFile(folder)
    this.#db = db
    this.#sql = sql
    this.#newestAtStart = newest
    for (const { loggerId, rows, bytes } of totals) {
      this.#rows.set(loggerId, rows)
      this.#totalBytes += bytes
    }
  }

  setLive(loggerIds: Iterable<string>): void {
    this.#live = new Set(loggerIds)
  }

  get hasOrphanDrops(): boolean {
    return this.#orphanDrops.size > 0
  }

  /** Rows of loggers outside the project that were dropped since the last call, by logger. */
  takeOrphanDrops(): Map<string, number> {
    const drops = this.#orphanDrops
    this.#orphanDrops = new Map()
    return drops
  }

  /**
   * Queues a row, and answers how many older rows of the same logger had to go. A row that cannot be written waits in
   * memory. The first one that has to wait also fails, so that somebody is told.
   */
  enqueue(given: NewRow): number {
    const row = { ...given, values: given.values.map(storedValue) }
    if (this.#waiting.length === 0) {
      try {
        return this.#insert(row)
      } catch (error) {
        this.#waiting.push(row)
        throw error
      }
    }
    if (this.#waiting.length >= MOST_WAITING) throw new Error('no more rows can wait for room on the disk')
    this.#waiting.push(row)
    return 0
  }

  /** Writes some of the rows that wait in memory. Fails while the disk has no room. */
  writeWaiting(): void {
    if (this.#waiting.length === 0) return
    const rows = this.#waiting.slice(0, WAITING_STEP)
    this.#transaction(() => {
      for (const row of rows) this.#insert(row)
    })
    this.#waiting = this.#waiting.slice(rows.length)
  }

  #insert({ columns, databaseId, loggerId, queueMaxRows, ts, values }: NewRow): number {
    const columnsJson = JSON.stringify(columns)
    const valuesJson = JSON.stringify(values)
    const bytes = columnsJson.length + valuesJson.length + loggerId.length + 16
    return this.#transaction(() => {
      this.#sql.insert.run(loggerId, ts, columnsJson, valuesJson, bytes)
      this.#sql.setDatabase.run(loggerId, databaseId)
      this.#count(loggerId, 1, bytes)

      const tooMany = Math.min(this.queue(loggerId) - queueMaxRows, MOST_DROPPED_OF_LOGGER)
      let dropped = this.#drop([loggerId], Number.POSITIVE_INFINITY, tooMany).get(loggerId) ?? 0
      dropped += this.#makeRoom(loggerId)
      if (dropped > 0) this.#sql.addDropped.run(dropped, loggerId)
      return dropped
    })
  }

  /** Other loggers of the project never give way; the new row itself stays in any case. */
  #makeRoom(loggerId: string): number {
    const excess = this.#totalBytes - this.#maxBytes
    if (excess <= 0) return 0
    let budget = MOST_DROPPED_OF_STATION
    const orphans = this.queuedLoggers().filter((id) => this.#live?.has(id) === false && id !== loggerId)
    for (const [orphan, dropped] of this.#drop(orphans, excess, budget)) {
      budget -= dropped
      this.#sql.addDropped.run(dropped, orphan)
      this.#orphanDrops.set(orphan, (this.#orphanDrops.get(orphan) ?? 0) + dropped)
    }
    const most = Math.min(budget, this.queue(loggerId) - 1)
    return this.#drop([loggerId], this.#totalBytes - this.#maxBytes, most).get(loggerId) ?? 0
  }

  /** Drops the oldest rows of these loggers together until `bytes` are free; answers how many of each. */
  #drop(loggerIds: readonly string[], bytes: number, most: number): Map<string, number> {
    const dropped = new Map<string, number>()
    if (bytes <= 0 || most <= 0) return dropped
    const oldest = new Map<string, QueuedSize>()
    const advance = (loggerId: string, after: number) => {
      const next = this.#sql.next.get(loggerId, after)
      if (next) oldest.set(loggerId, next)
      else oldest.delete(loggerId)
    }
    const last = new Map<string, number>()
    for (const loggerId of loggerIds) advance(loggerId, 0)

    for (let freed = 0, count = 0; freed < bytes && count < most && oldest.size > 0; count += 1) {
      const [loggerId, row] = [...oldest].reduce((first, other) =>
        other[1].id < first[1].id ? other : first,
      )
      freed += row.bytes
      dropped.set(loggerId, (dropped.get(loggerId) ?? 0) + 1)
      last.set(loggerId, row.id)
      this.#count(loggerId, -1, -row.bytes)
      advance(loggerId, row.id)
    }
    for (const [loggerId, id] of last) this.#sql.removeUpTo.run(loggerId, id)
    return dropped
  }

  /** The oldest rows after an id, in the order in which they were queued. */
  peek(loggerId: string, limit: number, after = 0): LoggedRow[] {
    const rows: LoggedRow[] = []
    let size = 0
    for (const { bytes, columnsJson, id, ts, valuesJson } of this.#sql.peek.iterate(loggerId, after, limit)) {
      size += bytes
      if (rows.length > 0 && size > MOST_BYTES_READ) break
      rows.push({ id, ts, columns: JSON.parse(columnsJson), values: JSON.parse(valuesJson) })
    }
    return rows
  }

  /** The id of the row that was queued last; 0 for none. */
  newest(loggerId: string): number {
    return this.#sql.newest.get(loggerId)?.id ?? 0
  }

  /** Keeps in mind that these rows were sent without an answer, also for a later project. */
  addUnanswered(rows: readonly LoggedRow[]): void {
    for (const { id } of rows) this.#unanswered.add(id)
    for (const id of this.#unanswered) {
      if (this.#unanswered.size <= MOST_UNANSWERED) break
      this.#unanswered.delete(id)
    }
  }

  mayBeWritten({ id }: LoggedRow): boolean {
    return id <= this.#newestAtStart || this.#unanswered.has(id)
  }

  /** Removes rows that are in their database now. Where a full disk refuses that, `removeWritten` does it later. */
  ack(loggerId: string, ids: readonly number[], ts: number): void {
    if (ids.length === 0) return
    this.#written.set(loggerId, { ids: [...(this.#written.get(loggerId)?.ids ?? []), ...ids], ts })
    this.removeWritten(loggerId)
  }

  /**
   * Removes the rows that `ack` could not. To be called before more rows of the logger are sent: else these are sent
   * once more.
   */
  removeWritten(loggerId: string): void {
    const written = this.#written.get(loggerId)
    if (!written) return
    this.#transaction(() => {
      for (const id of written.ids) {
        const removed = this.#sql.remove.get(id, loggerId)
        if (removed) this.#count(loggerId, -1, -removed.bytes)
        this.#unanswered.delete(id)
      }
      this.#sql.setOk.run(loggerId, written.ts)
    })
    this.#written.delete(loggerId)
  }

  setError(loggerId: string, cause: string): void {
    this.#sql.setError.run(loggerId, cause)
  }

  /**
   * Empties a logger's queue, and answers how many rows there were. Those that it queues meanwhile stay. A logger that is
   * no longer in the project is forgotten.
   */
  *discard(loggerId: string): Steps<number> {
    const newest = this.newest(loggerId)
    let discarded = this.waiting(loggerId)
    this.#waiting = this.#waiting.filter((row) => row.loggerId !== loggerId)
    for (;;) {
      const rows = this.#transaction(() => {
        const removed = this.#sql.removeSome.all(loggerId, newest, DISCARD_STEP)
        for (const { bytes } of removed) this.#count(loggerId, -1, -bytes)
        if (this.queue(loggerId) === 0 && !this.#live?.has(loggerId)) this.#sql.forget.run(loggerId)
        return removed.length
      })
      discarded += rows
      if (rows < DISCARD_STEP) return discarded
      yield
    }
  }

  /** How many rows of a logger are in the file. */
  queue(loggerId: string): number {
    return this.#rows.get(loggerId) ?? 0
  }

  /** How many rows of a logger wait in memory, since the disk has no room for them. */
  waiting(loggerId: string): number {
    return this.#waiting.filter((row) => row.loggerId === loggerId).length
  }

  record(loggerId: string): LoggerRecord {
    const { databaseId, dropped = 0, lastError, lastOkTs } = this.#sql.record.get(loggerId) ?? {}
    return {
      dropped,
      ...(lastOkTs && { lastOkTs }),
      ...(lastError && { lastError }),
      ...(databaseId && { databaseId }),
    }
  }

  queuedLoggers(): string[] {
    return [...this.#rows.keys()]
  }

  get totalBytes(): number {
    return this.#totalBytes
  }

  close(): void {
    try {
      while (this.#waiting.length > 0) this.writeWaiting()
    } catch {
      // Rows for which the disk still has no room are lost.
    }
    this.#db.close()
  }

  #count(loggerId: string, rows: number, bytes: number): void {
    const count = this.queue(loggerId) + rows
    if (count > 0) this.#rows.set(loggerId, count)
    else this.#rows.delete(loggerId)
    this.#totalBytes += bytes
  }

  /** Runs the work in a transaction. Where it fails, the counts go back with the file. */
  #transaction<Result>(work: () => Result): Result {
    const before = {
      rows: new Map(this.#rows),
      totalBytes: this.#totalBytes,
      drops: new Map(this.#orphanDrops),
    }
    try {
      return this.#db.transaction(work)()
    } catch (error) {
      this.#rows = before.rows
      this.#totalBytes = before.totalBytes
      this.#orphanDrops = before.drops
      throw error
    }
  }
}

function storedValue(value: LoggedValue): LoggedValue {
  return typeof value === 'string' ? clip(value, LONGEST_LOGGED) : value
}

const DAMAGED = ['SQLITE_CORRUPT', 'SQLITE_NOTADB']

/**
 * Opens the queue. A damaged file would keep every logger from writing: it is moved aside and a new one begun, which
 * `damaged` is told with the name that the old one now has.
 */
export function openOutbox(
  folder: string,
  { damaged, maxBytes }: { damaged(keptName: string): void; maxBytes?: number | undefined },
): Outbox {
  try {
    return new Outbox(folder, maxBytes)
  } catch (error) {
    const { code } = error as { code?: unknown }
    if (!DAMAGED.some((name) => String(code).startsWith(name))) throw error
    const ending = `.${new Date().toISOString().replaceAll(':', '-')}.bak`
    for (const name of ['', '-wal', '-shm'].map((part) => join(folder, OUTBOX_FILE + part))) {
      if (existsSync(name)) renameSync(name, name + ending)
    }
    damaged(OUTBOX_FILE + ending)
    return new Outbox(folder, maxBytes)
  }
}
