/*
 * Runs the making, rotating and scheduling of database copies on real SQLite files, in a temporary
 * folder that is new for each test. Tests of single functions pass the time in; tests of the
 * schedule go through a helper that swaps clock, timers and disk for ones the test controls, so a
 * night passes without waiting. The pretended disk is module state: a test that changes it must
 * put it back for the next one.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  type statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { BACKUP_DIR, deploymentIn } from '@zelmora/basics/node'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { backupDue, backupRuntimeDb, listBackups, rotateBackups, scheduleBackups } from './runtime-backups.ts'
import { metaGet, metaSet, openRuntimeDb, runtimeDbPath } from './runtime-database.ts'

let dataDir: string
let db: Database.Database

beforeEach(() => {
  dataDir = temporaryFolder()
  db = openRuntimeDb(dataDir)
})
afterEach(() => {
  db.close()
})

/**
 * A text without an offset is read as local time, and copies are named in local time too, so the
 * expected names do not depend on the time zone.
 */
const at = (text: string) => new Date(text).getTime()
const names = () => listBackups(dataDir).map((file) => basename(file))

function existing(...files: string[]) {
  mkdirSync(join(dataDir, BACKUP_DIR), { recursive: true })
  for (const file of files) writeFileSync(join(dataDir, BACKUP_DIR, file), '')
}

/** The free space on the disk, beside the copies. */
let freeBytes = Number.POSITIVE_INFINITY
let diskBytes = 1e12
/**
 * The copies are taken off the free space at each call, so deleting one gives its bytes back as on
 * a real disk. With a block size of 1, blocks and bytes are the same number.
 */
const statDisk = (() => {
  const copied = listBackups(dataDir).reduce((sum, file) => sum + statSync(file).size, 0)
  return { bavail: freeBytes - copied, blocks: diskBytes, bsize: 1 }
}) as unknown as typeof statfsSync

/** A schedule whose clock and checks the test decides on. The check at its start is over. */
async function schedule(start: string) {
  let time = at(start)
  let check = async () => {}
  const lines: string[] = []
  let deploymentCopy = () => {}
  const log = (level: string, message: string) => lines.push(`${level}: ${message}`)
  let damages = 0
  const onDamage = () => {
    damages += 1
  }
  const backups = scheduleBackups(db, dataDir, log, onDamage, {
    now: () => time,
    repeat: ((callback: () => Promise<void>) => {
      // The interval returned below exists to be unref'd and cleared. Its 1e9 ms are over eleven
      // days, yet below the 2^31 ms from which Node would turn the delay into 1 ms.
      check = callback
      return setInterval(() => {}, 1e9)
    }) as unknown as typeof setInterval,
    later: ((callback: () => void) => {
      deploymentCopy = callback
      return setTimeout(() => {}, 1e9)
    }) as unknown as typeof setTimeout,
    statDisk,
  })
  onTestFinished(backups.end)
  // The start must log a line, or this times out: the helper fits starts where a copy is made or
  // fails, not those that have nothing to do.
  await vi.waitFor(() => expect(lines).toHaveLength(1), { timeout: 30_000 })
  return {
    lines,
    damages: () => damages,
    /** Deploys these packages in quick succession, and waits for what follows. */
    async deployAt(text: string, ...files: string[]) {
      time = at(text)
      for (const file of files) {
        metaSet(db, 'currentDeployment', file)
        backups.projectLoaded()
      }
      const before = lines.length
      deploymentCopy()
      await vi.waitFor(() => expect(lines.length).toBeGreaterThan(before))
    },
    checkAt(text: string) {
      time = at(text)
      return check()
    },
  }
}

test('a copy holds what the database held, the write-ahead log included', async () => {
  metaSet(db, 'currentDeployment', 'a.zmproj')
  const file = await backupRuntimeDb(db, dataDir, at('2024-05-01T03:00:12'))
  expect(basename(file)).toBe('runtime-20240501-030012.db')
  const copy = new Database(file, { readonly: true })
  expect(metaGet(copy, 'currentDeployment')).toBe('a.zmproj')
  expect(copy.pragma('user_version', { simple: true })).toBe(3)
  copy.close()
})

