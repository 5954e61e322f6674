import type { Clock } from '../base/clock.ts'
import type { LoggedRow, Outbox } from './logger-outbox.ts'

interface OrderParts {
  clock: Pick<Clock, 'monotonic'>
  outbox: Pick<Outbox, 'newest' | 'peek'>
}

const ROUND_MS = 60_000
/** After so many refusals in a row, a round goes on where the last one has stopped trying. */
const SOME_REFUSED = 10
/** Servers write a line for each refusal: after so many in a row, a round passes over most of the rows that follow. */
const MANY_REFUSED = 50

/**
 * Decides which of a logger's rows are sent next, in rounds from the oldest to the newest. Rows that the database refuses
 * hold up no others: they stay behind, and get another chance in the next round, which begins a minute later.
 */
export class LoggerOrder {
  readonly #loggerId: string
  readonly #parts: OrderParts
  /** The present round goes on after this row. */
  #passedTo = 0
  /** Rows up to this one had their turn, in as many rounds as it took. */
  #triedTo = 0
  #refusedInARow = 0
  #nextRoundAt = 0
  /** When the table last took rows. */
  #takenAt = 0

  constructor(loggerId: string, parts: OrderParts) {
    this.#loggerId = loggerId
    this.#parts = parts
  }

  beginRound(): void {
    this.#passedTo = 0
    this.#refusedInARow = 0
  }

  /** The next rows to send, `most` at a time; none while there is nothing to do. */
  next(most: number): LoggedRow[] {
    const { clock, outbox } = this.#parts
    if (clock.monotonic() >= this.#nextRoundAt) this.beginRound()
    const rows = outbox.peek(this.#loggerId, most, this.#passedTo)
    if (rows.length === 0 && this.#passedTo <= this.#triedTo) this.#triedTo = 0
    return rows
  }

  /** To be called when rows are written. */
  accepted(): void {
    this.#refusedInARow = 0
    this.#takenAt = this.#parts.clock.monotonic()
  }

  /** To be called when a row is refused alone. */
  refused({ id }: LoggedRow): void {
    const { clock, outbox } = this.#parts
    const now = clock.monotonic()
    if (this.#passedTo === 0) this.#nextRoundAt = now + ROUND_MS
    // Further on than that, the round has passed over some.
    if (this.#passedTo <= this.#triedTo) this.#triedTo = Math.max(id, this.#triedTo)
    this.#passedTo = id
    this.#refusedInARow += 1
    if (this.#refusedInARow === SOME_REFUSED) this.#passedTo = Math.max(id, this.#triedTo)
    if (this.#refusedInARow < MANY_REFUSED) return

    const newest = outbox.newest(this.#loggerId)
    const takesNone = id === newest && now - this.#takenAt >= ROUND_MS
    // What made the rows bad may be over: halving the rest soon finds where the good ones begin. If the table takes none
    // at all, those that come have to wait, so that they are not written before the older ones.
    this.#passedTo = takesNone ? Number.POSITIVE_INFINITY : id + Math.floor((newest - id) / 2)
  }
}
