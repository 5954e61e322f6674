import type { TagValue } from '@zelmora/plugin-api'
import { messageOf } from '@zelmora/project-schema'
import type { Database, Statement } from 'better-sqlite3'
import type { SystemLog } from '../base/system-log.ts'
import { commitDurably } from '../runtime-database/runtime-database.ts'
import type { Output } from './outputs-left-on.ts'
import type { WriteSource } from './write-request.ts'

/** What it takes to switch off an output whose operator is gone. */
export interface HeldOutputNote extends Output {
  holdId: string
  safeValue: TagValue
  user: string
  station: string | undefined
  source: WriteSource
}

interface StoredNote extends Output {
  hold_id: string
  safe_value: string
  user: string
  station: string | null
  source: string
}

/** The outputs that are on for an operator, noted on the disk: the engine may end before it has switched them off. */
export class HeldOutputNotes {
  readonly #db: Database
  readonly #insert: Statement
  readonly #delete: Statement
  readonly #log: Pick<SystemLog, 'log'>
  /** Notes that nobody needs any more, but the disk could not let go. */
  readonly #obsolete = new Map<string, Output>()

  constructor({ log, stores }: { log: Pick<SystemLog, 'log'>; stores: { db: Database } }) {
    this.#db = stores.db
    this.#insert = stores.db.prepare(`
      INSERT OR REPLACE INTO held_outputs (tag, place, hold_id, safe_value, user, station, source)
      VALUES (?, ?, ?, ?, ?, ?, ?)`)
    this.#delete = stores.db.prepare('DELETE FROM held_outputs WHERE tag = ? AND place = ?')
    this.#log = log
  }

  all(): HeldOutputNote[] {
    const rows = this.#db.prepare<[], StoredNote>('SELECT * FROM held_outputs ORDER BY tag').all()
    return rows.map(({ tag, place, hold_id, safe_value, user, station, source }) => ({
      tag,
      place,
      holdId: hold_id,
      safeValue: JSON.parse(safe_value),
      user,
      station: station ?? undefined,
      source: JSON.parse(source),
    }))
  }

  /**
   * Survives a power cut right after it. An output has one note: the latest. A disk that takes none is no reason to
   * keep an operator from working the machine.
   */
  add({ tag, place, holdId, safeValue, user, station, source }: HeldOutputNote): void {
    this.#obsolete.delete(keyOf({ tag, place }))
    const values = [
      tag,
      place,
      holdId,
      JSON.stringify(safeValue),
      user,
      station ?? null,
      JSON.stringify(source),
    ]
    try {
      commitDurably(this.#db, () => this.#insert.run(values))
    } catch (error) {
      const consequence = 'it stays on if the engine ends before it is let go'
      this.#log.log('error', `${tag}: held output could not be noted: ${messageOf(error)}; ${consequence}`)
    }
  }

  remove(output: Output): void {
    const { tag, place } = output
    const key = keyOf(output)
    try {
      this.#delete.run(tag, place)
      this.#obsolete.delete(key)
    } catch (error) {
      if (this.#obsolete.has(key)) return
      this.#obsolete.set(key, output)
      const consequence = 'until it is removed, a start writes its safe value once more'
      this.#log.log('warn', `${tag}: held output still noted: ${messageOf(error)}; ${consequence}`)
    }
  }

  /** Tries again what a full disk has kept. */
  removeObsolete(): void {
    for (const output of this.#obsolete.values()) this.remove(output)
  }
}

function keyOf({ tag, place }: Output): string {
  return JSON.stringify([tag, place])
}
