import { randomUUID } from 'node:crypto'
import { messageOf } from '@zelmora/basics'
import type { Database } from 'better-sqlite3'
import type { AuditEntry } from '../audit/audit-log.ts'
import type { SystemLog } from '../base/system-log.ts'
import { commitDurably, metaSet } from '../runtime-database/runtime-database.ts'
import type { WaitingNotes } from '../runtime-database/waiting-notes.ts'

const KEY = 'recipe load '

/** What the audit trail has to say of a load, should the engine end before it. */
export interface LoadNote {
  write(row: AuditEntry): void
  remove(): void
}

/** The recipe loads that are under way, noted on the disk: the engine may end before they do. */
export class LoadsUnderWay {
  readonly #db: Database
  readonly #log: Pick<SystemLog, 'log'>
  readonly #notes: WaitingNotes

  constructor(
    { log, stores }: { log: Pick<SystemLog, 'log'>; stores: { db: Database } },
    notes: WaitingNotes,
  ) {
    this.#db = stores.db
    this.#log = log
    this.#notes = notes
  }

  begin(): LoadNote {
    const key = KEY + randomUUID()
    let isFirst = true
    return {
      write: (row) => {
        const write = () => metaSet(this.#db, key, JSON.stringify(row))
        try {
          // Only the first note has to survive a power cut: the later ones tell how far the load had come.
          if (isFirst) commitDurably(this.#db, write)
          else write()
        } catch (error) {
          if (isFirst) this.#log.log('warn', `recipe load ${row.target} not noted: ${messageOf(error)}`)
        }
        isFirst = false
      },
      remove: () => this.#notes.set(key, undefined),
    }
  }

  /** Hands over the rows of the loads that an earlier run of the engine did not end. */
  reportInterrupted(report: (row: AuditEntry) => void): void {
    const notes = this.#db
      .prepare<[string], { k: string; v: string }>(
        "SELECT k, v FROM meta WHERE k GLOB ? || '*' ORDER BY rowid",
      )
      .all(KEY)
    for (const { k, v } of notes) {
      report(JSON.parse(v))
      this.#notes.set(k, undefined)
    }
  }
}
