import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@zelmora/basics'
import {
  BACKUP_DIR,
  backupsAmong,
  DEPLOYMENTS_DIR,
  FRESH_START_FILE,
  RUNTIME_DB_FILE,
} from '@zelmora/basics/node'
import Database from 'better-sqlite3'
import { PACKAGE_SUFFIX } from '../projects/deployment-files.ts'
import { type Migration, migrateSchema } from './schema-migration.ts'

/** The schema of the station's own state. All times are milliseconds since 1970. */
export const RUNTIME_DB_MIGRATIONS: readonly Migration[] = [
  (db) =>
    db.exec(`
      CREATE TABLE IF NOT EXISTS meta (k TEXT PRIMARY KEY, v TEXT NOT NULL);

      CREATE TABLE IF NOT EXISTS users (
        username TEXT PRIMARY KEY,
        display_name TEXT,
        hash TEXT NOT NULL,
        roles TEXT NOT NULL,
        disabled INTEGER NOT NULL DEFAULT 0,
        failed INTEGER NOT NULL DEFAULT 0,
        locked_until INTEGER NOT NULL DEFAULT 0,
        created INTEGER NOT NULL,
        last_login INTEGER,
        must_change INTEGER NOT NULL DEFAULT 0
      );

      CREATE TABLE IF NOT EXISTS audit (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        ts INTEGER NOT NULL,
        user TEXT NOT NULL,
        action TEXT NOT NULL,
        target TEXT NOT NULL,
        old_value TEXT,
        new_value TEXT,
        station TEXT,
        comment TEXT,
        prev_hash TEXT NOT NULL,
        hash TEXT NOT NULL
      );
      CREATE TRIGGER IF NOT EXISTS audit_no_update BEFORE UPDATE ON audit
        BEGIN SELECT RAISE(ABORT, 'audit is append-only'); END;
      CREATE TRIGGER IF NOT EXISTS audit_no_delete BEFORE DELETE ON audit
        BEGIN SELECT RAISE(ABORT, 'audit is append-only'); END;

      CREATE TABLE IF NOT EXISTS alarm_events (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        ts INTEGER NOT NULL,
        akey TEXT NOT NULL,
        tag TEXT NOT NULL,
        alarm_id TEXT NOT NULL,
        class_id TEXT NOT NULL,
        priority INTEGER NOT NULL,
        event TEXT NOT NULL,
        message TEXT NOT NULL,
        value TEXT,
        user TEXT,
        comment TEXT
      );
      CREATE INDEX IF NOT EXISTS alarm_events_ts ON alarm_events (ts);

      CREATE TABLE IF NOT EXISTS recipes (
        type_id TEXT NOT NULL,
        name TEXT NOT NULL,
        version INTEGER NOT NULL,
        values_json TEXT NOT NULL,
        ts INTEGER NOT NULL,
        user TEXT NOT NULL,
        deleted INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (type_id, name, version)
      );
    `),
  (db) => db.exec('ALTER TABLE audit ADD COLUMN meta TEXT'),
  (db) =>
    db.exec(`
      CREATE TABLE IF NOT EXISTS alarm_state (
        "key" TEXT PRIMARY KEY,
        acked INTEGER NOT NULL,
        ackBy TEXT,
        shelvedUntil INTEGER,
        shelvedBy TEXT,
        shelvedReason TEXT
      );
    `),
]

/** How long the engine waits for a program that has locked one of its files, in ms. Everything else waits with it. */
export const LOCK_WAIT_MS = 50
/** At its start, the engine waits longer: nothing else waits with it yet, and it cannot run without its database. */
const START_LOCK_WAIT_MS = 5000

/**
 * Databases up to this size are checked as a whole at the start, which takes some 0.2 s on a slow disk. The journals of
 * a large plant grow by as much within hours.
 */
const WHOLE_CHECK_BYTES = 100 * 2 ** 20
const JOURNALS = ['audit', 'alarm_events']
/**
 * Writes a row into each journal, and takes it back. That fails where the next rows would: a failing disk damages most
 * often what was written last.
 */
const TRY_JOURNALS = `
  BEGIN;
  INSERT INTO audit (ts, user, action, target, prev_hash, hash) VALUES (unixepoch() * 1000, '', '', '', '', '');
  INSERT INTO alarm_events (ts, akey, tag, alarm_id, class_id, priority, event, message)
    VALUES (unixepoch() * 1000, '', '', '', '', 0, '', '');
  ROLLBACK;
`
/** Set when a copy turned out damaged: the next start then checks the whole database, however long that takes. */
const SUSPECT = 'suspect'

/**
 * Later additions that change no table. They do not count as a schema version, so that older builds still open the
 * file.
 */
const ADDITIONS = `
  CREATE INDEX IF NOT EXISTS audit_ts ON audit (ts);
`

