import type { Clock } from '../base/clock.ts'
import type { LoggedRow, Outbox } from './logger-outbox.ts'
import { TableProbes } from './table-probes.ts'

interface OrderParts {
  clock: Pick<Clock, 'monotonic'>
  outbox: Pick<Outbox, 'newest' | 'peek' | 'queue'>
}

const LEFT_PAUSE_MS = 60_000
/** Servers write a line for each refusal: on average, there is no more than one a second. */
const LEAST_MS_PER_ROW = 1000
/** After so many refusals, those that were left behind rest again. */
const MOST_LEFT_REFUSED = 10

/**
 * Decides which of a logger's rows are sent next: the oldest first, except that those which the database refuses hold up
 * no others. They are left behind, and get another chance while no newer row waits, or in turn with newer ones: a few
 * every minute, and all once in as many seconds as there are rows.
 */
export class LoggerOrder {
  readonly #loggerId: string
  readonly #parts: OrderParts
  /** Rows up to this one that are still queued were left behind. */
  #leftTo = 0
  /** Of these, the rows up to this one had their turn in the present round. */
  #triedTo = 0
  /** Of these, the rows up to this one get their turn without a rest. */
  #restlessTo = 0
  /** When the rows that were left behind go on, on the monotonic clock. */
  #leftGoOnAt = 0
  /** When all of these get such a turn again. */
  #allAgainAt = 0
  #leftRefused = 0
  /** On a busy line newer rows always wait: after a minute, those that were left behind take turns with them. */
  #isTurnOfNewer = false
  readonly #probes = new TableProbes()
  #isProbe = false

  constructor(loggerId: string, parts: OrderParts) {
    this.#loggerId = loggerId
    this.#parts = parts
  }

  /** Whether the queue has rows that were left behind. */
  get hasLeft(): boolean {
    return this.#leftTo > 0
  }

  /** The next rows to send, `most` at a time; none while there is nothing to do. */
  next(most: number): LoggedRow[] {
    const { clock, outbox } = this.#parts
    const id = this.#loggerId
    this.#isProbe = false
    const [oldest] = this.hasLeft ? outbox.peek(id, 1) : []
    if (!oldest || oldest.id > this.#leftTo) this.#leftTo = this.#triedTo = this.#restlessTo = 0

    const newest = this.#probes.areDue ? outbox.newest(id) : 0
    if (newest > this.#leftTo) {
      this.#isProbe = true
      return outbox.peek(id, 1, this.#leftTo + this.#probes.place(newest - this.#leftTo - 1))
    }
    const newer = outbox.peek(id, most, this.#leftTo)
    const overdueMs = clock.monotonic() - this.#leftGoOnAt
    if (!this.hasLeft || overdueMs < 0) return newer
    if (newer.length > 0 && (this.#isTurnOfNewer || overdueMs < LEFT_PAUSE_MS)) return newer

    if (this.#triedTo >= this.#restlessTo && clock.monotonic() >= this.#allAgainAt) this.#tryAllAfter(0)
    const left = outbox.peek(id, most, this.#triedTo).filter((row) => row.id <= this.#leftTo)
    if (left.length > 0) return left
    this.#triedTo = this.#restlessTo = 0
    this.#leftGoOnAt = clock.monotonic() + LEFT_PAUSE_MS
    return newer
  }

  /** To be called when the rows are written. */
  accepted(rows: readonly LoggedRow[]): void {
    this.#probes.accepted()
    this.#leftRefused = 0
    this.#isTurnOfNewer = rows[0]!.id <= this.#leftTo
    const [overtaken] = this.#isProbe ? this.#parts.outbox.peek(this.#loggerId, 1, this.#leftTo) : []
    if (!overtaken || overtaken.id > rows[0]!.id) return
    // The rows between go on at once, but hold up no newer ones.
    const triedTo = this.#triedTo < this.#restlessTo ? this.#triedTo : this.#leftTo
    this.#leftTo = rows[0]!.id
    this.#leftGoOnAt = this.#parts.clock.monotonic()
    this.#tryAllAfter(triedTo)
  }

  /** Gives the rows that were left behind after this one a turn without a rest, however many are refused. */
  #tryAllAfter(triedTo: number): void {
    this.#triedTo = triedTo
    this.#restlessTo = this.#leftTo
    const now = this.#parts.clock.monotonic()
    if (now < this.#allAgainAt) return
    this.#allAgainAt = now + this.#parts.outbox.queue(this.#loggerId) * LEAST_MS_PER_ROW
  }

  /** To be called when a row is refused alone. Answers whether the table seems to take no rows at all. */
  refused({ id }: LoggedRow): boolean {
    const { clock } = this.#parts
    this.#isTurnOfNewer = id <= this.#leftTo
    if (this.#isProbe) return this.#probes.probeRefused()
    if (id > this.#leftTo) {
      if (!this.hasLeft) this.#leftGoOnAt = clock.monotonic() + LEFT_PAUSE_MS
      this.#leftTo = id
      this.#probes.rowRefused()
      return false
    }
    this.#triedTo = id
    this.#leftRefused += 1
    if (this.#leftRefused >= MOST_LEFT_REFUSED && id > this.#restlessTo) {
      this.#leftRefused = 0
      this.#leftGoOnAt = clock.monotonic() + LEFT_PAUSE_MS
    }
    return false
  }
}
