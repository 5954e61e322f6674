/*
 * Opens the SQLite file that holds the queued rows, brings its schema up to date, and hands back
 * the connection with its prepared statements. It also reads the row and byte totals of each
 * logger and the highest id, from which the caller starts its counts in memory. Queued rows and
 * the record of each logger are in separate tables, so that record outlasts the rows.
 */
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { LOCK_WAIT_MS } from '../runtime-database/runtime-database.ts'
import { type Migration, migrateSchema } from '../runtime-database/schema-migration.ts'

export const OUTBOX_FILE = 'db-outbox.db'

/**
 * AUTOINCREMENT keeps SQLite from giving an id twice, even after the newest rows are deleted. The
 * order of ids is thus the order of queueing, and a highest id noted earlier stays below that of
 * every later row: `discard` and `mayBeWritten` rest on this.
 */
const MIGRATIONS: readonly Migration[] = [
  (db) =>
    db.exec(`
      CREATE TABLE IF NOT EXISTS outbox (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        logger_id TEXT NOT NULL,
        ts INTEGER NOT NULL,
        columns_json TEXT NOT NULL,
        values_json TEXT NOT NULL,
        bytes INTEGER NOT NULL
      );
      CREATE INDEX IF NOT EXISTS outbox_logger ON outbox (logger_id, id);
      CREATE TABLE IF NOT EXISTS outbox_meta (
        logger_id TEXT PRIMARY KEY,
        dropped INTEGER NOT NULL DEFAULT 0,
        last_ok_ts INTEGER,
        last_error TEXT,
        database_id TEXT
      )`),
]

/**
 * The size is the one worked out on insertion from the lengths of the JSON texts, not the room
 * taken on the disk.
 */
export interface QueuedSize {
  id: number
  bytes: number
}

/** The file with the loggers' queue, and the statements that run on it. */
export function openOutboxFile(folder: string) {
  const db = new Database(join(folder, OUTBOX_FILE), { timeout: LOCK_WAIT_MS })
  try {
    db.pragma('journal_mode = WAL')
    // With WAL, a commit is not synced at once: a power cut may undo the last ones, but leaves the
    // file intact.
    db.pragma('synchronous = NORMAL')
    migrateSchema(db, OUTBOX_FILE, MIGRATIONS)
    const sql = statements(db)
    // On an empty table, `max(id)` still gives one row, with a null id, hence the fallback to 0.
    return { db, sql, totals: sql.totals.all(), newest: sql.newestOfAll.get()?.id ?? 0 }
  } catch (error) {
    // Without this the handle would stay open while `openOutbox` renames a damaged file.
    db.close()
    throw error
  }
}

/**
 * Preparing a statement needs its tables, so this has to run after the migration.
 */
function statements(db: Database.Database) {
  const record = <Row>(sql: string) => db.prepare<unknown[], Row>(sql)
  return {
    totals: record<{ loggerId: string; rows: number; bytes: number }>(
      'SELECT logger_id AS loggerId, count(*) AS rows, sum(bytes) AS bytes FROM outbox GROUP BY logger_id',
    ),
    insert: db.prepare(
      'INSERT INTO outbox (logger_id, ts, columns_json, values_json, bytes) VALUES (?, ?, ?, ?, ?)',
    ),
    next: record<QueuedSize>(
      'SELECT id, bytes FROM outbox WHERE logger_id = ? AND id > ? ORDER BY id LIMIT 1',
    ),
    newest: record<{ id: number }>('SELECT max(id) AS id FROM outbox WHERE logger_id = ?'),
    newestOfAll: record<{ id: number }>('SELECT max(id) AS id FROM outbox'),
    peek: record<{ id: number; ts: number; bytes: number; columnsJson: string; valuesJson: string }>(
      `SELECT id, ts, bytes, columns_json AS columnsJson, values_json AS valuesJson
       FROM outbox WHERE logger_id = ? AND id > ? ORDER BY id LIMIT ?`,
    ),
    remove: record<{ bytes: number }>('DELETE FROM outbox WHERE id = ? AND logger_id = ? RETURNING bytes'),
    removeUpTo: db.prepare('DELETE FROM outbox WHERE logger_id = ? AND id <= ?'),
    removeSome: record<{ bytes: number }>(
      `DELETE FROM outbox WHERE id IN
         (SELECT id FROM outbox WHERE logger_id = ? AND id <= ? ORDER BY id LIMIT ?)
       RETURNING bytes`,
    ),
    record: record<{
      dropped: number
      lastOkTs: number | null
      lastError: string | null
      databaseId: string | null
    }>(
      `SELECT dropped, last_ok_ts AS lastOkTs, last_error AS lastError, database_id AS databaseId
       FROM outbox_meta WHERE logger_id = ?`,
    ),
    forget: db.prepare('DELETE FROM outbox_meta WHERE logger_id = ?'),
    setDatabase: set(db, 'database_id'),
    setError: set(db, 'last_error'),
    setOk: db.prepare(
      `INSERT INTO outbox_meta (logger_id, last_ok_ts) VALUES (?, ?)
       ON CONFLICT DO UPDATE SET last_ok_ts = excluded.last_ok_ts, last_error = NULL`,
    ),
    addDropped: db.prepare('UPDATE outbox_meta SET dropped = dropped + ? WHERE logger_id = ?'),
  }
}

/**
 * A column name cannot be bound as a parameter, so it is put into the text; the type admits just
 * these two. An existing record keeps its other columns.
 */
const set = (db: Database.Database, column: 'database_id' | 'last_error') =>
  db.prepare(
    `INSERT INTO outbox_meta (logger_id, ${column}) VALUES (?, ?)
     ON CONFLICT DO UPDATE SET ${column} = excluded.${column}`,
  )
