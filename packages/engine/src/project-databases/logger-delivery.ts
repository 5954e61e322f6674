import { messageOf } from '@zelmora/basics'
import type { DbLogger } from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import { codeOf, failureOf } from './causes.ts'
import type { DatabaseManagerHost } from './database-host.ts'
import { LoggerOrder } from './logger-order.ts'
import type { LoggedRow, Outbox } from './logger-outbox.ts'
import { LoggerTable, type LoggerTarget } from './logger-table.ts'
import { RetryPause } from './retry-pause.ts'

interface DeliveryParts {
  clock: Clock
  host: Pick<DatabaseManagerHost, 'event'>
  outbox: Outbox
  /** The logger's database, while it takes rows. */
  target(): LoggerTarget | undefined
}

type Failure = ReturnType<typeof failureOf>

const BATCH = 500
const QUIET_MS = 60_000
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
  readonly #order: LoggerOrder
  readonly #table: LoggerTable
  /** Why rows were refused, "<code>: <message>"; `undefined` while all is well. */
  cause: string | undefined
  /** When the first row came since the table has taken any, on the monotonic clock. */
  waitingSince: number | undefined
  /** Whether the table has refused the last row. While it is locked, as by a backup, it only lets rows wait. */
  isRefusing = false
  /** Whether the row before was written: a refused one after it says nothing of the table yet. */
  #tookRowBefore = false
  #working = false
  #stopped = false
  #batchSize = BATCH
  #losses = { firstRow: 0, count: 0 }
  #reportedAt = Number.NEGATIVE_INFINITY

  constructor(logger: DbLogger, parts: DeliveryParts) {
    this.#logger = logger
    this.#parts = parts
    this.#pause = new RetryPause(parts.clock)
    this.#order = new LoggerOrder(logger.id, parts)
    this.#table = new LoggerTable(logger)
  }

  /** Begins no more batches. One that is under way still ends, and its rows leave the queue. */
  stop(): void {
    this.#stopped = true
  }

  /** To be called for each row that comes into the queue. */
  rowQueued(): Promise<void> {
    this.waitingSince ??= this.#parts.clock.monotonic()
    return this.drain()
  }

  /** To be called when the database is there again, or the queue was discarded: earlier failures no longer count. */
  resume(): Promise<void> {
    this.#pause.reset()
    this.#table.askAgain()
    this.#order.beginRound()
    if (this.#parts.outbox.queue(this.#logger.id) === 0) this.#forgetRefusals()
    // The table is not to blame for the time without its database.
    else if (this.waitingSince !== undefined) this.waitingSince = this.#parts.clock.monotonic()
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
    const rows = this.#order.next(this.#batchSize)
    if (rows.length === 0) {
      this.#tellRecovery()
      return false
    }

    const sentAt = clock.monotonic()
    const failure = await this.#send(target, rows)
    if (!failure) {
      outbox.ack(
        id,
        rows.map((row) => row.id),
        clock.now(),
      )
      // Twice as many rows have to be there in time, too.
      const isQuick = clock.monotonic() - sentAt < target.definition.queryTimeoutMs / 2
      this.#accepted(isQuick)
      return true
    }
    // Others have kept the connections, on a locked table perhaps: after a pause, they would be first again. SQLite's
    // file is locked itself.
    if (failure.code === 'busy' && target.definition.kind !== 'sqlite') return false
    return PASSING.includes(failure.code) ? this.#failedForNow(rows, failure) : this.#refused(rows, failure)
  }

  async #send(target: LoggerTarget, rows: LoggedRow[]): Promise<Failure | undefined> {
    const { outbox } = this.#parts
    try {
      await this.#table.write(target, rows, rows.length === 1 && outbox.mayBeWritten(rows[0]!))
      return undefined
    } catch (error) {
      const failure = failureOf(error)
      if (failure.code === 'unavailable' || failure.code === 'timeout') outbox.addUnanswered(rows)
      return failure
    }
  }

  #accepted(isQuick: boolean): void {
    this.#pause.reset()
    if (isQuick) this.#batchSize = Math.min(this.#batchSize * 2, BATCH)
    this.#order.accepted()
    this.isRefusing = false
    this.waitingSince = undefined
    this.#tookRowBefore = true
  }

  #tellRecovery(): void {
    if (this.cause === undefined || this.#parts.outbox.queue(this.#logger.id) > 0) return
    this.#forgetRefusals()
    this.#parts.host.event('info', `Logger ${this.#logger.name}: writing again`)
  }

  #forgetRefusals(): void {
    this.cause = undefined
    this.waitingSince = undefined
    this.#reportedAt = Number.NEGATIVE_INFINITY
  }

  #failedForNow(rows: LoggedRow[], failure: Failure): boolean {
    this.isRefusing = false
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
    this.isRefusing = true
    if (this.#tookRowBefore && this.waitingSince !== undefined) {
      this.#tookRowBefore = false
      this.waitingSince = undefined
    }
    const cause = `${code}: ${message}`
    if (this.#report(cause)) this.#parts.outbox.setError(this.#logger.id, cause)
    this.#order.refused(row)
    return true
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
    if (clock.monotonic() - this.#reportedAt >= QUIET_MS) {
      this.#reportedAt = clock.monotonic()
      host.event('error', `Logger ${name}: ${cause}`, `Logger ${name}: ${codeOf(cause)}`)
    }
    return true
  }
}

const half = (rows: LoggedRow[]) => Math.ceil(rows.length / 2)
