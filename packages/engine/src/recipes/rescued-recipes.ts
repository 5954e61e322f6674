import { join } from 'node:path'
import { isRecord, messageOf } from '@zelmora/basics'
import { RUNTIME_DB_FILE } from '@zelmora/basics/node'
import Database from 'better-sqlite3'
import type { Log } from '../base/log.ts'

const COLUMNS = 'type_id, name, version, values_json, ts, user, deleted'

/**
 * Adds the versions of recipes that a backup lacks from the database in whose place it was put, as far as that can still
 * be read. Answers how many there were.
 */
export function rescueRecipes(db: Database.Database, folder: string, log: Log): number {
  try {
    const damaged = new Database(join(folder, RUNTIME_DB_FILE), { readonly: true })
    try {
      return db.transaction(() => addFrom(damaged, db))()
    } finally {
      damaged.close()
    }
  } catch (error) {
    log('warn', `no recipes taken over from the damaged database: ${messageOf(error)}`)
    return 0
  }
}

function addFrom(damaged: Database.Database, db: Database.Database): number {
  const add = db.prepare(`INSERT OR IGNORE INTO recipes (${COLUMNS}) VALUES (?, ?, ?, ?, ?, ?, ?)`)
  let added = 0
  // From both ends, since reading stops at a damaged page.
  for (const order of ['ASC', 'DESC']) {
    const rows = damaged
      .prepare<[], unknown[]>(`SELECT ${COLUMNS} FROM recipes ORDER BY rowid ${order}`)
      .raw()
    const next = rows.iterate()
    for (let row = readNext(next); row; row = readNext(next)) if (isSound(row)) added += add.run(row).changes
  }
  return added
}

function readNext(rows: Iterator<unknown[]>): unknown[] | undefined {
  try {
    return rows.next().value
  } catch {
    return undefined
  }
}

/** A row of a damaged page may hold anything, and one that cannot be read would hide all recipes of its type. */
function isSound([typeId, name, version, values, ts, user, deleted]: unknown[]): boolean {
  const areTexts = [typeId, name, values, user].every((cell) => typeof cell === 'string')
  const areNumbers = [version, ts, deleted].every((cell) => Number.isSafeInteger(cell))
  if (!areTexts || !areNumbers) return false
  try {
    const read: unknown = JSON.parse(values as string)
    return isRecord(read) && Object.values(read).every((value) => Number.isFinite(value))
  } catch {
    return false
  }
}
