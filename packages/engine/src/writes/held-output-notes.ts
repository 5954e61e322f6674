import type { TagValue } from '@zelmora/plugin-api'
import { messageOf } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import type { SystemLog } from '../base/system-log.ts'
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
  readonly #log: Pick<SystemLog, 'log'>
  readonly #tags: Set<string>
  /** Of notes that nobody needs any more, but the disk could not let go. */
  readonly #obsolete = new Set<string>()

  constructor({ log, stores }: { log: Pick<SystemLog, 'log'>; stores: { db: Database } }) {
    this.#db = stores.db
    this.#log = log
    this.#tags = new Set(this.#db.prepare<[], string>('SELECT tag FROM held_outputs').pluck().all())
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

  /**
   * Survives a power cut right after it. A tag has one note: the latest. A disk that takes none is no reason to keep an
   * operator from working the machine.
   */
  add({ tag, holdId, safeValue, user, station, source }: HeldOutputNote): void {
    this.#obsolete.delete(tag)
    const insert = this.#db.prepare(`
      INSERT OR REPLACE INTO held_outputs (tag, hold_id, safe_value, user, station, source)
      VALUES (?, ?, ?, ?, ?, ?)`)
    const values = [tag, holdId, JSON.stringify(safeValue), user, station ?? null, JSON.stringify(source)]
    try {
      commitDurably(this.#db, () => insert.run(values))
      this.#tags.add(tag)
    } catch (error) {
      const consequence = 'it stays on if the engine ends before it is let go'
      this.#log.log('error', `${tag}: held output could not be noted: ${messageOf(error)}; ${consequence}`)
    }
  }

  remove(tag: string): void {
    try {
      this.#db.prepare('DELETE FROM held_outputs WHERE tag = ?').run(tag)
      this.#tags.delete(tag)
      this.#obsolete.delete(tag)
    } catch (error) {
      if (this.#obsolete.has(tag)) return
      this.#obsolete.add(tag)
      const consequence = 'until it is removed, a start writes its safe value once more'
      this.#log.log('warn', `${tag}: held output still noted: ${messageOf(error)}; ${consequence}`)
    }
  }

  /** Tries again what a full disk has kept. */
  removeObsolete(): void {
    for (const tag of this.#obsolete) this.remove(tag)
  }
}
