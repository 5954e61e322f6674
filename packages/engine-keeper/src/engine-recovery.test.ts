/*
 * Runs the recovery of a runtime database on real files in a temporary folder, with no engine
 * involved. Each test starts from a damaged database and its log, lays out backups, deployments or
 * the leftovers of an interrupted step, and then compares which files exist and what they hold.
 * The short texts in the files show which copy ended up where; real SQLite databases are made only
 * where a project has to be read from them. Two tests replace functions of `node:fs/promises` for
 * a while to imitate a full disk, and must put them back.
 */
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import promises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  completeRecovery,
  keepSpareRoom,
  listBackupInfo,
  quarantineRuntimeDb,
  restoreBackup,
  startFresh,
} from './engine-recovery.ts'

let dataDir: string

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'recovery-test-'))
  put('runtime.db', 'broken')
  put('runtime.db-wal', 'log')
})
afterEach(() => rmSync(dataDir, { recursive: true, force: true }))

/**
 * Makes the parent folder too, since `join` resolves the `..`: `backups/a.db` creates `backups`.
 * An existing file is overwritten.
 */
function put(name: string, content: string): void {
  mkdirSync(join(dataDir, name, '..'), { recursive: true })
  writeFileSync(join(dataDir, name), content)
}
const read = (name: string) => readFileSync(join(dataDir, name), 'utf8')
const databases = () => readdirSync(dataDir).filter((name) => name.startsWith('runtime.db'))
/**
 * One list of file names for each folder in quarantine, so its length tells how many times a
 * database was set aside.
 */
const quarantined = () => {
  const folder = join(dataDir, 'quarantine')
  return existsSync(folder) ? readdirSync(folder).map((name) => readdirSync(join(folder, name))) : []
}

test('each restore takes the next older backup, also when a new one came meanwhile', async () => {
  for (const day of ['01', '02', '03']) put(`backups/runtime-202501${day}-030000.db`, day)
  // Lies among the backups but is not named like one, so it must never be restored, not even when
  // the others are used up.
  put('backups/notes.db', '')
  const third = await restoreBackup(dataDir)
  expect([third.backup, read('runtime.db'), databases()]).toEqual([
    'runtime-20250103-030000.db',
    '03',
    ['runtime.db'],
  ])
  // The engine has made a copy of the database that it found, before it failed again.
  put('backups/runtime-20250104-120000.db', '03')
  // The name of the last attempt is the upper limit: the copy of the 4th is newer than that of the
  // 3rd and is passed over. Otherwise the content that has just failed would come back.
  const second = await restoreBackup(dataDir, third.backup)
  expect(read('runtime.db')).toBe('02')
  const first = await restoreBackup(dataDir, second.backup)
  await expect(restoreBackup(dataDir, first.backup)).rejects.toThrow('No older backup left to restore')
  expect(read('runtime.db')).toBe('01')
  // Three restores succeeded and set aside one database each; the fourth, refused, must not add a
  // folder.
  expect(quarantined()).toHaveLength(3)
  expect(quarantined()[0]).toEqual(expect.arrayContaining(['runtime.db', 'runtime.db-wal']))
})

test('of the copies of one second, the one without a number is the newest', async () => {
  for (const suffix of ['', '-1', '-2']) put(`backups/runtime-20250101-030000${suffix}.db`, suffix)
  // The prefix with date and time, `runtime-20250101-030000`, has 23 characters, so only the
  // number and the extension remain.
  const names = (await listBackupInfo(dataDir)).map(({ name }) => name.slice(23))
  expect(names).toEqual(['.db', '-2.db', '-1.db'])
  const { backup } = await restoreBackup(dataDir, 'runtime-20250101-030000.db')
  expect(backup).toBe('runtime-20250101-030000-2.db')
})

