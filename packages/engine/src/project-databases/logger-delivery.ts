import type { DbStatement } from '@zelmora/plugin-api'
import {
  type Database,
  type DbKind,
  type DbLogger,
  dbParamFor,
  dbTimestamp,
  loggerInsertSql,
  loggerRowsPerStatement,
  messageOf,
  type SqlValue,
} from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import { codeOf, failureOf } from './causes.ts'
import type { DatabaseManagerHost } from './database-host.ts'
import type { DatabaseProcess } from './database-process.ts'
import type { LoggedRow, Outbox } from './logger-outbox.ts'
import { RetryPause } from './retry-pause.ts'

interface DeliveryParts {
  clock: Clock
  host: Pick<DatabaseManagerHost, 'event'>
  outbox: Outbox
  /** The logger's database, while it takes rows. */
  target(): { definition: Database; process: Pick<DatabaseProcess, 'exec' | 'query'> } | undefined
}

type Failure = ReturnType<typeof failureOf>

const BATCH = 500
const REFUSED_PAUSE_MS = 60_000
/** When so many rows in a row are refused, each alone, the fault is not in the rows. */
const MOST_REFUSED = 10
/** A single row during which the connection ends so often counts as refused. */
const MOST_LOSSES = 5
/** Codes of failures that are due to the connection or the moment, not to the rows. */
const PASSING: readonly string[] = ['unavailable', 'timeout', 'tls', 'auth', 'busy']

/**
 * Takes one logger's rows from the queue to its table, in batches that are written whole or not at all. What fails is
 * sent again until the database has it; a row that the database refuses by itself lets the others pass.
 */
export class LoggerDelivery {
  readonly #logger: DbLogger
  readonly #parts: DeliveryParts
  readonly #pause: RetryPause
  readonly #texts = new Map<string, string>()
  /**
   * Whether the table takes single rows only. The database is asked again after a failure, since somebody may have
   * replaced the table.
   */
  #takesSingles: boolean | undefined
  /** Why rows were refused, "<code>: <message>"; `undefined` while all is well. */
  cause: string | undefined
  #working = false
  #stopped = false
  #batchSize = BATCH
  /** Rows up to this one that are still queued were refused; they are tried again once the others are through. */
  #passedTo = 0
  #lastRefused = 0
  #refusedInARow = 0
  #sweepBeganAt = 0
  #losses = { firstRow: 0, count: 0 }
  #reportedAt = Number.NEGATIVE_INFINITY

  constructor(logger: DbLogger, parts: DeliveryParts) {
    this.#logger = logger
    this.#parts = parts
    this.#pause = new RetryPause(parts.clock)
  }

  /** Begins no more batches. One that is under way still ends, and its rows leave the queue. */
  stop(): void {
    this.#stopped = true
  }

  /** To be called when the database is there again: the pause after earlier failures ends. */
  resume(): Promise<void> {
    this.#pause.reset()
    this.#takesSingles = undefined
    return this.drain()
  }

