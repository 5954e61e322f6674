/*
 * Opens databases in the states a start can meet: no file, an older or newer schema, a lock held
 * by another program, a full disk, damage, or a database gone while other files of the station
 * remain. Older states are built by running just the first migrations. Most tests use real files
 * below a folder that does not exist yet; the full disk is played in memory. Small helpers read
 * back the schema version and the columns, which shows how far an open got.
 */
import { once } from 'node:events'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Worker } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { AuditLog } from '../audit/audit-log.ts'
import {
  metaGet,
  metaSet,
  openRuntimeDb,
  prepareRuntimeDb,
  RUNTIME_DB_MIGRATIONS,
  runtimeDbPath,
} from './runtime-database.ts'
import { migrateSchema } from './schema-migration.ts'

let folder: string
let dataDir: string

beforeEach(() => {
  folder = temporaryFolder()
  dataDir = join(folder, 'not', 'there', 'yet')
})

const version = (db: Database.Database) => db.pragma('user_version', { simple: true })
const columns = (db: Database.Database, table: string) =>
  (db.pragma(`table_info(${table})`) as { name: string }[]).map((column) => column.name)

/** Makes a database file as an older build has left it. */
function olderFile(steps: number, sql = ''): void {
  mkdirSync(dataDir, { recursive: true })
  const db = new Database(runtimeDbPath(dataDir))
  migrateSchema(db, 'runtime.db', RUNTIME_DB_MIGRATIONS.slice(0, steps))
  db.exec(sql)
  db.close()
}

test('creates the folder and the file at the newest schema, and opens it again unchanged', () => {
  const db = openRuntimeDb(dataDir)
  expect(version(db)).toBe(3)
  expect(columns(db, 'users')).toEqual(expect.arrayContaining(['pin_hash', 'pin_failed', 'pin_level']))
  expect(db.pragma('journal_mode', { simple: true })).toBe('wal')
  metaSet(db, 'currentDeployment', 'a.zmproj')
  metaSet(db, 'currentDeployment', 'b.zmproj')
  // SQLite raises this number with each change of the schema, so an equal value after the second
  // open shows that nothing was altered or added again.
  const schema = db.pragma('schema_version', { simple: true })
  db.close()

  const again = openRuntimeDb(dataDir)
  expect(again.pragma('schema_version', { simple: true })).toBe(schema)
  expect(metaGet(again, 'currentDeployment')).toBe('b.zmproj')
  expect(metaGet(again, 'lastKnownGood')).toBeUndefined()
  again.close()
})

test('keeps other programs out, and starts beside one that was there first', () => {
  const db = openRuntimeDb(dataDir)
  const other = new Database(runtimeDbPath(dataDir), { timeout: 0 })
  expect(() => other.exec('BEGIN IMMEDIATE')).toThrow('database is locked')
  db.close()
  // The lock went with `db`, so this read succeeds. It also keeps `other` attached to the file:
  // the next open cannot have it alone and falls back to normal locking.
  expect(other.prepare('SELECT * FROM meta').all()).toEqual([])

  const beside = openRuntimeDb(dataDir)
  metaSet(beside, 'currentDeployment', 'a.zmproj')
  other.exec('BEGIN IMMEDIATE')
  expect(() => metaSet(beside, 'currentDeployment', 'b.zmproj')).toThrow('database is locked')
  other.close()
  expect(metaGet(beside, 'currentDeployment')).toBe('a.zmproj')
  beside.close()
})

test('waits at its start for a program that has locked the file, but not later', async () => {
  openRuntimeDb(dataDir).close()
  // The lock is held in a worker, since better-sqlite3 waits synchronously and a timer of this
  // thread could not fire meanwhile. The 300 ms lie between the 50 ms of the first attempt and the
  // 5000 ms of the second.
  const program = `
    const { parentPort, workerData } = require('node:worker_threads')
    const db = new (require('better-sqlite3'))(workerData)
    db.pragma('locking_mode = EXCLUSIVE')
    db.exec('BEGIN EXCLUSIVE')
    parentPort.postMessage('locked')
    setTimeout(() => db.close(), 300)`
  const other = new Worker(program, { eval: true, workerData: runtimeDbPath(dataDir) })
  await once(other, 'message')
  const db = openRuntimeDb(dataDir)
  expect(db.pragma('busy_timeout', { simple: true })).toBe(50)
  db.close()
})

test('an audit trail from the first schema still verifies', () => {
  // SHA-256 over the genesis hash and the nine fields, joined by U+001F.
  olderFile(
    1,
    `INSERT INTO audit (ts, user, action, target, station, prev_hash, hash)
     VALUES (1, 'ann', 'auth.login', 'ann', 'local', '${'0'.repeat(64)}', '5993b80f7c3e3a3233316dd65f3aed570ac3b7bb2ab7a27ebad986d0332e4471')`,
  )
  const db = openRuntimeDb(dataDir)
  expect(version(db)).toBe(3)
  const audit = new AuditLog(db)
  audit.log({ user: 'ann', action: 'auth.logout', target: 'ann', meta: { sessionId: 1 } })
  expect(audit.verify()).toEqual({ ok: true, rows: 2 })
  db.close()
})

