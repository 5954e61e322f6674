import type { Database } from 'better-sqlite3'
import { metaSet } from './runtime-database.ts'

/**
 * Notes for the next start of the engine. What a full disk refuses waits in memory, in its order, for the next attempt.
 */
export class WaitingNotes {
  readonly #db: Database
  /** By key. `undefined`: the note is to be deleted. */
  readonly #waiting = new Map<string, string | undefined>()

  constructor(db: Database) {
    this.#db = db
  }

  set(key: string, text: string | undefined): void {
    this.#waiting.set(key, text)
    this.writeWaiting()
  }

  writeWaiting(): void {
    try {
      for (const [key, text] of this.#waiting) {
        if (text === undefined) this.#db.prepare('DELETE FROM meta WHERE k = ?').run(key)
        else metaSet(this.#db, key, text)
        this.#waiting.delete(key)
      }
    } catch {
      // What has happened is true on a full disk as well.
    }
  }
}
