import Database from 'better-sqlite3'

/** Enough for an hour of busy operators, or for a flood of alarms. They take some megabytes. */
const MOST_WAITING = 10_000
/**
 * Rows are written in portions: on a disk that is still full, each attempt would else write all of them for nothing.
 */
const ROWS_PER_TRANSACTION = 1000

/** What became of rows that had to wait. */
export interface WaitingCounts {
  written: number
  /** Rows that came when no more could wait. */
  lost: number
}

/** Rows for which the disk has no room, in their order. */
export class WaitingRows<Row> {
  #rows: Row[] = []
  #counts: WaitingCounts = { written: 0, lost: 0 }

  get isEmpty(): boolean {
    return this.#rows.length === 0
  }

  add(rows: readonly Row[]): void {
    const taken = rows.slice(0, MOST_WAITING - this.#rows.length)
    this.#rows.push(...taken)
    this.#counts.lost += rows.length - taken.length
  }

  /**
   * Adds rows that the disk has refused. Rows that break a rule of the table are left out: they would be refused again,
   * and all others with them.
   */
  addRefused(rows: readonly Row[], error: unknown): void {
    if (!(error instanceof Database.SqliteError) || error.code.startsWith('SQLITE_CONSTRAINT')) return
    this.add(rows)
  }

  /**
   * Hands the waiting rows over in portions, each to be stored whole or not at all. Fails while some still have to
   * wait.
   */
  write(store: (rows: readonly Row[]) => void): void {
    while (!this.isEmpty) {
      const portion = this.#rows.slice(0, ROWS_PER_TRANSACTION)
      store(portion)
      this.#rows = this.#rows.slice(portion.length)
      this.#counts.written += portion.length
    }
  }

  /** How many rows were written and lost since the last call. */
  takeCounts(): WaitingCounts {
    const counts = this.#counts
    this.#counts = { written: 0, lost: 0 }
    return counts
  }
}