test('a failing step keeps the version before it and runs no later step', () => {
  // The second step adds this same column and fails, so the version stays 1 and the third step
  // does not make `alarm_state`. For a missing table `table_info` gives no rows, hence the empty
  // list below.
  olderFile(1, 'ALTER TABLE audit ADD COLUMN meta TEXT')
  expect(() => openRuntimeDb(dataDir)).toThrow('duplicate column name: meta')
  const db = new Database(runtimeDbPath(dataDir))
  expect(version(db)).toBe(1)
  expect(columns(db, 'alarm_state')).toEqual([])
  db.close()
})

test('refuses a file that a newer build wrote', () => {
  olderFile(3, 'PRAGMA user_version = 4')
  expect(() => openRuntimeDb(dataDir)).toThrow(
    'runtime.db has schema version 4, but this Zelmora build only knows up to version 3. It was written by a newer ' +
      'Zelmora; update Zelmora or restore a backup made by this version.',
  )
})

test('an update on a full disk does without what it can, and other files make room for the rest', () => {
  const open = (steps: number) => {
    const db = new Database(':memory:')
    migrateSchema(db, 'runtime.db', RUNTIME_DB_MIGRATIONS.slice(0, steps))
    // With the limit at the present size, whatever needs a new page fails as on a full disk, while
    // the added columns still fit into the pages there are.
    db.pragma(`max_page_count = ${db.pragma('page_count', { simple: true })}`)
    return db
  }
  const withoutIndex = open(3)
  let copies = 2
  const letCopyGo = () => {
    copies -= 1
    return copies > 0
  }
  // Just the `audit_ts` index finds no page here. It is tried without asking for room, so the
  // error is swallowed and both copies stay.
  prepareRuntimeDb(withoutIndex, letCopyGo)
  expect(columns(withoutIndex, 'alarm_state')).toContain('shelvedLeft')
  expect(copies).toBe(2)

  expect(() => prepareRuntimeDb(open(2))).toThrow('database or disk is full')
  const db = open(2)
  // The third step needs pages for its table. The callback raises the limit and answers true, so
  // the step runs again; one call is enough, which leaves one copy.
  prepareRuntimeDb(db, () => {
    db.pragma('max_page_count = 1000')
    return letCopyGo()
  })
  expect([version(db), copies]).toEqual([3, 1])
})

test('refuses a damaged file', () => {
  olderFile(3)
  const bytes = readFileSync(runtimeDbPath(dataDir))
  writeFileSync(runtimeDbPath(dataDir), bytes.fill(0, bytes.length - 4096))
  expect(() => openRuntimeDb(dataDir)).toThrow(/^runtime\.db integrity check failed: /)
})

test.each(['deployments/a.zmproj', 'backups/runtime-20250101-030000.db'])(
  'a database that was lost beside %s starts no empty station, unless somebody wants that',
  (file) => {
    const put = (name: string) => {
      mkdirSync(dirname(join(dataDir, name)), { recursive: true })
      writeFileSync(join(dataDir, name), '')
    }
    put(file)
    const lost = 'runtime.db is missing or empty, though this station has run before'
    expect(() => openRuntimeDb(dataDir)).toThrow(lost)
    expect(readdirSync(dataDir)).not.toContain('runtime.db')
    put('runtime.db')
    expect(() => openRuntimeDb(dataDir)).toThrow(lost)
    // Setting the version gives the file a size above zero, so the first test for a lost database
    // lets it through. The later one, for a file without tables, catches it.
    const withoutTables = new Database(runtimeDbPath(dataDir))
    withoutTables.exec('PRAGMA user_version = 3')
    withoutTables.close()
    expect(() => openRuntimeDb(dataDir)).toThrow(lost)

    rmSync(runtimeDbPath(dataDir))
    put('fresh-start')
    // A successful open deletes the `fresh-start` file. The second open works because the tables
    // now exist; once the database is removed again, nothing excuses its loss.
    openRuntimeDb(dataDir).close()
    openRuntimeDb(dataDir).close()
    rmSync(runtimeDbPath(dataDir))
    expect(() => openRuntimeDb(dataDir)).toThrow(lost)
  },
)

test('audit rows can be neither changed nor deleted', () => {
  const db = openRuntimeDb(dataDir)
  // The triggers run per row, so on an empty table neither statement would fail.
  new AuditLog(db).log({ user: 'ann', action: 'auth.login', target: 'ann' })
  expect(() => db.exec("UPDATE audit SET user = 'bob'")).toThrow('audit is append-only')
  expect(() => db.exec('DELETE FROM audit')).toThrow('audit is append-only')
  db.close()
})
