import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, rmSync, statfsSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import { messageOf } from '@zelmora/project-schema'
import { BACKUP_DIR, BACKUP_NAME, moveDurably } from '@zelmora/project-schema/node'
import type { Database } from 'better-sqlite3'
import type { Log } from '../base/log.ts'
import { isLarge, isSuspect, sizeOf, suspectDamage } from './runtime-database.ts'

const BACKUP_KEEP = 7
/** Local time from which on the night's copy is due. */
const NIGHTLY_HOUR = 3
const STARTUP_MIN_AGE_MS = 3_600_000
const CHECK_PERIOD_MS = 15 * 60_000
const PAGES_PER_STEP = 100
const STEPS_PER_FLUSH = 20
/** Of a small disk, a tenth. */
const ROOM_KEPT_BYTES = 2 ** 30

/** Prints "ok" or what is wrong with an SQLite file. */
const CHECK_FILE = `
  const { DatabaseSync } = require('node:sqlite')
  const file = require('node:url').pathToFileURL(process.argv[1])
  // Otherwise SQLite would make files of its own beside it.
  file.search = 'immutable=1'
  try {
    const check = new DatabaseSync(file, { readOnly: true }).prepare('PRAGMA quick_check(1)')
    console.log(check.get().quick_check)
  } catch (error) {
    // Damaged, or no database at all. Anything else, such as a lack of memory, says nothing of the file.
    if (![11, 26].includes(error.errcode & 255)) throw error
    console.log(error.message)
  }`

/** What an interrupted copy leaves behind. */
const UNFINISHED_NAME = /^runtime-\d{8}-\d{6}(?:-\d+)?\.db\.tmp(?:-journal)?$/

/** Copies the database in small steps between the engine's other work. One such copy at a time. */
export async function backupRuntimeDb(
  db: Database,
  dataDir: string,
  now: number,
  signal?: AbortSignal,
): Promise<string> {
  const file = newBackupFile(dataDir, now)
  let steps = 0
  let flushing = false
  await db.backup(unfinished(file), {
    // SQLite waits for the disk at the end, and the engine with it. What was flushed on the way, off the event loop,
    // is not waited for again: 400 MB stalled for 300 ms without this. A failing disk shows in SQLite's own flush.
    progress: () => {
      if (!flushing && ++steps % STEPS_PER_FLUSH === 0) {
        flushing = true
        flushToDisk(unfinished(file))
          .catch(() => {})
          .finally(() => {
            flushing = false
          })
      }
      return flushing ? 0 : PAGES_PER_STEP
    },
  })
  if (isLarge(db)) await assertCopyIntact(db, unfinished(file), signal)
  moveDurably(unfinished(file), file)
  rotateBackups(dataDir, BACKUP_KEEP, now)
  return file
}

/** A copy with the damage of the database must not take the place of a good one. */
async function assertCopyIntact(db: Database, copy: string, signal?: AbortSignal): Promise<void> {
  // In a process of its own, since SQLite reads the whole file in one go.
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', CHECK_FILE, copy], { signal })
  const integrity = stdout.trim()
  if (integrity === 'ok') return
  suspectDamage(db, integrity)
  throw new Error(`the database is damaged (${integrity}); the next start of the engine will not run on it`)
}

async function flushToDisk(file: string): Promise<void> {
  const handle = await open(file, 'r+')
  try {
    await handle.sync()
  } finally {
    await handle.close()
  }
}

/** The paths of the copies, newest first. */
export function listBackups(dataDir: string): string[] {
  const folder = join(dataDir, BACKUP_DIR)
  if (!existsSync(folder)) return []
  const names = readdirSync(folder).filter((name) => BACKUP_NAME.test(name))
  return names
    .sort()
    .reverse()
    .map((name) => join(folder, name))
}

/** Deletes all but the newest copies and returns the paths of the deleted ones. */
export function rotateBackups(dataDir: string, keep = BACKUP_KEEP, now = Date.now()): string[] {
  const files = listBackups(dataDir)
  // Names from the future come from a clock that was wrong. They go first, else the newest real copy would.
  const fromFuture = files.filter((file) => backupTime(file) > now)
  const surplus = [...files.filter((file) => backupTime(file) <= now), ...fromFuture].slice(keep)
  for (const file of surplus) rmSync(file)
  return surplus
}