test('copies of one second get numbers, and the first of them is listed first', async () => {
  for (let copy = 0; copy < 3; copy++) await backupRuntimeDb(db, dataDir, at('2024-05-01T03:00:12'))
  expect(names()).toEqual([
    'runtime-20240501-030012.db',
    'runtime-20240501-030012-2.db',
    'runtime-20240501-030012-1.db',
  ])
})

test('keeps the seven newest copies, leaves other files and clears unfinished copies', async () => {
  const week = [1, 2, 3, 4, 5, 6, 7].map((day) => `runtime-2024050${day}-030000.db`)
  existing(...week, 'notes.txt', 'runtime-old.db', 'runtime-20240430-030000.db.tmp')
  await backupRuntimeDb(db, dataDir, at('2024-05-08T03:00:00'))
  expect(names()).toEqual(['runtime-20240508-030000.db', ...week.slice(1).reverse()])
  expect(readdirSync(join(dataDir, BACKUP_DIR))).toEqual(
    expect.arrayContaining(['notes.txt', 'runtime-old.db']),
  )
  expect(readdirSync(join(dataDir, BACKUP_DIR))).toHaveLength(9)
})

describe('due', () => {
  // A startup copy is due from an age of 3,600,000 ms on: at 10:00 a copy of 09:30 is too young,
  // one of 09:00 just old enough. A nightly one is due from 03:00 on if the newest copy is from
  // before that, so a copy of 03:05 settles the day. A newest copy that lies in the future counts
  // as none.
  test.each([
    ['startup', '2024-05-01T10:00:00', [], true],
    ['startup', '2024-05-01T10:00:00', ['runtime-20240501-093000.db'], false],
    ['startup', '2024-05-01T10:00:00', ['runtime-20240501-090000.db'], true],
    ['nightly', '2024-05-01T02:59:59', ['runtime-20240430-150000.db'], false],
    ['nightly', '2024-05-01T03:00:00', ['runtime-20240430-150000.db'], true],
    ['nightly', '2024-05-01T10:00:00', ['runtime-20240501-030500.db'], false],
    // These names come from a time when the clock was a year ahead.
    ['nightly', '2024-05-01T03:00:00', ['runtime-20250430-150000.db', 'runtime-20240430-150000.db'], true],
    ['startup', '2024-05-01T10:00:00', ['runtime-20250430-150000.db'], true],
  ] as const)('%s at %s with %j: %s', (kind, now, files, due) => {
    existing(...files)
    expect(backupDue(dataDir, at(now), kind)).toBe(due)
  })
})

test('copies named in the future are deleted before real ones', () => {
  existing('runtime-20250101-000000.db', 'runtime-20240501-030000.db', 'runtime-20240430-030000.db')
  const deleted = rotateBackups(dataDir, 2, at('2024-05-01T03:00:01'))
  expect(deleted.map((file) => basename(file))).toEqual(['runtime-20250101-000000.db'])
})

test('one copy at the start and one a night, while writes go on', async () => {
  const { lines, checkAt } = await schedule('2024-05-01T15:00:00')
  await checkAt('2024-05-02T02:50:00')
  // The check reads the clock and sets its `copying` flag before its first wait. The 03:20 check
  // therefore returns at once, and the copy still gets the name of 03:05.
  const running = checkAt('2024-05-02T03:05:00')
  // Another check comes while the copy is being made.
  await checkAt('2024-05-02T03:20:00')
  metaSet(db, 'note', 'written meanwhile')
  await running
  await checkAt('2024-05-02T03:35:00')
  expect(lines).toEqual([
    'info: runtime.db startup backup: runtime-20240501-150000.db',
    'info: runtime.db nightly backup: runtime-20240502-030500.db',
  ])
  const copy = new Database(listBackups(dataDir)[0]!, { readonly: true })
  expect(copy.pragma('quick_check', { simple: true })).toBe('ok')
  copy.close()
})

test('a large copy is flushed on its way and comes out whole', async () => {
  const { checkAt } = await schedule('2024-05-01T15:00:00')
  db.exec('CREATE TABLE bulk (data BLOB)')
  const insert = db.prepare('INSERT INTO bulk VALUES (randomblob(1000000))')
  // Twenty blobs fill about 4,900 pages of 4096 bytes, some 49 steps of 100 pages, which is enough
  // for flushes around steps 20 and 40.
  for (let row = 0; row < 20; row++) insert.run()
  await checkAt('2024-05-02T03:05:00')
  const copy = new Database(listBackups(dataDir)[0]!, { readonly: true })
  expect(copy.pragma('integrity_check', { simple: true })).toBe('ok')
  expect(copy.prepare('SELECT SUM(length(data)) FROM bulk').pluck().get()).toBe(20_000_000)
  copy.close()
})

