import Database from 'better-sqlite3'
import { LOCK_WAIT_MS } from '../runtime-database/runtime-database.ts'
import { type Migration, migrateSchema } from '../runtime-database/schema-migration.ts'

export interface HistorianSample {
  tag: string
  /** Milliseconds since 1970. */
  ts: number
  /** Booleans are 1 and 0. */
  v: number | null
  /** 192 good, 64 uncertain, 0 bad. */
  q: number
}

/** The last sample of a span. */
export interface CourseEnd {
  ts: number
  /** Null where it is bad. */
  v: number | null
}

/** The good and uncertain samples of a span. */
interface SpanFigures {
  /** Samples that hold a number. */
  count: number
  min: number | null
  max: number | null
  sum: number | null
}

const HISTORIAN_DB_MIGRATIONS: readonly Migration[] = [
  (db) =>
    db.exec(`
      CREATE TABLE tags (id INTEGER PRIMARY KEY, name TEXT UNIQUE NOT NULL);
      CREATE TABLE samples (
        tag_id INTEGER NOT NULL,
        ts INTEGER NOT NULL,
        v REAL,
        q INTEGER NOT NULL,
        PRIMARY KEY (tag_id, ts)
      ) WITHOUT ROWID;
    `),
]

/**
 * What SQLite keeps of each open file, in KiB. A trend over years reads many files, but writes go to all tags of one or
 * two, and are slower with less.
 */
const READ_CACHE_KIB = 2000
const WRITE_CACHE_KIB = 16_000

/** Months are counted in UTC, by keys such as "2025-03". */
export function monthKey(ts: number): string {
  const date = new Date(ts)
  return `${String(date.getUTCFullYear()).padStart(4, '0')}-${String(date.getUTCMonth() + 1).padStart(2, '0')}`
}

/** The first millisecond of the month and that of the next one. */
export function monthSpan(key: string): { start: number; end: number } {
  const [year, month] = key.split('-').map(Number)
  // Date.UTC would read the years 0 to 99 as 1900 to 1999.
  const firstOf = (monthIndex: number) => new Date(0).setUTCFullYear(year!, monthIndex, 1)
  return { start: firstOf(month! - 1), end: firstOf(month!) }
}

export function monthFileName(key: string): string {
  return `hist-${key}.db`
}

/** The samples of one month. Tag ids are the file's own. */
export class MonthFile {
  readonly #db: Database.Database
  readonly #tagIds: Map<string, number>
  readonly #insertTag: Database.Statement
  readonly #insert: Database.Statement
  readonly #isThere: Database.Statement
  readonly #before: Database.Statement
  readonly #moveBack: Database.Statement
  readonly #count: Database.Statement
  readonly #samples: Database.Statement
  readonly #extremes: Database.Statement
  readonly #firstOf: Database.Statement
  readonly #figures: Database.Statement
  readonly #last: Database.Statement
  readonly #end: Database.Statement
  readonly #delete: Database.Statement
  #written = false

