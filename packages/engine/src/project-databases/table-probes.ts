import { scattered } from '@zelmora/basics'

/** When so many rows in a row are refused, each alone, some others show whether the fault is in the rows. */
const MOST_REFUSED = 10
const PROBES = 5

/** Finds out whether a table that refuses row after row takes any at all. */
export class TableProbes {
  #refusedRows = 0
  #refusedProbes = 0

  /** Whether another row than the next has to be tried. */
  get areDue(): boolean {
    return this.#refusedRows >= MOST_REFUSED
  }

  /**
   * Which row to try, of those from 0 to `last`. The newest comes first, then others from everywhere: while a sensor is
   * dead, the newest ones are refused.
   */
  place(last: number): number {
    const isFirst = this.#refusedProbes % PROBES === 0
    return isFirst ? last : scattered(this.#refusedProbes, last)
  }

  /** To be called when any rows are written. */
  accepted(): void {
    this.#refusedRows = 0
    this.#refusedProbes = 0
  }

  rowRefused(): void {
    this.#refusedRows += 1
  }

  /** Answers whether the table seems to take no rows at all. */
  probeRefused(): boolean {
    this.#refusedProbes += 1
    if (this.#refusedProbes % PROBES > 0) return false
    this.#refusedRows = 0
    return true
  }
}