test('a failure is logged and tried again; closing the database under a copy is no failure', async () => {
  writeFileSync(join(dataDir, BACKUP_DIR), 'a file where the folder belongs')
  const { lines, checkAt } = await schedule('2024-05-01T15:00:00')
  expect(lines).toEqual([expect.stringMatching(/^warn: runtime\.db backup failed: .*(EEXIST|ENOTDIR)/)])
  rmSync(join(dataDir, BACKUP_DIR))
  await checkAt('2024-05-01T15:15:00')
  expect(names()).toEqual(['runtime-20240501-151500.db'])

  const running = checkAt('2024-05-02T03:05:00')
  // The copy now rejects, but the check sees a closed database and logs nothing. It removes the
  // .tmp file before that, so the folder holds just the earlier copy.
  db.close()
  await running
  expect(readdirSync(join(dataDir, BACKUP_DIR))).toEqual(['runtime-20240501-151500.db'])
  expect(lines).toHaveLength(2)
})

test('each deploy is soon in a copy, and many of one day do not push out the days before', async () => {
  const week = [1, 2, 3, 4, 5, 6].map((day) => `runtime-2024050${day}-030000.db`)
  existing(...week)
  const { lines, deployAt, checkAt } = await schedule('2024-05-07T08:00:00')
  await deployAt('2024-05-07T09:00:00', 'a.zmproj', 'b.zmproj')
  await deployAt('2024-05-07T10:00:00', 'a.zmproj')
  expect(lines.slice(1)).toEqual([
    'info: runtime.db deployment backup: runtime-20240507-090000.db',
    'info: runtime.db deployment backup: runtime-20240507-100000.db',
  ])
  // The copies of 08:00 and 09:00 went although six others are older: rotation ranks the last copy
  // of each day ahead of the rest, and seven days fill the limit.
  expect(names()).toEqual(['runtime-20240507-100000.db', ...week.reverse()])
  expect(deploymentIn(listBackups(dataDir)[0]!)).toBe('a.zmproj')
  await checkAt('2024-05-07T10:15:00')
  expect(lines).toHaveLength(3)
})

test('a start soon after a deploy makes up for the copy that a power cut kept away', async () => {
  await backupRuntimeDb(db, dataDir, at('2024-05-01T14:59:00'))
  // The copy is one minute old, too young for a startup copy by age. It lacks this deployment,
  // though, and that alone makes one due.
  metaSet(db, 'currentDeployment', 'a.zmproj')
  const { lines } = await schedule('2024-05-01T15:00:00')
  expect(lines).toEqual(['info: runtime.db startup backup: runtime-20240501-150000.db'])
})

test('copies that are small beside what is free stay, and new ones are made', async () => {
  const { checkAt } = await schedule('2024-05-01T15:00:00')
  onTestFinished(() => {
    freeBytes = Number.POSITIVE_INFINITY
  })
  // 512 MiB is below the 1 GiB that is to stay free, so room is granted by the other rule: the
  // copies take less than a quarter of it, 128 MiB.
  freeBytes = 2 ** 29
  await checkAt('2024-05-02T03:05:00')
  await checkAt('2024-05-03T03:05:00')
  expect(names()).toHaveLength(3)
})

test('no copy gives way to one that would not fit even so', async () => {
  const days = [1, 2, 3].map((day) => `runtime-2024050${day}-030000.db`)
  existing(...days)
  onTestFinished(() => {
    freeBytes = Number.POSITIVE_INFINITY
  })
  // 1000 bytes hold no new copy even with the older ones deleted, so it is refused. The pass that
  // follows asks for 0 bytes, and the empty files meet the quarter rule with 0 <= 250.
  freeBytes = 1000
  const { lines } = await schedule('2024-05-04T15:00:00')
  expect(lines).toEqual(['warn: runtime.db backup failed: the disk has no room for another copy'])
  expect(names()).toEqual(days.reverse())
})

