import type { Database } from 'better-sqlite3'
import type { Steps } from '../base/slices.ts'

const DAY = 86_400_000
/** So many rows are read and sorted, or looked through, in one step of a few milliseconds. */
const ROWS_PER_STEP = 5000

interface JournalSpan {
  /** Milliseconds since 1970, both inclusive. */
  from: number
  to: number
  limit: number
}

/**
 * Finds the newest rows in a time span of a table that only grows and has an index on `ts`. The order is that of the
 * ids: times go back with every correction of the clock.
 */
export class JournalSearch<Filter extends object, Row extends object, Found> {
  readonly #statements: ReturnType<typeof prepareStatements<Filter, Row>>
  readonly #found: (row: Row) => Found

  /** `columns` is what a row has; `condition` is SQL that names the members of the filter as "@member". */
  constructor(
    db: Database,
    table: 'audit' | 'alarm_events',
    columns: string,
    condition: string,
    found: (row: Row) => Found,
  ) {
    this.#statements = prepareStatements(db, table, columns, condition)
    this.#found = found
  }

  *newest(query: JournalSpan & Filter): Steps<Found[]> {
    const { countUpTo, latest, selectById, selectByTime } = this.#statements
    const { from, to, limit } = query
    const last = latest.get()
    if (!last) return []
    // Few rows in the span are found by their time and then sorted.
    const many = Math.min(4 * limit, ROWS_PER_STEP)
    if (countUpTo.get(from, to, many)! < many) return yield* this.#rows(selectByTime.all(query))

    // Among many, the newest are soon met on the way back from the span's end.
    const found: Found[] = []
    let span = last.ts > to ? yield* this.#idsBetween(from, to) : undefined
    let newest = span?.newest ?? last.id
    for (;;) {
      const before = newest - ROWS_PER_STEP
      const ids = selectById.all({ ...query, before, newest, limit: limit - found.length })
      found.push(...(yield* this.#rows(ids)))
      if (found.length >= limit) return found
      yield
      span ??= yield* this.#idsBetween(from, to)
      if (before < span.oldest) return found
      newest = before
    }
  }

  /** Reads the rows one at a time: older versions stored texts of many megabytes. */
  *#rows(ids: readonly number[]): Steps<Found[]> {
    const found: Found[] = []
    for (const id of ids) {
      found.push(this.#found(this.#statements.select.get(id)!))
      yield
    }
    return found
  }

  /** The ids between which all rows of the span lie. */
  *#idsBetween(from: number, to: number): Steps<{ oldest: number; newest: number }> {
    const { idsIn, times } = this.#statements
    const { first, last } = times.get()!
    let oldest = Number.POSITIVE_INFINITY
    let newest = 0
    for (let start = Math.max(from, first); start <= Math.min(to, last); start += DAY) {
      const ids = idsIn.get(start, Math.min(start + DAY, to))!
      oldest = Math.min(oldest, ids.oldest ?? oldest)
      newest = Math.max(newest, ids.newest ?? newest)
      yield
    }
    return { oldest, newest }
  }
}

/** SQL for a text column of which only so many characters, and "…", are read. */
export function shortened(column: string, max: number): string {
  return `iif(octet_length(${column}) > ${4 * max}, substr(${column}, 1, ${max}) || '…', ${column}) AS ${column}`
}

function prepareStatements<Filter extends object, Row extends object>(
  db: Database,
  table: string,
  columns: string,
  condition: string,
) {
  const filtered = `AND ${condition} ORDER BY id DESC LIMIT @limit`
  return {
    countUpTo: db
      .prepare<[number, number, number], number>(
        `SELECT COUNT(*) FROM (SELECT 1 FROM ${table} WHERE ts BETWEEN ? AND ? LIMIT ?)`,
      )
      .pluck(),
    latest: db.prepare<[], { id: number; ts: number }>(
      `SELECT id, ts FROM ${table} ORDER BY id DESC LIMIT 1`,
    ),
    times: db.prepare<[], { first: number; last: number }>(
      `SELECT (SELECT MIN(ts) FROM ${table}) AS first, (SELECT MAX(ts) FROM ${table}) AS last`,
    ),
    idsIn: db.prepare<[number, number], { oldest: number | null; newest: number | null }>(
      `SELECT MIN(id) AS oldest, MAX(id) AS newest FROM ${table} WHERE ts BETWEEN ? AND ?`,
    ),
    select: db.prepare<[number], Row>(`SELECT ${columns} FROM ${table} WHERE id = ?`),
    selectByTime: db
      .prepare<[JournalSpan & Filter], number>(
        `SELECT id FROM ${table} WHERE ts BETWEEN @from AND @to ${filtered}`,
      )
      .pluck(),
    // The "+" keeps the index on the time out of the plan.
    selectById: db
      .prepare<[JournalSpan & Filter & { before: number; newest: number }], number>(
        `SELECT id FROM ${table} WHERE id > @before AND id <= @newest AND +ts BETWEEN @from AND @to ${filtered}`,
      )
      .pluck(),
  }
}
