/// <reference lib="es2024.string" />

import { hash as digest } from 'node:crypto'
import { isRecord } from '@zelmora/basics'
import type { AuditCheck, AuditMeta, AuditQuery, AuditRow } from '@zelmora/plugin-api'
import type { Database } from 'better-sqlite3'
import { LATEST_TIME } from '../base/clock.ts'
import { atOnce, inSlices, type Steps } from '../base/slices.ts'
import { clip, LONGEST_LINE, LONGEST_TEXT } from '../base/text.ts'
import { JournalSearch, shortened } from '../runtime-database/journal-search.ts'
import { commitDurably } from '../runtime-database/runtime-database.ts'
import { type WaitingCounts, WaitingRows } from '../runtime-database/waiting-rows.ts'
import { Refusals } from './refusals.ts'

/** Stands in the first row in place of the hash of the row before. */
export const GENESIS = '0'.repeat(64)
const FIELD_SEPARATOR = '\u001f'
/** Rows checked in one step of some ten milliseconds. */
const VERIFY_PAGE = 2000
/** Characters hashed in one step: older versions stored texts of many megabytes. */
const VERIFY_TEXT = 5_000_000

export interface AuditEntry {
  /** Milliseconds since 1970; now when absent. */
  ts?: number | undefined
  user: string
  action: string
  target: string
  oldValue?: unknown
  newValue?: unknown
  /** The log's own station when absent. */
  station?: string | null | undefined
  comment?: string | null | undefined
  meta?: AuditMeta | undefined
}

interface LogOptions {
  /** The row tells of what cannot be undone: where it cannot be written now, `writeWaiting` does it later. */
  mayWait?: boolean
  /** Names the client that was refused something: above a number of refusals, one row tells of many. */
  refusedClient?: string | undefined
}

/** The hashed columns, as stored. */
interface Content {
  ts: number
  user: string | null
  action: string | null
  target: string | null
  old_value: string | null
  new_value: string | null
  station: string | null
  comment: string | null
  meta: string | null
}

interface StoredRow extends Content {
  id: number
  user: string
  action: string
  target: string
  prev_hash: string
  hash: string
}

/**
 * The station's audit trail. Each row carries a hash over its content and the hash of the row before it, so that a
 * changed, removed or inserted row shows. Inside a transaction, log only by way of `commitWith`: a row that is rolled
 * back would leave the next one chained to nothing.
 */
export class AuditLog {
  readonly #db: Database
  readonly #station: string
  readonly #now: () => number
  readonly #statements: ReturnType<typeof prepareStatements>
  readonly #journal
  #lastHash: string
  readonly #waiting = new WaitingRows<Content>()
  readonly #refusals = new Refusals()

  constructor(db: Database, station = 'local', now: () => number = Date.now) {
    this.#db = db
    this.#station = station
    this.#now = now
    this.#statements = prepareStatements(db)
    this.#journal = new JournalSearch<Pick<Required<AuditQuery>, 'user' | 'action'>, StoredRow, AuditRow>(
      db,
      'audit',
      COLUMNS,
      `(@user = '' OR user = @user) AND (@action = '' OR action LIKE '%' || @action || '%')`,
      auditRow,
    )
    this.#lastHash =
      db.prepare<[], string>('SELECT hash FROM audit ORDER BY id DESC LIMIT 1').pluck().get() ?? GENESIS
  }

  /** The hash of the newest row. */
  get lastHash(): string {
    return this.#lastHash
  }

  log(entry: AuditEntry, options?: LogOptions): void {
    const { refusedClient } = options ?? {}
    if (refusedClient !== undefined && !this.#refusals.add(refusedClient, entry, this.#now())) return
    const content = this.#contentOf(entry)
    try {
      this.#insert(content)
    } catch (error) {
      if (options?.mayWait) this.#waiting.addRefused([content], error)
      throw error
    }
  }

  /**
   * Writes all rows or none, in one transaction: a transaction for each of thousands of rows would hold up the engine.
   * Rows that cannot be written now wait in memory.
   */
  logAll(entries: readonly AuditEntry[]): void {
    const rows = entries.map((entry) => this.#contentOf(entry))
    try {
      this.#insertAll(rows)
    } catch (error) {
      this.#waiting.addRefused(rows, error)
      throw error
    }
  }

  /** Writes the rows that tell of many refusals; `isLast` also those whose minute is not over. */
  writeRefusals(isLast = false): void {
    const rows = this.#refusals.take(isLast ? Number.POSITIVE_INFINITY : this.#now())
    if (rows.length > 0) this.logAll(rows)
  }

  /** Writes the rows that wait in memory. Fails while some still have to wait. */
  writeWaiting(): WaitingCounts {
    this.#waiting.write((rows) => this.#insertAll(rows))
    return this.#waiting.takeCounts()
  }

  #contentOf(entry: AuditEntry): Content {
    return {
      ts: entry.ts ?? this.#now(),
      user: storedText(entry.user, LONGEST_LINE),
      action: storedText(entry.action, LONGEST_LINE),
      target: storedText(entry.target, LONGEST_LINE),
      old_value: storedValue(entry.oldValue),
      new_value: storedValue(entry.newValue),
      station: storedText(entry.station ?? this.#station, LONGEST_LINE),
      comment: storedText(entry.comment, LONGEST_TEXT),
      meta: entry.meta ? storedMeta(entry.meta) : null,
    }
  }

  #insert(content: Content): void {
    const hash = digest('sha256', hashedText(this.#lastHash, content))
    this.#statements.insert.run({ ...content, prev_hash: this.#lastHash, hash })
    this.#lastHash = hash
  }

  #insertAll(rows: readonly Content[]): void {
    const insertAll = this.#db.transaction(() => {
      for (const row of rows) this.#insert(row)
    })
    this.#keepChained(insertAll)
  }

  /** Makes changes to the database and the rows that tell of them one: all are on the disk, or none was made. */
  commitWith<Result>(change: () => Result): Result {
    return this.#keepChained(() => commitDurably(this.#db, change))
  }

  /** After a transaction that fails, the next row follows the last one that is there. */
  #keepChained<Result>(transaction: () => Result): Result {
    const lastHash = this.#lastHash
    try {
      return transaction()
    } catch (error) {
      this.#lastHash = lastHash
      throw error
    }
  }

  /** The newest rows first. */
  query(query: AuditQuery = {}): AuditRow[] {
    return atOnce(this.#search(query))
  }

  /** The same, for a running station: a filter that few rows match has to look at all of them. */
  queryInSlices(query: AuditQuery = {}): Promise<AuditRow[]> {
    return inSlices(this.#search(query))
  }

  /** Checks every row. */
  verify(): AuditCheck {
    return atOnce(this.#walkChain())
  }

  /** The same, for a running station: a long trail takes seconds. */
  verifyInSlices(): Promise<AuditCheck> {
    return inSlices(this.#walkChain())
  }

  #search({ from, to, user, action, limit }: AuditQuery): Steps<AuditRow[]> {
    return this.#journal.newest({
      from: from ?? 0,
      to: to ?? LATEST_TIME,
      user: user ?? '',
      action: action ?? '',
      limit: limit ?? 500,
    })
  }

  /** No statement stays open during a pause, so that rows may be written then. */
  *#walkChain(): Steps<AuditCheck> {
    let expected = GENESIS
    let rows = 0
    let lastId = Number.MIN_SAFE_INTEGER
    for (;;) {
      let checked = 0
      let length = 0
      for (const row of this.#statements.selectPage.iterate(lastId, VERIFY_PAGE)) {
        const text = hashedText(expected, row)
        checked++
        if (row.prev_hash !== expected || digest('sha256', text) !== row.hash) {
          return { ok: false, rows: rows + checked, brokenAt: row.id }
        }
        expected = row.hash
        lastId = row.id
        length += text.length
        if (length > VERIFY_TEXT) break
      }
      if (checked === 0) return { ok: true, rows }
      rows += checked
      yield
    }
  }
}