test('copies give way before the disk is full, the newest one last', async () => {
  const { lines, checkAt } = await schedule('2024-05-01T15:00:00')
  await checkAt('2024-05-02T03:05:00')
  await checkAt('2024-05-03T03:05:00')
  const bytes = statSync(listBackups(dataDir)[0]!).size
  onTestFinished(() => {
    freeBytes = Number.POSITIVE_INFINITY
    diskBytes = 1e12
  })

  diskBytes = 30 * bytes
  // A tenth of the disk, three copies' worth, must stay free, while copies and free space share
  // five. Three copies leave 2, so the oldest goes and 3 are left. The next night's copy again
  // needs one to go first: 5 - 1 - 1 = 3.
  freeBytes = 3 * bytes + 2 * bytes
  await checkAt('2024-05-03T03:20:00')
  expect(names()).toEqual(['runtime-20240503-030500.db', 'runtime-20240502-030500.db'])
  await checkAt('2024-05-04T03:05:00')
  expect(names()).toEqual(['runtime-20240504-030500.db', 'runtime-20240503-030500.db'])

  // One old copy and the new one would leave 3 - 2 = 1, so none is made. Room is still short, and
  // copies go until the newest alone is left.
  freeBytes = 3 * bytes
  await checkAt('2024-05-05T03:05:00')
  expect(names()).toEqual(['runtime-20240504-030500.db'])
  expect(lines.at(-1)).toBe('warn: runtime.db backup failed: the disk has no room for another copy')
})

test('damage in the journal of a large plant is found beside the running station, and ends its next start', async () => {
  const insert = db.prepare(
    "INSERT INTO audit (ts, user, action, target, prev_hash, hash) VALUES (1, '', '', ?, '', '')",
  )
  db.transaction(() => {
    for (let row = 0; row < 110; row++) insert.run('x'.repeat(2 ** 20))
  })()
  const lastPage = db
    .prepare<[], number>("SELECT rootpage FROM sqlite_schema WHERE name = 'alarm_events_ts'")
    .pluck()
    .get()!
  db.close()
  const bytes = readFileSync(runtimeDbPath(dataDir))
  // Pages count from 1, hence `lastPage - 1`. With this index page zeroed, the trial row that a
  // start writes into the journal fails. `Buffer.from` copies, so `bytes` stays whole for the
  // second damage.
  const noNextRow = Buffer.from(bytes).fill(0, (lastPage - 1) * 4096, lastPage * 4096)
  writeFileSync(runtimeDbPath(dataDir), noNextRow)
  expect(() => openRuntimeDb(dataDir)).toThrow('malformed')
  // This hole amid the audit rows is in none of the parts that a start reads of a large database,
  // so the next open succeeds.
  writeFileSync(runtimeDbPath(dataDir), bytes.fill(0, 50 * 2 ** 20, 51 * 2 ** 20))
  existing('runtime-20240430-030000.db')

  db = openRuntimeDb(dataDir)
  const { damages, lines, checkAt } = await schedule('2024-05-01T15:00:00')
  expect(lines).toEqual([
    expect.stringMatching(/^warn: runtime\.db backup failed: the database is damaged \(/),
  ])
  expect(damages()).toBe(1)
  // The first failure left its mark in `meta`, so this check reports damage without making a copy
  // or logging.
  await checkAt('2024-05-02T03:05:00')
  expect(damages()).toBe(2)
  expect(readdirSync(join(dataDir, BACKUP_DIR))).toEqual(['runtime-20240430-030000.db'])
  db.close()
  expect(() => openRuntimeDb(dataDir)).toThrow(/^runtime\.db integrity check failed: /)
})

test('a small database that is damaged while it runs pushes out no good copy', async () => {
  const { checkAt, damages } = await schedule('2024-05-01T15:00:00')
  // Two indexes then claim the same page.
  db.unsafeMode()
  db.exec(`
    PRAGMA writable_schema = ON;
    UPDATE sqlite_schema SET rootpage = (SELECT rootpage FROM sqlite_schema WHERE name = 'audit_ts')
      WHERE name = 'alarm_events_ts';
  `)
  // Small databases are checked after a nightly copy but not after a startup one, so the damage
  // shows here.
  await checkAt('2024-05-02T03:05:00')
  expect([names(), damages()]).toEqual([['runtime-20240501-150000.db'], 1])
})