/** When the newest copy was made that is not from after `latest`, by its name. */
function newestBackupTime(dataDir: string, latest = Number.POSITIVE_INFINITY): number | undefined {
  return listBackups(dataDir)
    .map(backupTime)
    .find((time) => time <= latest)
}

export function backupDue(
  dataDir: string,
  now: number,
  kind: 'startup' | 'nightly',
  startupMinAgeMs = STARTUP_MIN_AGE_MS,
): boolean {
  const newest = newestBackupTime(dataDir, now)
  if (newest === undefined) return true
  if (kind === 'startup') return now - newest >= startupMinAgeMs
  const tonight = new Date(now).setHours(NIGHTLY_HOUR, 0, 0, 0)
  return now >= tonight && newest < tonight
}

/**
 * Lets copies give way until the disk keeps some room beside `bytes` more: a station that cannot write any more is worse
 * off than one with fewer copies. The newest one stays. Answers whether there is that room.
 */
function keepRoom(dataDir: string, bytes: number, now: number, statDisk: typeof statfsSync): boolean {
  const hasRoom = () => {
    const { bavail, blocks, bsize } = statDisk(dataDir)
    return bavail * bsize - bytes >= Math.min(ROOM_KEPT_BYTES, (blocks * bsize) / 10)
  }
  for (let copies = listBackups(dataDir).length; copies > 1; copies -= 1) {
    if (hasRoom()) return true
    rotateBackups(dataDir, copies - 1, now)
  }
  return hasRoom()
}

/**
 * Looks at once whether the copy of a start is due, then every 15 minutes whether the night's is. Nothing waits for a
 * copy. Answers what ends this.
 */
export function scheduleBackups(
  db: Database,
  dataDir: string,
  log: Log,
  { now, repeat, statDisk } = { now: Date.now, repeat: setInterval, statDisk: statfsSync },
): () => void {
  const end = new AbortController()
  let copying = false
  const check = async (kind: 'startup' | 'nightly') => {
    if (copying) return
    copying = true
    try {
      // The next copy would be as bad.
      if (isSuspect(db)) return
      const isDue = backupDue(dataDir, now(), kind)
      if (!keepRoom(dataDir, isDue ? sizeOf(db) : 0, now(), statDisk) && isDue) {
        throw new Error('the disk has no room for another copy')
      }
      if (!isDue) return
      const file = await backupRuntimeDb(db, dataDir, now(), end.signal)
      log('info', `runtime.db ${kind} backup: ${basename(file)}`)
    } catch (error) {
      // On a full disk, half a copy would keep everything else from being written.
      removeUnfinished(dataDir)
      // A station that stops closes the database under a running copy.
      if (db.open && !end.signal.aborted) log('warn', `runtime.db backup failed: ${messageOf(error)}`)
    } finally {
      copying = false
    }
  }
  void check('startup')
  const timer = repeat(() => check('nightly'), CHECK_PERIOD_MS).unref()
  return () => {
    clearInterval(timer)
    end.abort()
  }
}

/** Makes room for a copy and finds its name. */
function newBackupFile(dataDir: string, now: number): string {
  const folder = join(dataDir, BACKUP_DIR)
  mkdirSync(folder, { recursive: true })
  removeUnfinished(dataDir)

  const stem = join(folder, `runtime-${localStamp(new Date(now))}`)
  let file = `${stem}.db`
  for (let copy = 1; existsSync(file); copy++) file = `${stem}-${copy}.db`
  return file
}

function removeUnfinished(dataDir: string): void {
  const folder = join(dataDir, BACKUP_DIR)
  try {
    for (const name of readdirSync(folder)) if (UNFINISHED_NAME.test(name)) rmSync(join(folder, name))
  } catch {
    // It is tried again before the next copy.
  }
}

function unfinished(file: string): string {
  return `${file}.tmp`
}

/** "YYYYMMDD-HHMMSS" */
function localStamp(date: Date): string {
  const digits = (value: number, length = 2) => String(value).padStart(length, '0')
  const day = `${digits(date.getFullYear(), 4)}${digits(date.getMonth() + 1)}${digits(date.getDate())}`
  return `${day}-${digits(date.getHours())}${digits(date.getMinutes())}${digits(date.getSeconds())}`
}

function backupTime(file: string): number {
  const [year, month, day, hour, minute, second] = BACKUP_NAME.exec(basename(file))!.slice(1).map(Number)
  return new Date(year!, month! - 1, day, hour, minute, second).getTime()
}
