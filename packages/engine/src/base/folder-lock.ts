import { join } from 'node:path'
import Database from 'better-sqlite3'

/**
 * Keeps a second engine off the data folder: two writers would break the audit chain for good. The lock is one of the
 * operating system, so it goes with the process, however that ends. Answers what gives it back.
 */
export function lockFolder(folder: string): () => void {
  const lock = new Database(join(folder, 'engine.lock'), { timeout: 0 })
  try {
    // A journal file would need room, and a station has to start on a full disk too.
    lock.pragma('journal_mode = MEMORY')
    lock.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    lock.close()
    if (!(error instanceof Database.SqliteError && error.code === 'SQLITE_BUSY')) throw error
    throw new Error(`Another engine already runs on the data folder ${folder}`)
  }
  return () => lock.close()
}
