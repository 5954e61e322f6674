import type { Clock } from '../base/clock.ts'
import type { LoggedRow, Outbox } from './logger-outbox.ts'

interface OrderParts {
  clock: Pick<Clock, 'monotonic'>
  outbox: Pick<Outbox, 'newest' | 'peek'>
}

const ROUND_MS = 60_000
/** Servers write a line for each refusal: after so many in a row, a round passes over most of the rows that follow. */
const MANY_REFUSED = 40

/**
 * Decides which of a logger's rows are sent next, in rounds from the oldest to the newest. Rows that the database refuses
 * hold up no others: they stay behind, and get another chance in the next round, which begins a minute later.
 */
export class LoggerOrder {
  readonly #loggerId: string
  readonly #parts: OrderParts
  /** The present round goes on after this row. */
  #passedTo = 0
  /** Where rounds pass over rows, each goes on trying where the last one has stopped, after this row. */
  #triedTo = 0
  #refusedInARow = 0
  #nextRoundAt = 0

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
    if (rows.length === 0 && this.#passedTo === this.#triedTo) this.#triedTo = 0
    return rows
  }

  /** To be called when rows are written. */
  accepted(): void {
    this.#refusedInARow = 0
  }

  /** To be called when a row is refused alone. Answers whether the table seems to take no rows at all. */
  refused({ id }: LoggedRow): boolean {
    const { clock, outbox } = this.#parts
    const newest = outbox.newest(this.#loggerId)
    this.#refusedInARow += 1
    if (this.#passedTo === 0) {
      this.#nextRoundAt = clock.monotonic() + ROUND_MS
      this.#triedTo = Math.max(id, this.#triedTo)
      this.#passedTo = this.#triedTo
    } else if (this.#refusedInARow < MANY_REFUSED) {
      if (this.#passedTo === this.#triedTo) this.#triedTo = id
      this.#passedTo = id
    } else {
      // What made the rows bad may be over: halving the rest soon finds where the good ones begin.
      this.#passedTo = id + Math.floor((newest - id) / 2)
    }
    return this.#refusedInARow >= MANY_REFUSED && id === newest
  }
}
