import {
  copyFile,
  link,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  statfs,
  writeFile,
} from 'node:fs/promises'
import { join } from 'node:path'
import {
  BACKUP_DIR,
  backupsAmong,
  DEPLOYMENTS_DIR,
  deploymentIn,
  FRESH_START_FILE,
  moveDurably,
  RUNTIME_DB_FILE,
  writePrivateFile,
} from '@zelmora/basics/node'
import type { BackupFile, DeployedProject, Restored } from '@zelmora/plugin-api'
import { peekPackageName } from '@zelmora/project-schema'

/** The main file is moved first: without it, the others mean nothing to the engine. */
const DB_FILES = [RUNTIME_DB_FILE, 'runtime.db-wal', 'runtime.db-shm']
const QUARANTINE_DIR = 'quarantine'
/** So many old databases are kept: the station's own, and all seven copies that may be tried in its place. */
const KEPT_DATABASES = 8
/** The name of a backup's whole copy until it takes the place of the database. */
const RESTORING = 'runtime.db.restoring'
/** What a copy is called until it is whole. */
const UNFINISHED = `${RESTORING}.tmp`
/** What a restore has changed, until an engine runs with it: after a power cut, people are to be told all the same. */
const RESTORED = 'runtime.db.restored.json'
/**
 * A file that only takes room. A recovery deletes it: on a full disk there would be none for the folder of the old
 * database, nor for the first changes of the new one.
 */
const SPARE_ROOM = 'spare-room'
const SPARE_ROOM_BYTES = 2 ** 20

/**
 * The engine's copies of its runtime database, in the order in which they are restored: the newest first, but all those
 * without a project last. With `after`, only those that come after the copy of that name.
 */
export async function listBackupInfo(dataDir: string, after?: string): Promise<BackupFile[]> {
  const folder = join(dataDir, BACKUP_DIR)
  const names = backupsAmong(await readdir(folder).catch(() => []), Date.now())
  const backups: BackupFile[] = []
  for (const name of names) {
    const file = join(folder, name)
    const { size, mtimeMs } = await stat(file)
    backups.push({ file, name, size, mtime: mtimeMs, project: await projectIn(dataDir, file) })
  }
  const order = [...backups.filter(({ project }) => project), ...backups.filter(({ project }) => !project)]
  return order.slice(order.findIndex(({ name }) => name === after) + 1)
}

/** The project that the station runs with this database. */
async function projectIn(dataDir: string, database: string): Promise<DeployedProject | undefined> {
  const deployment = deploymentIn(database)
  return deployment === undefined ? undefined : deployedProject(dataDir, deployment)
}

async function deployedProject(dataDir: string, file: string): Promise<DeployedProject | undefined> {
  const path = join(dataDir, DEPLOYMENTS_DIR, file)
  try {
    const { mtime } = await stat(path)
    return { file, name: peekPackageName(await readFile(path)) ?? file, deployedAt: mtime.toISOString() }
  } catch {
    return undefined
  }
}

/**
 * The project that a station ran last, where the database is too damaged to tell. A backup follows each deploy and
 * rollback, but not at once, and on a full disk not at all: a package that is newer than the newest backup ran last.
 */
async function lastProject(dataDir: string): Promise<DeployedProject | undefined> {
  const names = await readdir(join(dataDir, DEPLOYMENTS_DIR)).catch(() => [])
  const newest = names
    .filter((name) => name.endsWith('.zmproj'))
    .sort()
    .at(-1)
  const deployed = newest === undefined ? undefined : await deployedProject(dataDir, newest)
  const [copy] = await listBackupInfo(dataDir)
  const isInCopy = copy?.project && (!deployed || copy.mtime >= Date.parse(deployed.deployedAt))
  return isInCopy ? copy.project : deployed
}

/**
 * Puts a backup in the place of the runtime database: the first, or with `after` the one that follows it. The database
 * is moved away only once the copy is on the disk.
 */
export async function restoreBackup(dataDir: string, after?: string): Promise<Restored> {
  const [backup] = await listBackupInfo(dataDir, after)
  if (!backup) throw new Error(after ? 'No older backup left to restore' : 'No runtime.db backup found')
  const restoring = join(dataDir, RESTORING)
  let damaged: string | undefined
  try {
    await rm(restoring, { force: true })
    await copyWhole(backup.file, dataDir).catch(async (error) => {
      if (!isFull(error)) throw error
      // The backup itself becomes the database, which needs no room.
      await link(backup.file, restoring)
    })
    damaged = await quarantineRuntimeDb(dataDir)
  } catch (error) {
    await rm(restoring, { force: true })
    throw error
  }
  await putInPlace(dataDir)
  const before =
    (damaged && (await projectIn(dataDir, join(damaged, RUNTIME_DB_FILE)))) || (await lastProject(dataDir))
  return { backup: backup.name, before, now: backup.project, replaced: damaged }
}

