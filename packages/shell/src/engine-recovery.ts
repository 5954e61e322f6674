import { copyFile, mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { BackupFile } from '@zelmora/plugin-api'
import { BACKUP_DIR, BACKUP_NAME, moveDurably, RUNTIME_DB_FILE } from '@zelmora/project-schema/node'

/** The main file goes first: without it, the others mean nothing to the engine. */
const DB_FILES = [RUNTIME_DB_FILE, 'runtime.db-wal', 'runtime.db-shm']
/** A whole copy that only has to take its place. */
const RESTORING = 'runtime.db.restoring'

/** The engine's copies of its runtime database, newest first. */
export async function listBackupInfo(dataDir: string): Promise<BackupFile[]> {
  const folder = join(dataDir, BACKUP_DIR)
  const entries = await readdir(folder).catch(() => [])
  // Compared by character code: of one second's copies, the one without a number is the newest.
  const names = entries
    .filter((name) => BACKUP_NAME.test(name))
    .sort()
    .reverse()
  return Promise.all(
    names.map(async (name) => {
      const file = join(folder, name)
      const { size, mtimeMs } = await stat(file)
      return { file, name, size, mtime: mtimeMs }
    }),
  )
}

/**
 * Puts a backup in the place of the runtime database: the newest, or the first that is older than the one named. The
 * database is moved away only once the copy is on the disk. Answers the backup's name.
 */
export async function restoreBackup(dataDir: string, olderThan?: string): Promise<string> {
  const backups = await listBackupInfo(dataDir)
  const backup = backups.find(({ name }) => !olderThan || name < olderThan)
  if (!backup) throw new Error(olderThan ? 'No older backup left to restore' : 'No runtime.db backup found')
  const restoring = join(dataDir, RESTORING)
  const unfinished = `${restoring}.tmp`
  try {
    await copyFile(backup.file, unfinished)
    const handle = await open(unfinished, 'r+')
    await handle.sync().finally(() => handle.close())
    moveDurably(unfinished, restoring)
    await quarantineRuntimeDb(dataDir)
  } catch (error) {
    await rm(unfinished, { force: true })
    await rm(restoring, { force: true })
    throw error
  }
  moveDurably(restoring, join(dataDir, RUNTIME_DB_FILE))
  return backup.name
}

/** The engine makes an empty database at its next start. */
export async function startFresh(dataDir: string): Promise<void> {
  await rm(join(dataDir, RESTORING), { force: true })
  await quarantineRuntimeDb(dataDir)
}

/** Ends what a power cut interrupted, before an engine takes a missing database for an empty station. */
export async function completeRecovery(dataDir: string): Promise<void> {
  const files = await readdir(dataDir)
  if (files.includes(RUNTIME_DB_FILE)) {
    await rm(join(dataDir, RESTORING), { force: true })
    return
  }
  await quarantineRuntimeDb(dataDir)
  if (files.includes(RESTORING)) moveDurably(join(dataDir, RESTORING), join(dataDir, RUNTIME_DB_FILE))
}

/** Moves the database's files into a folder of their own. All of them or, after a failure, none. */
export async function quarantineRuntimeDb(dataDir: string, now = new Date()): Promise<string | undefined> {
  const present = await readdir(dataDir)
  const files = DB_FILES.filter((name) => present.includes(name))
  if (files.length === 0) return undefined
  const folder = await newFolder(join(dataDir, 'quarantine'), now.toISOString().replace(/[:.]/g, '-'))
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
