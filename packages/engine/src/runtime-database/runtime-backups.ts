import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, rmSync, statfsSync, statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'
import { messageOf } from '@zelmora/basics'
import {
  BACKUP_DIR,
  backupsAmong,
  backupTime,
  CURRENT_DEPLOYMENT,
  deploymentIn,
  moveDurably,
} from '@zelmora/basics/node'
import type { Database } from 'better-sqlite3'
import type { Log } from '../base/log.ts'
import { isLarge, isSuspect, metaGet, sizeOf, suspectDamage } from './runtime-database.ts'

const BACKUP_KEEP = 7
/** Local time from which on the night's copy is due. */
const NIGHTLY_HOUR = 3
const STARTUP_MIN_AGE_MS = 3_600_000
const CHECK_PERIOD_MS = 15 * 60_000
/** Several deploys or rollbacks within this time share one copy. */
const DEPLOYED_PAUSE_MS = 30_000
const PAGES_PER_STEP = 100
const STEPS_PER_FLUSH = 20
/** So much of the disk stays free of copies; a tenth of it where the disk is small. */
const ROOM_KEPT_BYTES = 2 ** 30
/** Copies that together are smaller than this part of the free room are not what fills the disk. */
const SMALL_PART = 1 / 4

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
    // These two codes mean that the file is damaged, or no database at all. Other errors, such as a lack of memory, say
    // nothing of the file.
    if (![11, 26].includes(error.errcode & 255)) throw error
    console.log(error.message)
  }`

/** The names of files that an interrupted copy leaves behind. */
const UNFINISHED_NAME = /^runtime-\d{8}-\d{6}(?:-\d+)?\.db\.tmp(?:-journal)?$/

/** Copies the database in small steps between the engine's other work. One such copy at a time. */
export async function backupRuntimeDb(
  db: Database,
  dataDir: string,
  now: number,
  { signal, isChecked = isLarge(db) }: { signal?: AbortSignal; isChecked?: boolean } = {},
): Promise<string> {
  const file = newBackupFile(dataDir, now)
  let steps = 0
  let flushing = false
  await db.backup(unfinished(file), {
    // At the end of a copy, SQLite waits until all of it is on the disk, and the engine waits with it: 300 ms for 400
    // MB. Parts that were flushed on the way, off the event loop, shorten that. Errors of these flushes do not matter,
    // since SQLite's own flush at the end meets them again.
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
  if (isChecked) await assertCopyIntact(db, unfinished(file), signal)
  moveDurably(unfinished(file), file)
  rotateBackups(dataDir, BACKUP_KEEP, now)
  return file
}

/** Fails for a damaged copy: it must not take the place of a good one. */
async function assertCopyIntact(db: Database, copy: string, signal?: AbortSignal): Promise<void> {
  // The check runs in a process of its own, since SQLite reads the whole file in one go.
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

/** The paths of the copies, newest first; those from a clock that was wrong come last. */
export function listBackups(dataDir: string, now = Date.now()): string[] {
  const folder = join(dataDir, BACKUP_DIR)
  if (!existsSync(folder)) return []
  return backupsAmong(readdirSync(folder), now).map((name) => join(folder, name))
}

/**
 * Deletes what is too much and returns the paths. Earlier copies of a day go first: many deploys on one day must not
 * push out the days before.
 */
export function rotateBackups(dataDir: string, keep = BACKUP_KEEP, now = Date.now()): string[] {
  const files = listBackups(dataDir, now)
  const dayOf = (file: string) => new Date(backupTime(basename(file))).toDateString()
  const isLastOfDay = (file: string, index: number) =>
    files.findIndex((other) => dayOf(other) === dayOf(file)) === index
  const lastOfDays = files.filter(isLastOfDay)
  const surplus = [...lastOfDays, ...files.filter((file) => !lastOfDays.includes(file))].slice(keep)
  for (const file of surplus) rmSync(file)
  return surplus
}

export function backupDue(
  dataDir: string,
  now: number,
  kind: 'startup' | 'nightly',
  startupMinAgeMs = STARTUP_MIN_AGE_MS,
): boolean {
  const [newestFile] = listBackups(dataDir, now)
  const newest = newestFile === undefined ? undefined : backupTime(basename(newestFile))
  if (newest === undefined || newest > now) return true
  if (kind === 'startup') return now - newest >= startupMinAgeMs
  const tonight = new Date(now).setHours(NIGHTLY_HOUR, 0, 0, 0)
  return now >= tonight && newest < tonight
}

/**
 * Deletes copies, but never the newest, until the disk has room for `bytes` more and some to spare, or until the copies
 * that are left are too small to matter: a station that cannot write any more is worse off than one with fewer copies.
 * Answers whether there is room.
 */
function keepRoom(dataDir: string, bytes: number, now: number, statDisk: typeof statfsSync): boolean {
  const hasRoom = (copies: string[], gone: string[] = []) => {
    const { bavail, blocks, bsize } = statDisk(dataDir)
    const free = bavail * bsize + sizeOfAll(gone) - bytes
    const copied = sizeOfAll(copies) + bytes
    return free >= Math.min(ROOM_KEPT_BYTES, (blocks * bsize) / 10) || copied <= free * SMALL_PART
  }
  const [newest, ...older] = listBackups(dataDir, now)
  if (bytes > 0 && newest && !hasRoom([newest], older)) {
    // No copy is deleted for a new one that would not fit even then.
    keepRoom(dataDir, 0, now, statDisk)
    return false
  }
  for (;;) {
    if (hasRoom(listBackups(dataDir, now))) return true
    if (!letCopyGo(dataDir, now)) return false
  }
}

/** Deletes the copy that is worth least, but never the newest. Answers whether one was deleted. */
export function letCopyGo(dataDir: string, now = Date.now()): boolean {
  const copies = listBackups(dataDir, now)
  return copies.length > 1 && rotateBackups(dataDir, copies.length - 1, now).length > 0
}

function sizeOfAll(files: string[]): number {
  return files.reduce((sum, file) => sum + statSync(file).size, 0)
}

export interface Backups {
  /**
   * To be called after a project was loaded. If it is of another deployment than the newest copy, a copy follows soon.
   */
  projectLoaded(): void
  end(): void
}

/**
 * Makes the copy of a start at once, if it is due, and then looks every 15 minutes whether the copy of the night is.
 * Nothing waits for a copy. `onDamage` is called, possibly several times, when the database is taken to be damaged.
 */
export function scheduleBackups(
  db: Database,
  dataDir: string,
  log: Log,
  onDamage: () => void,
  { now, repeat, later, statDisk } = {
    now: Date.now,
    repeat: setInterval,
    later: setTimeout,
    statDisk: statfsSync,
  },
): Backups {
  const end = new AbortController()
  let copying = false
  let deployed: NodeJS.Timeout | undefined
  let copiedDeployment: string | undefined

  const check = async (kind: 'startup' | 'nightly' | 'deployment') => {
    if (copying) return
    copying = true
    try {
      // While the database is taken to be damaged, so would be its copies.
      if (isSuspect(db)) {
        onDamage()
        return
      }
      if (kind === 'startup') {
        const [newest] = listBackups(dataDir, now())
        copiedDeployment = newest && deploymentIn(newest)
      }
      const deployment = metaGet(db, CURRENT_DEPLOYMENT)
      const isDue =
        (deployment !== undefined && deployment !== copiedDeployment) ||
        (kind !== 'deployment' && backupDue(dataDir, now(), kind))
      if (!keepRoom(dataDir, isDue ? sizeOf(db) : 0, now(), statDisk) && isDue) {
        throw new Error('the disk has no room for another copy')
      }
      if (!isDue) return
      // A start has checked a small database as a whole, but it may run for years after that.
      const isChecked = kind === 'nightly' || isLarge(db)
      const file = await backupRuntimeDb(db, dataDir, now(), { signal: end.signal, isChecked })
      copiedDeployment = deployment
      log('info', `runtime.db ${kind} backup: ${basename(file)}`)
    } catch (error) {
      // Half a copy would fill a full disk, and keep everything else from being written.
      removeUnfinished(dataDir)
      // A copy also fails where the station stops and closes the database meanwhile: that is no news.
      if (!db.open || end.signal.aborted) return
      log('warn', `runtime.db backup failed: ${messageOf(error)}`)
      if (isSuspect(db)) onDamage()
    } finally {
      copying = false
    }
  }
  const projectLoaded = () => {
    deployed ??= later(() => {
      deployed = undefined
      if (copying) projectLoaded()
      else void check('deployment')
    }, DEPLOYED_PAUSE_MS).unref()
  }

  void check('startup')
  const timer = repeat(() => check('nightly'), CHECK_PERIOD_MS).unref()
  return {
    projectLoaded,
    end() {
      clearInterval(timer)
      clearTimeout(deployed)
      end.abort()
    },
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
    // What is left is deleted before the next copy.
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