/** Columns that were added later. They do not count as a schema version either. */
const LATER_COLUMNS = {
  users: {
    pin_hash: 'TEXT',
    pin_failed: 'INTEGER NOT NULL DEFAULT 0',
    pin_level: 'INTEGER NOT NULL DEFAULT 0',
  },
  alarm_state: {
    shelvedLeft: 'INTEGER',
    activeTs: 'INTEGER',
    turn: 'INTEGER',
    active: 'INTEGER',
    ackTs: 'INTEGER',
    ackedUnseen: 'INTEGER',
    unseen: 'INTEGER',
    rtnTs: 'INTEGER',
    suppressed: 'INTEGER',
    value: 'TEXT',
    names: 'TEXT',
  },
}

/**
 * Older versions did not save which alarms were active, nor some of them since when. That may happen again, if an older
 * version runs in between.
 */
const HAS_MISSING_STATES = 'SELECT 1 FROM alarm_state WHERE active IS NULL'
/**
 * Takes the missing states from the journal. It has no index by alarm, so only its end is read, in some 0.1 s on a slow
 * panel.
 */
const STATES_FROM_JOURNAL = `
  UPDATE alarm_state SET active = raised IS latest, activeTs = ts, value = alarm_events.value FROM (
    SELECT akey AS raisedKey, MAX(id) AS latest, MAX(id) FILTER (WHERE event = 'ACTIVE') AS raised
    FROM alarm_events
    WHERE event IN ('ACTIVE', 'RTN') AND id > (SELECT MAX(id) FROM alarm_events) - 100000 GROUP BY akey
  ) JOIN alarm_events ON id = raised WHERE "key" = raisedKey AND active IS NULL;
  UPDATE alarm_state SET active = 0 WHERE active IS NULL;
`

/** Deletes something on a full disk, and answers whether there was anything to delete. */
type MakeRoom = () => boolean

export function runtimeDbPath(dataDir: string): string {
  return join(dataDir, RUNTIME_DB_FILE)
}

/** The station cannot go on with its database, but with one of the backups. */
export class DatabaseDamaged extends Error {}

/** Opens the station's database at the newest schema, or fails and leaves the file for a recovery. */
export function openRuntimeDb(
  dataDir: string,
  sync: 'NORMAL' | 'FULL' = 'NORMAL',
  makeRoom: MakeRoom = () => false,
): Database.Database {
  mkdirSync(dataDir, { recursive: true })
  try {
    const path = runtimeDbPath(dataDir)
    if (!statSync(path, { throwIfNoEntry: false })?.size) assertNotLost(dataDir)
    const db = withRoom(makeRoom, () => openAlone(path))
    return prepareFile(db, dataDir, sync, makeRoom)
  } catch (error) {
    const isDamaged = error instanceof Database.SqliteError && /^SQLITE_(CORRUPT|NOTADB)/.test(error.code)
    throw isDamaged ? new DatabaseDamaged(messageOf(error)) : error
  }
}

/**
 * Fails where the database is gone while other files of the station are there. It would start as an empty station, to
 * which whoever comes first may deploy.
 */
function assertNotLost(dataDir: string): void {
  const namesIn = (folder: string) => {
    const path = join(dataDir, folder)
    return existsSync(path) ? readdirSync(path) : []
  }
  const hasRun =
    namesIn(DEPLOYMENTS_DIR).some((name) => name.endsWith(PACKAGE_SUFFIX)) ||
    backupsAmong(namesIn(BACKUP_DIR), Date.now()).length > 0
  if (!hasRun || existsSync(join(dataDir, FRESH_START_FILE))) return
  throw new DatabaseDamaged('runtime.db is missing or empty, though this station has run before')
}

function prepareFile(
  db: Database.Database,
  dataDir: string,
  sync: 'NORMAL' | 'FULL',
  makeRoom: MakeRoom,
): Database.Database {
  try {
    db.pragma(`synchronous = ${sync}`)
    db.pragma('foreign_keys = ON')
    if (tablesOf(db).length === 0) assertNotLost(dataDir)
    assertIntact(db)
    prepareRuntimeDb(db, makeRoom)
    const wanted = join(dataDir, FRESH_START_FILE)
    if (existsSync(wanted)) rmSync(wanted)
    db.pragma(`busy_timeout = ${LOCK_WAIT_MS}`)
    return db
  } catch (error) {
    // A recovery moves the file away next, which an open handle would prevent on some systems.
    db.close()
    throw error
  }
}

function tablesOf(db: Database.Database): string[] {
  return db.prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().all()
}

/**
 * Fails for a damaged database. The outputs and alarms of the plant wait for this: of a large database, only the tables
 * that the station starts with are read, and the end of its journals. The rest of them is checked in their next copy.
 */