/** What the hash of a row is made of: its content, exactly as stored, and the hash of the row before it. */
function hashedText(prev: string, row: Content): string {
  const fields = [
    prev,
    row.ts,
    row.user,
    row.action,
    row.target,
    row.old_value ?? '',
    row.new_value ?? '',
    row.station ?? '',
    row.comment ?? '',
  ]
  // Rows from before this column existed stay valid.
  if (row.meta !== null) fields.push(row.meta)
  return fields.join(FIELD_SEPARATOR)
}

/** The columns that a query answers, with long texts cut. */
const COLUMNS = [
  'id, ts, prev_hash, hash',
  ...['user', 'action', 'target', 'station'].map((column) => shortened(column, LONGEST_LINE)),
  ...['old_value', 'new_value', 'comment', 'meta'].map((column) => shortened(column, LONGEST_TEXT)),
].join()

function prepareStatements(db: Database) {
  return {
    insert: db.prepare(`
      INSERT INTO audit
        (ts, user, action, target, old_value, new_value, station, comment, prev_hash, hash, meta)
      VALUES
        (@ts, @user, @action, @target, @old_value, @new_value, @station, @comment, @prev_hash, @hash, @meta)`),
    selectPage: db.prepare<[number, number], StoredRow>(
      'SELECT * FROM audit WHERE id > ? ORDER BY id LIMIT ?',
    ),
  }
}

/**
 * Half a surrogate pair, as a text cut inside an emoji ends with, would be read back as other characters than were
 * hashed, and the chain would count as broken from there on.
 */
function storedText(text: string | null | undefined, max: number): string | null {
  return typeof text === 'string' ? clip(text, max).toWellFormed() : null
}

function storedMeta(meta: AuditMeta): string {
  return JSON.stringify(meta, (_, value) => (typeof value === 'string' ? clip(value, LONGEST_LINE) : value))
}

function storedValue(value: unknown): string | null {
  if (value === undefined || value === null) return null
  const text = typeof value === 'string' ? value : JSON.stringify(value)
  return storedText(text, LONGEST_TEXT)
}

function auditRow(row: StoredRow): AuditRow {
  const meta = row.meta === null ? undefined : parseMeta(row.meta)
  return {
    id: row.id,
    ts: row.ts,
    user: row.user,
    action: row.action,
    target: row.target,
    ...(row.old_value !== null && { oldValue: row.old_value }),
    ...(row.new_value !== null && { newValue: row.new_value }),
    ...(row.station !== null && { station: row.station }),
    ...(row.comment !== null && { comment: row.comment }),
    ...(meta && { meta }),
    hash: row.hash,
    prevHash: row.prev_hash,
  }
}

function parseMeta(text: string): AuditMeta | undefined {
  try {
    const meta: unknown = JSON.parse(text)
    return isRecord(meta) ? meta : undefined
  } catch {
    return undefined
  }
}