test('copies without a project and names from the future come last, and a restore names both projects', async () => {
  const database = (name: string, deployment?: string) => {
    put(name, '')
    const db = new DatabaseSync(join(dataDir, name))
    // WAL mode is stored in the database file, so whoever opens a copy later may create side files
    // next to it.
    db.exec('PRAGMA journal_mode = WAL; CREATE TABLE meta (k TEXT, v TEXT)')
    if (deployment) db.prepare("INSERT INTO meta VALUES ('currentDeployment', ?)").run(deployment)
    db.close()
  }
  for (const name of ['old', 'new']) put(`deployments/${name}`, '')
  // This log is plain text from the setup and does not belong to the real database that is created
  // next.
  rmSync(join(dataDir, 'runtime.db-wal'))
  database('runtime.db', 'new')
  database('backups/runtime-20990101-030000.db', 'old')
  database('backups/runtime-20250104-030000.db')
  // No file in `deployments` has this name, so the copy counts as one without a project.
  database('backups/runtime-20250103-030000.db', 'no longer there')
  database('backups/runtime-20250102-030000.db', 'old')
  const order = (await listBackupInfo(dataDir)).map(({ name, project }) => [name.slice(8, 16), project?.name])
  expect(order).toEqual([
    ['20250102', 'old'],
    ['20990101', 'old'],
    ['20250104', undefined],
    ['20250103', undefined],
  ])
  // Reading the projects must leave no `-wal` or `-shm` files among the four backups.
  expect(readdirSync(join(dataDir, 'backups'))).toHaveLength(4)
  expect(await restoreBackup(dataDir)).toMatchObject({ before: { name: 'new' }, now: { name: 'old' } })

  // The database is damaged right after a deploy, and then some time after it.
  const restoreDamaged = () => {
    // A damaged database cannot tell its project, so `before` has to come from other traces in the
    // folder.
    put('runtime.db', 'broken')
    return restoreBackup(dataDir)
  }
  put('deployments/newest.zmproj', '')
  expect(await restoreDamaged()).toMatchObject({ before: { file: 'newest.zmproj' }, now: { name: 'old' } })
  // Dated 1970, the deployment is older than the backups and no longer counts as the latest;
  // `before` is then the project that the backups name.
  utimesSync(join(dataDir, 'deployments/newest.zmproj'), 0, 0)
  expect(await restoreDamaged()).toMatchObject({ before: { name: 'old' }, now: { name: 'old' } })
})

test('a restore that fails leaves the database where it is', async () => {
  await expect(restoreBackup(dataDir)).rejects.toThrow('No runtime.db backup found')
  // A folder with the name of a backup is found like one, but cannot be copied as a file.
  mkdirSync(join(dataDir, 'backups', 'runtime-20250101-030000.db'), { recursive: true })
  await expect(restoreBackup(dataDir)).rejects.toThrow()
  // The filter goes by the prefix, so a forgotten `runtime.db.restoring` would show up here as
  // well.
  expect([read('runtime.db'), databases()]).toEqual(['broken', ['runtime.db', 'runtime.db-wal']])

  rmSync(join(dataDir, 'backups'), { recursive: true })
  put('backups/runtime-20250101-030000.db', 'good')
  put('quarantine', 'a file where the folder belongs')
  await expect(restoreBackup(dataDir)).rejects.toThrow()
  expect([read('runtime.db'), databases()]).toEqual(['broken', ['runtime.db', 'runtime.db-wal']])
})

test('of the databases that were set aside, those of the latest recovery stay', async () => {
  for (let day = 1; day <= 3; day++) {
    put('runtime.db', `earlier ${day}`)
    await quarantineRuntimeDb(dataDir, new Date(2025, 0, day))
  }
  put('runtime.db', "the station's")
  const copies = [1, 2, 3, 4, 5, 6, 7].map(String)
  for (const copy of copies) put(`backups/runtime-2025010${copy}-030000.db`, copy)
  let tried: string | undefined
  for (const _copy of copies) {
    // Each round sets aside what the previous one restored: first the station's own database, then
    // copies 7 down to 2. The fresh start after the loop sets aside copy 1.
    tried = (await restoreBackup(dataDir, tried)).backup
    await completeRecovery(dataDir)
  }
  await startFresh(dataDir)
  await completeRecovery(dataDir)
  const kept = readdirSync(join(dataDir, 'quarantine'))
    .sort()
    .map((name) => read(join('quarantine', name, 'runtime.db')))
  // Eight folders from one recovery all stay, while the three earlier ones are gone.
  expect(kept).toEqual(["the station's", ...copies.reverse()])
})