function assertIntact(db: Database.Database): void {
  const tables = tablesOf(db)
  const wasSuspected = tables.includes('meta') && isSuspect(db)
  const inPart = isLarge(db) && !wasSuspected
  const needed = tables.filter((name) => !JOURNALS.includes(name)).map((name) => `'${name}'`)
  for (const part of inPart ? needed : ['1']) {
    const integrity = db.pragma(`quick_check(${part})`, { simple: true })
    if (integrity !== 'ok') throw new DatabaseDamaged(`runtime.db integrity check failed: ${integrity}`)
  }
  if (inPart) db.exec(TRY_JOURNALS)
  if (wasSuspected) db.prepare('DELETE FROM meta WHERE k = ?').run(SUSPECT)
}

export function sizeOf(db: Database.Database): number {
  const pages = db.pragma('page_count', { simple: true }) as number
  return pages * (db.pragma('page_size', { simple: true }) as number)
}

/** Whether the database is so large that a start checks only a part of it. */
export function isLarge(db: Database.Database): boolean {
  return sizeOf(db) > WHOLE_CHECK_BYTES
}

export function isSuspect(db: Database.Database): boolean {
  return metaGet(db, SUSPECT) !== undefined
}

export function suspectDamage(db: Database.Database, integrity: string): void {
  metaSet(db, SUSPECT, integrity)
}

/**
 * Keeps other programs out while the engine runs: a lock of theirs would hold it up, or cost it rows of the audit trail.
 * SQLite then also does without a shared file, for which a full disk has no room. A program that is there first is put
 * up with.
 */
function openAlone(path: string): Database.Database {
  const open = (lockingMode: 'EXCLUSIVE' | 'NORMAL', timeout: number) => {
    const db = new Database(path, { timeout })
    try {
      db.pragma(`locking_mode = ${lockingMode}`)
      db.pragma('journal_mode = WAL')
      return db
    } catch (error) {
      db.close()
      throw error
    }
  }
  try {
    return open('EXCLUSIVE', LOCK_WAIT_MS)
  } catch (error) {
    // SQLite has several codes for a locked file, one of them for a program that has just begun to read it.
    if (!(error instanceof Database.SqliteError && error.code.startsWith('SQLITE_BUSY'))) throw error
    return open('NORMAL', START_LOCK_WAIT_MS)
  }
}

/** Gives an open database, which may live in memory, all tables, columns and indexes of the newest schema. */
export function prepareRuntimeDb(db: Database.Database, makeRoom: MakeRoom = () => false): void {
  withRoom(makeRoom, () => {
    migrateSchema(db, RUNTIME_DB_FILE, RUNTIME_DB_MIGRATIONS)
    addLaterColumns(db, 'users')
  })
  try {
    withRoom(makeRoom, () => addLaterColumns(db, 'alarm_state'))
    if (db.prepare(HAS_MISSING_STATES).get()) db.exec(STATES_FROM_JOURNAL)
    // No copy is deleted to make room for these: they only save time.
    db.exec(ADDITIONS)
  } catch (error) {
    // The station can do without the additions until a start finds room.
    if (!isFull(error) && !cannotWrite(error)) throw error
  }
}

function withRoom<Result>(makeRoom: MakeRoom, change: () => Result): Result {
  for (;;) {
    try {
      return change()
    } catch (error) {
      if (!isFull(error) || !makeRoom()) throw error
    }
  }
}

function isFull(error: unknown): boolean {
  return error instanceof Database.SqliteError && error.code === 'SQLITE_FULL'
}

/** SQLite also answers this where a quota keeps the file from growing, and where the disk is dying. */
function cannotWrite(error: unknown): boolean {
  return error instanceof Database.SqliteError && error.code === 'SQLITE_IOERR_WRITE'
}

export function columnsOf(db: Database.Database, table: string): Set<string> {
  const columns = db.pragma(`table_info(${table})`) as { name: string }[]
  return new Set(columns.map((column) => column.name))
}

function addLaterColumns(db: Database.Database, table: keyof typeof LATER_COLUMNS): void {
  const present = columnsOf(db, table)
  for (const [name, type] of Object.entries(LATER_COLUMNS[table])) {
    if (!present.has(name)) db.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${type}`)
  }
}

export function metaGet(db: Database.Database, k: string): string | undefined {
  return db.prepare<[string], string>('SELECT v FROM meta WHERE k = ?').pluck().get(k)
}

export function metaSet(db: Database.Database, k: string, v: string): void {
  db.prepare('INSERT INTO meta (k, v) VALUES (?, ?) ON CONFLICT (k) DO UPDATE SET v = excluded.v').run(k, v)
}

/**
 * Runs the changes in one transaction that also a power cut right after it leaves in place. Within another transaction
 * they are part of that one; when they fail, only they are undone.
 */
export function commitDurably<Result>(db: Database.Database, change: () => Result): Result {
  if (db.inTransaction) return db.transaction(change)()
  const usual = db.pragma('synchronous', { simple: true })
  db.exec('PRAGMA synchronous = FULL')
  try {
    return db.transaction(change)()
  } finally {
    db.exec(`PRAGMA synchronous = ${usual}`)
  }
}