  constructor(path: string, label: string) {
    const db = new Database(path, { timeout: LOCK_WAIT_MS })
    try {
      db.pragma('journal_mode = WAL')
      db.pragma('synchronous = NORMAL')
      db.pragma(`cache_size = -${READ_CACHE_KIB}`)
      migrateSchema(db, label, HISTORIAN_DB_MIGRATIONS)
      this.#db = db
      const rows = db.prepare<[], [string, number]>('SELECT name, id FROM tags').raw().all()
      this.#tagIds = new Map(rows)
      this.#insertTag = db.prepare('INSERT INTO tags (name) VALUES (?)')
      this.#insert = db.prepare(
        'INSERT INTO samples (tag_id, ts, v, q) VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING',
      )
      this.#isThere = db
        .prepare('SELECT 1 FROM samples WHERE tag_id = ? AND ts = ? AND v IS ? AND q = ?')
        .pluck()
      this.#before = db.prepare('SELECT MAX(ts) FROM samples WHERE tag_id = ? AND ts < ?').pluck()
      this.#moveBack = db.prepare('UPDATE samples SET ts = ts - ? WHERE tag_id = ? AND ts BETWEEN ? AND ?')
      const span = 'FROM samples WHERE tag_id = ? AND ts >= ? AND ts <= ?'
      this.#count = db.prepare(`SELECT COUNT(*) FROM (SELECT 1 ${span} LIMIT ?)`).pluck()
      this.#samples = db.prepare(`SELECT ts, v, q ${span} ORDER BY ts LIMIT ?`).raw()
      this.#extremes = db
        .prepare('SELECT MIN(v), MAX(v) FROM samples WHERE tag_id = ? AND ts >= ? AND ts < ? AND q > 0')
        .raw()
      this.#firstOf = db
        .prepare(
          `SELECT v FROM samples WHERE tag_id = ? AND ts >= ? AND ts < ? AND q > 0 AND v IN (?, ?)
           ORDER BY ts LIMIT 1`,
        )
        .pluck()
      this.#figures = db.prepare(
        `SELECT COUNT(v) AS count, MIN(v) AS min, MAX(v) AS max, SUM(v) AS sum ${span} AND q > 0`,
      )
      this.#last = db.prepare(`SELECT ts, v ${span} AND q > 0 ORDER BY ts DESC LIMIT 1`)
      this.#end = db.prepare(
        `SELECT ts, CASE WHEN q > 0 THEN v END AS v FROM samples
         WHERE tag_id = ? AND ts >= ? AND ts < ? ORDER BY ts DESC LIMIT 1`,
      )
      this.#delete = db.prepare(
        `DELETE FROM samples WHERE tag_id = ? AND ts < ?
         AND ts <= (SELECT MAX(ts) FROM (SELECT ts FROM samples WHERE tag_id = ? ORDER BY ts LIMIT ?))`,
      )
    } catch (error) {
      db.close()
      throw error
    }
  }

  get tags(): string[] {
    return [...this.#tagIds.keys()]
  }

  /**
   * Writes all samples or none. After a failure the file must be opened anew: new tags have got ids here that the file
   * does not know.
   */
  write(samples: readonly HistorianSample[]): void {
    if (!this.#written) this.#db.pragma(`cache_size = -${WRITE_CACHE_KIB}`)
    this.#written = true
    this.#db.transaction(() => {
      for (const { tag, ts, v, q } of samples) {
        const id = this.#tagIds.get(tag) ?? this.#addTag(tag)
        if (this.#insert.run(id, ts, v, q).changes > 0 || this.#isThere.get(id, ts, v, q)) continue
        this.#makeRoom(id, ts)
        this.#insert.run(id, ts, v, q)
      }
    })()
  }

  /**
   * Frees the millisecond `ts` for a newer value: the values that stand there and right before it move to earlier
   * milliseconds. The more values there are, the further they move, so that not every new value has to move all others.
   */
  #makeRoom(id: number, ts: number): void {
    const before = (first: number) => this.#before.get(id, first) as number | null
    let first = ts
    while (before(first) === first - 1) first -= 1
    const room = first - 1 - (before(first) ?? 0)
    this.#moveBack.run(Math.min(ts - first + 1, room), id, first, ts)
  }

  #addTag(tag: string): number {
    const id = Number(this.#insertTag.run(tag).lastInsertRowid)
    this.#tagIds.set(tag, id)
    return id
  }

  /** How many samples a tag has from `from` to `to`, both inclusive as everywhere here; `cap` when there are more. */
  count(tag: string, from: number, to: number, cap: number): number {
    const id = this.#tagIds.get(tag)
    return id === undefined ? 0 : (this.#count.get(id, from, to, cap) as number)
  }

  /** The earliest samples from `from` to `to`, at most `limit`. */
  samples(tag: string, from: number, to: number, limit: number): [ts: number, v: number | null, q: number][] {
    const id = this.#tagIds.get(tag)
    if (id === undefined) return []
    return this.#samples.all(id, from, to, limit) as [number, number | null, number][]
  }

  /** The lowest and the highest value that is not bad, in the order in which they came; `end` is exclusive. */
  extremes(tag: string, from: number, end: number): number[] {
    const id = this.#tagIds.get(tag)
    if (id === undefined) return []
    const [low, high] = this.#extremes.get(id, from, end) as [number | null, number | null]
    if (low === null || high === null) return []
    return this.#firstOf.get(id, from, end, low, high) === low ? [low, high] : [high, low]
  }

  /** `end` is exclusive. */
  end(tag: string, from: number, end: number): CourseEnd | undefined {
    const id = this.#tagIds.get(tag)
    if (id === undefined) return undefined
    return this.#end.get(id, from, end) as CourseEnd | undefined
  }

  figures(tag: string, from: number, to: number): SpanFigures {
    const id = this.#tagIds.get(tag)
    if (id === undefined) return { count: 0, min: null, max: null, sum: null }
    return this.#figures.get(id, from, to) as SpanFigures
  }

  /** The latest sample that is not bad. */
  last(tag: string, from: number, to: number): { ts: number; v: number | null } | undefined {
    const id = this.#tagIds.get(tag)
    if (id === undefined) return undefined
    return this.#last.get(id, from, to) as { ts: number; v: number | null } | undefined
  }

  /** Deletes a tag's oldest samples from before `cutoff`, at most `limit` of them, and returns how many. */
  deleteOldest(tag: string, cutoff: number, limit: number): number {
    const id = this.#tagIds.get(tag)
    return this.#delete.run(id, cutoff, id, limit).changes
  }

  close(): void {
    this.#db.close()
  }
}