  /** Sends the queued rows, as far as that is possible now. Never fails. */
  async drain(): Promise<void> {
    if (this.#working || !this.#pause.isOver) return
    this.#working = true
    try {
      while (!this.#stopped && (await this.#sendBatch())) {}
    } catch (error) {
      // The queue itself cannot be read, or delivered rows cannot be deleted from it: on a full disk, deleting needs
      // room too.
      this.#pause.fail()
      if (!this.#stopped) this.#report(`db_error: the queue failed: ${messageOf(error)}`)
    } finally {
      this.#working = false
    }
  }

  /** Sends one batch, and answers whether to go on with the next. */
  async #sendBatch(): Promise<boolean> {
    const { clock, outbox } = this.#parts
    const target = this.#parts.target()
    if (!target) return false
    const { id } = this.#logger
    outbox.removeWritten(id)
    const rows = outbox.peek(id, this.#batchSize, this.#passedTo)
    if (rows.length === 0) return this.#allSent()

    const failure = await this.#send(target, rows)
    if (!failure) {
      outbox.ack(
        id,
        rows.map((row) => row.id),
        clock.now(),
      )
      this.#accepted(rows)
      return true
    }
    return PASSING.includes(failure.code) ? this.#failedForNow(rows, failure) : this.#refused(rows, failure)
  }

  async #send(
    { definition, process }: NonNullable<ReturnType<DeliveryParts['target']>>,
    rows: LoggedRow[],
  ): Promise<Failure | undefined> {
    const { kind, queryTimeoutMs: timeoutMs } = definition
    try {
      if (kind === 'mysql' && rows.length > 1) {
        const statement = tableWithoutTransactions(this.#logger.table)
        this.#takesSingles ??= (await process.query(statement, { maxRows: 1, timeoutMs })).rows.length > 0
        // The batch then counts as refused, and is halved until single rows are sent.
        if (this.#takesSingles) return { code: 'db_error', message: 'This table takes single rows only' }
      }
      await process.exec(this.#statements(kind, rows), { timeoutMs })
      return undefined
    } catch (error) {
      this.#takesSingles = undefined
      return failureOf(error)
    }
  }

  #statements(kind: DbKind, rows: LoggedRow[]): DbStatement[] {
    const statements: DbStatement[] = []
    for (let at = 0; at < rows.length; ) {
      const { columns } = rows[at]!
      const most = loggerRowsPerStatement(kind, columns.length)
      const values: SqlValue[] = []
      const start = at
      // Rows from before a deployment may have other columns.
      while (at < rows.length && at - start < most && sameNames(rows[at]!.columns, columns)) {
        for (const value of rows[at]!.values) {
          const isTime = typeof value === 'object' && value !== null
          values.push(isTime ? dbTimestamp(kind, value.$ts) : dbParamFor(kind, value))
        }
        at += 1
      }
      statements.push({ text: this.#insertText(kind, columns, at - start), values })
    }
    return statements
  }

  /** The text for so many rows. It is kept, since most batches have the same few numbers of rows. */
  #insertText(kind: DbKind, columns: string[], rows: number): string {
    const key = `${rows} ${columns}`
    let text = this.#texts.get(key)
    if (text === undefined) {
      text = loggerInsertSql(kind, this.#logger.table, columns, rows)
      if (this.#texts.size >= 4) this.#texts.clear()
      this.#texts.set(key, text)
    }
    return text
  }

  #accepted(rows: LoggedRow[]): void {
    this.#pause.reset()
    this.#batchSize = Math.min(this.#batchSize * 2, BATCH)
    this.#refusedInARow = 0
    if (this.#passedTo === 0 && rows.at(-1)!.id >= this.#lastRefused) this.#recovered()
  }

  /**
   * All rows are sent except those that were refused, which get another chance every minute. Answers whether to go on
   * with these now.
   */
  #allSent(): boolean {
    if (this.#passedTo === 0) {
      this.#recovered()
      return false
    }
    if (this.#parts.clock.monotonic() - this.#sweepBeganAt < REFUSED_PAUSE_MS) return false
    this.#passedTo = 0
    return true
  }

  #recovered(): void {
    if (this.cause === undefined) return
    this.cause = undefined
    this.#reportedAt = Number.NEGATIVE_INFINITY
    this.#parts.host.event('info', `Logger ${this.#logger.name}: writing again`)
  }

  #failedForNow(rows: LoggedRow[], failure: Failure): boolean {
    const firstRow = rows[0]!.id
    const count = this.#losses.firstRow === firstRow ? this.#losses.count + 1 : 1
    this.#losses = { firstRow, count }
    if (rows.length === 1 && failure.code === 'unavailable' && count >= MOST_LOSSES) {
      return this.#refused(rows, failure)
    }
    // The batch may be more than the server takes at once, or in time.
    if (count > 1 && failure.code !== 'busy') this.#batchSize = half(rows)
    this.#pause.fail()
    return false
  }

  /** Sends half as many rows next time, until the row at fault is alone. */
  #refused(rows: LoggedRow[], { code, message }: Failure): boolean {
    if (rows.length > 1) {
      this.#batchSize = half(rows)
      return true
    }
    const [row] = rows as [LoggedRow]
    const { clock, outbox } = this.#parts
    if (this.#passedTo === 0) this.#sweepBeganAt = clock.monotonic()
    this.#passedTo = row.id
    this.#lastRefused = Math.max(this.#lastRefused, row.id)
    const cause = `${code}: ${message}`
    if (this.#report(cause)) outbox.setError(this.#logger.id, cause)
    this.#refusedInARow += 1
    if (this.#refusedInARow < MOST_REFUSED) return true
    this.#refusedInARow = 0
    this.#pause.fail(REFUSED_PAUSE_MS)
    return false
  }

  /**
   * Tells why rows are refused, once a minute at most: the causes of several rows may take turns. Answers whether the
   * cause is a new one.
   */
  #report(cause: string): boolean {
    if (cause === this.cause) return false
    this.cause = cause
    const { clock, host } = this.#parts
    const { name } = this.#logger
    if (clock.monotonic() - this.#reportedAt >= REFUSED_PAUSE_MS) {
      this.#reportedAt = clock.monotonic()
      host.event('error', `Logger ${name}: ${cause}`, `Logger ${name}: ${codeOf(cause)}`)
    }
    return true
  }
}

/**
 * Finds the table if it has no transactions, as some of MySQL's: it keeps the rows of a failed batch that came before
 * the fault, and the next attempt would write them once more. A view does not tell whether its table is one of these,
 * and takes batches.
 */
function tableWithoutTransactions(table: string): DbStatement {
  const [name, schema = null] = table.split('.').reverse() as [string, string?]
  return {
    text: `SELECT 1 FROM information_schema.tables JOIN information_schema.engines USING (engine)
      WHERE table_schema = COALESCE(?, DATABASE()) AND table_name = ? AND transactions = 'NO'`,
    values: [schema, name],
  }
}

const half = (rows: LoggedRow[]) => Math.ceil(rows.length / 2)

function sameNames(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((name, index) => name === other[index])
}