test('a full disk has room for the folder of the old database', async () => {
  await keepSpareRoom(dataDir)
  const { mkdir } = promises
  // Fails as long as the spare room exists, so the fresh start succeeds only if it gives that room
  // up first.
  promises.mkdir = (async (path: string, options: object) => {
    // A folder takes a block of its own.
    if (existsSync(join(dataDir, 'spare-room'))) {
      throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' })
    }
    return mkdir(path, options)
  }) as typeof mkdir
  // Carries the replacement over to modules that import `mkdir` by name; without this they would
  // keep calling the real one.
  syncBuiltinESMExports()
  try {
    await startFresh(dataDir)
  } finally {
    promises.mkdir = mkdir
    syncBuiltinESMExports()
  }
  expect(quarantined()).toEqual([['runtime.db', 'runtime.db-wal']])
})

test('on a full disk a backup itself becomes the database, and no engine writes to a backup', async () => {
  const { copyFile } = promises
  // Leaves half a file behind before it fails, like a disk that fills up during the copy.
  promises.copyFile = async (_from, to) => {
    writeFileSync(to, 'ha')
    throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' })
  }
  syncBuiltinESMExports()
  for (const day of ['01', '02']) put(`backups/runtime-202501${day}-030000.db`, day)
  try {
    const { backup } = await restoreBackup(dataDir)
    expect([read('runtime.db'), databases()]).toEqual(['02', ['runtime.db']])
    expect(readdirSync(join(dataDir, 'backups'))).toEqual(['runtime-20250101-030000.db'])
    // The backup named here is no longer in the folder, so its name alone must be enough to find
    // the next older one.
    await restoreBackup(dataDir, backup)
    expect([read('runtime.db'), readdirSync(join(dataDir, 'backups'))]).toEqual(['01', []])
  } finally {
    promises.copyFile = copyFile
    syncBuiltinESMExports()
  }

  // A power cut came before the backup had lost its old name.
  put('backups/runtime-20250103-030000.db', '03')
  rmSync(join(dataDir, 'runtime.db'))
  // Both names now lead to the same file. If the old one stayed, the engine would write into its
  // own backup.
  linkSync(join(dataDir, 'backups/runtime-20250103-030000.db'), join(dataDir, 'runtime.db.restoring'))
  await completeRecovery(dataDir)
  expect([read('runtime.db'), readdirSync(join(dataDir, 'backups'))]).toEqual(['03', []])
})

test('what a power cut interrupted is completed', async () => {
  // The recovery was interrupted after the main file was moved away, and before the others and the copy followed.
  rmSync(join(dataDir, 'runtime.db'))
  put('runtime.db.restoring', 'good')
  // Only a copy without `.tmp` is complete; this half must be dropped and never become the
  // database.
  put('runtime.db.restoring.tmp', 'half a co')
  await completeRecovery(dataDir)
  expect([read('runtime.db'), databases()]).toEqual(['good', ['runtime.db']])

  // The recovery was interrupted before any file was moved.
  put('runtime.db.restoring', 'old copy')
  // The database is still in its place, so the waiting copy is discarded instead of replacing it.
  await completeRecovery(dataDir)
  expect([read('runtime.db'), databases()]).toEqual(['good', ['runtime.db']])
})

test('a fresh start moves the files aside, into a folder of its own each time', async () => {
  const now = new Date('2025-01-31T03:15:00.123Z')
  await quarantineRuntimeDb(dataDir, now)
  put('runtime.db', 'next')
  // The same time gives the same folder name, so the second call adds `-1` rather than mixing two
  // databases.
  expect(await quarantineRuntimeDb(dataDir, now)).toBe(
    join(dataDir, 'quarantine', '2025-01-31T03-15-00-123Z-1'),
  )
  await startFresh(dataDir)
  // The log went with the first database, so the second folder holds one file. With nothing left
  // to move, the fresh start adds no third folder.
  expect([databases(), quarantined()]).toEqual([[], [['runtime.db', 'runtime.db-wal'], ['runtime.db']]])
  expect(read('fresh-start')).toBe('')
})