/** Notes a restore, or that nothing of it is left to do. */
export async function noteRestored(dataDir: string, restored: Restored | undefined): Promise<void> {
  const file = join(dataDir, RESTORED)
  if (restored) writePrivateFile(file, JSON.stringify(restored))
  else await rm(file, { force: true })
}

export async function notedRestore(dataDir: string): Promise<Restored | undefined> {
  try {
    return JSON.parse(await readFile(join(dataDir, RESTORED), 'utf8'))
  } catch {
    return undefined
  }
}

/** Leaves nothing where it fails. */
async function copyWhole(from: string, dataDir: string): Promise<void> {
  const unfinished = join(dataDir, UNFINISHED)
  try {
    await copyFile(from, unfinished)
    const handle = await open(unfinished, 'r+')
    await handle.sync().finally(() => handle.close())
    moveDurably(unfinished, join(dataDir, RESTORING))
  } catch (error) {
    await rm(unfinished, { force: true })
    throw error
  }
}

function isFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')
}

/**
 * Makes the restored copy the database. Where that is a backup itself, it is no backup any more: the engine would write
 * to both.
 */
async function putInPlace(dataDir: string): Promise<void> {
  const restoring = join(dataDir, RESTORING)
  const { ino, nlink } = await stat(restoring, { bigint: true })
  if (nlink > 1n) {
    const folder = join(dataDir, BACKUP_DIR)
    for (const name of await readdir(folder)) {
      const file = join(folder, name)
      if ((await stat(file, { bigint: true })).ino === ino) await rm(file)
    }
  }
  moveDurably(restoring, join(dataDir, RUNTIME_DB_FILE))
}

/** Moves the database away, and lets the engine make an empty one, as it does for no database that was lost. */
export async function startFresh(dataDir: string): Promise<void> {
  await rm(join(dataDir, RESTORING), { force: true })
  await writeFile(join(dataDir, FRESH_START_FILE), '')
  await quarantineRuntimeDb(dataDir)
}

/** Keeps room for a recovery, as long as the disk has plenty. To be called once an engine runs. */
export async function keepSpareRoom(dataDir: string): Promise<void> {
  const file = join(dataDir, SPARE_ROOM)
  const present = await stat(file).catch(() => undefined)
  if (present?.size === SPARE_ROOM_BYTES) return
  const { bavail, bsize } = await statfs(dataDir)
  if (bavail * bsize > SPARE_ROOM_BYTES * 10) await writeFile(file, Buffer.alloc(SPARE_ROOM_BYTES))
}

/**
 * Completes a recovery that a power cut interrupted. Has to run before an engine starts, which would take the database
 * for lost.
 */
export async function completeRecovery(dataDir: string): Promise<void> {
  await pruneQuarantine(dataDir)
  await rm(join(dataDir, UNFINISHED), { force: true })
  const files = await readdir(dataDir)
  if (files.includes(RUNTIME_DB_FILE)) {
    await rm(join(dataDir, RESTORING), { force: true })
    return
  }
  await quarantineRuntimeDb(dataDir)
  if (files.includes(RESTORING)) await putInPlace(dataDir)
}

/** Moves the database's files into a folder of their own. All of them or, after a failure, none. */
export async function quarantineRuntimeDb(dataDir: string, now = new Date()): Promise<string | undefined> {
  const present = await readdir(dataDir)
  const files = DB_FILES.filter((name) => present.includes(name))
  if (files.length === 0) return undefined
  await rm(join(dataDir, SPARE_ROOM), { force: true })
  const folder = await newFolder(join(dataDir, QUARANTINE_DIR), now.toISOString().replace(/[:.]/g, '-'))
  const moved: string[] = []
  try {
    for (const name of files) {
      moveDurably(join(dataDir, name), join(folder, name))
      moved.push(name)
    }
  } catch (error) {
    for (const name of moved.reverse()) await rename(join(folder, name), join(dataDir, name))
    throw error
  }
  return folder
}

/**
 * Removes the oldest databases, which would fill a small disk. Failing to do so must not keep the engine from starting.
 */
async function pruneQuarantine(dataDir: string): Promise<void> {
  const folder = join(dataDir, QUARANTINE_DIR)
  const names = await readdir(folder).catch(() => [])
  for (const name of names.sort().slice(0, -KEPT_DATABASES)) {
    await rm(join(folder, name), { recursive: true, force: true }).catch(() => {})
  }
}

async function newFolder(parent: string, name: string): Promise<string> {
  await mkdir(parent, { recursive: true })
  for (let number = 0; ; number += 1) {
    const folder = join(parent, number === 0 ? name : `${name}-${number}`)
    try {
      await mkdir(folder)
      return folder
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
