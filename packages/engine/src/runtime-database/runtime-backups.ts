import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { messageOf } from '@zelmora/project-schema'
import { BACKUP_DIR, BACKUP_NAME, flushFile, moveDurably } from '@zelmora/project-schema/node'
import type { Database } from 'better-sqlite3'
import type { Log } from '../base/log.ts'

const BACKUP_KEEP = 7
/** Local time from which on the night's copy is due. */
const NIGHTLY_HOUR = 3
const STARTUP_MIN_AGE_MS = 3_600_000
const CHECK_PERIOD_MS = 15 * 60_000
const PAGES_PER_STEP = 100
const STEPS_PER_FLUSH = 20

/** What an interrupted copy leaves behind. */
const UNFINISHED_NAME = /^runtime-\d{8}-\d{6}(?:-\d+)?\.db\.tmp(?:-journal)?$/

/** Copies the database in one go. Nothing else runs meanwhile, so this is for the start of the station. */
export function backupRuntimeDb(db: Database, dataDir: string, now = Date.now(), keep = BACKUP_KEEP): string {
  const file = newBackupFile(dataDir, now)
  db.prepare('VACUUM INTO ?').run(unfinished(file))
  // SQLite leaves this copy in the system's cache; a power cut after the renaming would leave a broken backup.
  flushFile(unfinished(file))
  finishBackup(file, dataDir, now, keep)
  return file
}

/** Copies the database in small steps between the engine's other work. One such copy at a time. */
async function backupRuntimeDbInSteps(db: Database, dataDir: string, now: number): Promise<string> {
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
  finishBackup(file, dataDir, now, BACKUP_KEEP)
  return file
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
 * Makes the copy of the start at once if one is due, then looks every 15 minutes whether the night's copy is. The
 * caller clears the returned timer, which does not keep the process alive.
 */
export function scheduleBackups(
  db: Database,
  dataDir: string,
  log: Log,
  { now, repeat }: { now: () => number; repeat: typeof setInterval } = { now: Date.now, repeat: setInterval },
): NodeJS.Timeout {
  const failed = (error: unknown) => {
    // On a full disk, half a copy would keep everything else from being written.
    removeUnfinished(dataDir)
    // A station that stops closes the database under a running copy.
    if (db.open) log('warn', `runtime.db backup failed: ${messageOf(error)}`)
  }

  try {
    if (backupDue(dataDir, now(), 'startup')) {
      log('info', `runtime.db startup backup: ${basename(backupRuntimeDb(db, dataDir, now()))}`)
    }
  } catch (error) {
    failed(error)
  }

  let copying = false
  const checkNightly = async () => {
    if (copying) return
    copying = true
    try {
      if (backupDue(dataDir, now(), 'nightly')) {
        log(
          'info',
          `runtime.db nightly backup: ${basename(await backupRuntimeDbInSteps(db, dataDir, now()))}`,
        )
      }
    } catch (error) {
      failed(error)
    } finally {
      copying = false
    }
  }
  return repeat(checkNightly, CHECK_PERIOD_MS).unref()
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

function finishBackup(file: string, dataDir: string, now: number, keep: number): void {
  moveDurably(unfinished(file), file)
  rotateBackups(dataDir, keep, now)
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
