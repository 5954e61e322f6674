import type { TagValue } from '@zelmora/plugin-api'
import type { Database } from 'better-sqlite3'
import { commitDurably } from '../runtime-database/runtime-database.ts'
import type { WriteSource } from './write-request.ts'

/** What it takes to switch off an output whose operator is gone. */
export interface HeldOutputNote {
  tag: string
  holdId: string
  safeValue: TagValue
  user: string
  station: string | undefined
  source: WriteSource
}

interface StoredNote {
  tag: string
  hold_id: string
  safe_value: string
  user: string
  station: string | null
  source: string
}

/** The outputs that are on for an operator, noted on the disk: the engine may end before it has switched them off. */
export class HeldOutputNotes {
  readonly #db: Database
  readonly #tags: Set<string>

  constructor(db: Database) {
    this.#db = db
    this.#tags = new Set(db.prepare<[], string>('SELECT tag FROM held_outputs').pluck().all())
  }

  all(): HeldOutputNote[] {
    const rows = this.#db.prepare<[], StoredNote>('SELECT * FROM held_outputs ORDER BY tag').all()
    return rows.map(({ tag, hold_id, safe_value, user, station, source }) => ({
      tag,
      holdId: hold_id,
      safeValue: JSON.parse(safe_value),
      user,
      station: station ?? undefined,
      source: JSON.parse(source),
    }))
  }

  has(tag: string): boolean {
    return this.#tags.has(tag)
  }

  /** Survives a power cut right after it. A tag has one note: the latest. */
  add({ tag, holdId, safeValue, user, station, source }: HeldOutputNote): void {
    const insert = this.#db.prepare(`
      INSERT OR REPLACE INTO held_outputs (tag, hold_id, safe_value, user, station, source)
      VALUES (?, ?, ?, ?, ?, ?)`)
    const values = [tag, holdId, JSON.stringify(safeValue), user, station ?? null, JSON.stringify(source)]
    commitDurably(this.#db, () => insert.run(values))
    this.#tags.add(tag)
  }

  remove(tag: string): void {
    this.#db.prepare('DELETE FROM held_outputs WHERE tag = ?').run(tag)
    this.#tags.delete(tag)
  }
}
