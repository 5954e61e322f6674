import { chmodSync, existsSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { isRecord } from './json.ts'

/** Names of files and folders in a station's data folder, as far as the desktop host has to know them. */

export const RUNTIME_DB_FILE = 'runtime.db'
/** An empty file: it says that the station is to start without its database, which was moved away on purpose. */
export const FRESH_START_FILE = 'fresh-start'
/** The entry of the database's table "meta" that names the running package. */
export const CURRENT_DEPLOYMENT = 'currentDeployment'
/** The folder of the packages. */
export const DEPLOYMENTS_DIR = 'deployments'
/** The folder of the database's copies. */
export const BACKUP_DIR = 'backups'
/** "runtime-<date>-<time>.db" in local time, with "-1", "-2" … before the ending for more copies of one second. */
const BACKUP_NAME = /^runtime-(\d{4})(\d\d)(\d\d)-(\d\d)(\d\d)(\d\d)(?:-\d+)?\.db$/

/** When a copy was made, by its name. */
export function backupTime(name: string): number {
  const [year, month, day, hour, minute, second] = BACKUP_NAME.exec(name)!.slice(1).map(Number)
  return new Date(year!, month! - 1, day, hour, minute, second).getTime()
}

/**
 * The copies among these files, the newest first. Names from the future come from a time when the clock was wrong, and
 * are last. Names are compared by character code: of the copies of one second, the one without a number is the newest.
 */
export function backupsAmong(names: readonly string[], now: number): string[] {
  const copies = names
    .filter((name) => BACKUP_NAME.test(name))
    .sort()
    .reverse()
  const isReal = (name: string) => backupTime(name) <= now
  return [...copies.filter(isReal), ...copies.filter((name) => !isReal(name))]
}

/**
 * The file name of the package that a station with this runtime database runs; `undefined` when the database cannot be
 * read.
 */
export function deploymentIn(database: string): string | undefined {
  const file = pathToFileURL(database)
  // A whole copy has no write-ahead log. Opened normally, SQLite would make one beside it.
  if (!existsSync(`${database}-wal`)) file.search = 'immutable=1'
  try {
    const db = new DatabaseSync(file, { readOnly: true })
    try {
      const current = db.prepare('SELECT v FROM meta WHERE k = ?').get(CURRENT_DEPLOYMENT)
      return current && String(current.v)
    } finally {
      db.close()
    }
  } catch {
    return undefined
  }
}

/**
 * Makes the folder where it is missing, and closes it to the other users of the machine. Answers `false` when it stays
 * open to them, since it belongs to somebody else. A folder that is open only to its group was opened on purpose, for a
 * service or a backup.
 */
export function makeDataFolder(dataDir: string): boolean {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  // Windows has no such modes. A folder there gets the rights of the one around it.
  if (process.platform === 'win32' || (statSync(dataDir).mode & 0o007) === 0) return true
  try {
    chmodSync(dataDir, 0o700)
    return true
  } catch {
    return false
  }
}

export const SEAL_FILE = 'seal-key.json'
export const SECRETS_FILE = 'secrets.json'
/** The length of the data key, which protects both files. */
export const DATA_KEY_BYTES = 32

export const KEYCHAIN_UNAVAILABLE =
  "The OS keychain could not unlock this station's keys. Passwords are not available until it does. " +
  'Reset only if the keychain was replaced.'
export const FILE_KEY_WARNING = 'No OS keychain: the private key is protected only by file permissions.'

/** Whether the folder holds something that only an existing data key opens: a new one must not take its place. */
export function sealedUnderAKey(dataDir: string): boolean {
  return (
    holds(join(dataDir, SEAL_FILE), ({ wrapped }) => Boolean(wrapped)) ||
    holds(join(dataDir, SECRETS_FILE), ({ v }) => v === 2)
  )
}

function holds(file: string, isSealed: (content: Record<string, unknown>) => boolean): boolean {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    // A file that cannot be read now may well be sealed.
    return (error as NodeJS.ErrnoException).code !== 'ENOENT'
  }
  try {
    const content: unknown = JSON.parse(text)
    return isRecord(content) && isSealed(content)
  } catch {
    return false
  }
}
