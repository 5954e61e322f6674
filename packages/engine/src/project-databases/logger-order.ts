import type { Clock } from '../base/clock.ts'
import type { LoggedRow, Outbox } from './logger-outbox.ts'

interface OrderParts {
  clock: Pick<Clock, 'monotonic'>
  outbox: Pick<Outbox, 'newest' | 'peek' | 'queue'>
}

const LEFT_PAUSE_MS = 60_000
/** When so many rows in a row are refused, each alone, the newest one shows whether the fault is in the rows. */
const MOST_REFUSED = 10

/**
 * Decides which of a logger's rows are sent next: the oldest first, except that those which the database refuses hold up
 * no others. They are left behind, and get another chance every minute while no newer row waits.
 */
export class LoggerOrder {
  readonly #loggerId: string
  readonly #parts: OrderParts
  /** Rows up to this one that are still queued were left behind. */
  #leftTo = 0
  /** Of these, the rows up to this one had their turn in the present round. */
  #triedTo = 0
  /** Of these, some up to this one never had a turn: the newest row has overtaken them. */
  #untriedTo = 0
  /** When the rows that were left behind go on, on the monotonic clock. */
  #leftGoOnAt = 0
  #leftRefused = 0
  #refusedInARow = 0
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
    if (outbox.queue(id) === 0) this.#leftTo = this.#triedTo = this.#untriedTo = 0

    const newest = this.#refusedInARow >= MOST_REFUSED ? outbox.newest(id) : 0
    if (newest > this.#leftTo) {
      this.#isProbe = true
      return outbox.peek(id, 1, newest - 1)
    }
    const newer = outbox.peek(id, most, this.#leftTo)
    if (newer.length > 0 || !this.hasLeft || clock.monotonic() < this.#leftGoOnAt) return newer

    const left = outbox.peek(id, most, this.#triedTo)
    if (left.length === 0) {
      this.#triedTo = this.#untriedTo = 0
      this.#leftGoOnAt = clock.monotonic() + LEFT_PAUSE_MS
    }
    return left
  }

  /** To be called when the rows are written. */
  accepted(rows: readonly LoggedRow[]): void {
    this.#refusedInARow = 0
    this.#leftRefused = 0
    const [overtaken] = this.#isProbe ? this.#parts.outbox.peek(this.#loggerId, 1, this.#leftTo) : []
    if (!overtaken || overtaken.id > rows[0]!.id) return
    // The rows between go on at once, but hold up no newer ones.
    if (this.#triedTo >= this.#untriedTo) this.#triedTo = this.#leftTo
    this.#leftTo = this.#untriedTo = rows[0]!.id
    this.#leftGoOnAt = 0
  }

  /** To be called when a row is refused alone. Answers whether the table seems to take no rows at all. */
  refused({ id }: LoggedRow): boolean {
    const { clock } = this.#parts
    if (this.#isProbe) {
      this.#refusedInARow = 0
      return true
    }
    if (id > this.#leftTo) {
      if (!this.hasLeft) this.#leftGoOnAt = clock.monotonic() + LEFT_PAUSE_MS
      this.#leftTo = id
      this.#refusedInARow += 1
      return false
    }
    this.#triedTo = id
    this.#leftRefused += 1
    if (this.#leftRefused >= MOST_REFUSED && id > this.#untriedTo) {
      this.#leftRefused = 0
      this.#leftGoOnAt = clock.monotonic() + LEFT_PAUSE_MS
    }
    return false
  }
}
