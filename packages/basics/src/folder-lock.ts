import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'

const SQLITE_BUSY = 5
/** So long an engine may take to end after it has lost its desktop host. */
const LEFT_ENGINE_MS = 15_000
const RETRY_MS = 100

/**
 * Locks a data folder for this process: two engines would break the audit chain for good, and a recovery would take the
 * database from a running engine. The lock is one of the operating system, which ends with the process in any case.
 * Answers a function that unlocks the folder, or `undefined` when another process has it.
 */
export function lockFolder(folder: string): (() => void) | undefined {
  const lock = new DatabaseSync(join(folder, 'engine.lock'), { timeout: 0 })
  try {
    // A journal file would need room, and a station has to start on a full disk, too.
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
  } catch (error) {
    lock.close()
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return undefined
    throw error
  }
  return () => lock.close()
}

/** Waits for an engine that is about to end, and fails when it goes on running. */
export async function lockFolderSoon(folder: string, limitMs = LEFT_ENGINE_MS): Promise<() => void> {
  const end = performance.now() + limitMs
  for (;;) {
    const unlock = lockFolder(folder)
    if (unlock) return unlock
    if (performance.now() >= end) throw new Error(folderTaken(folder))
    await pause(RETRY_MS)
  }
}

export function folderTaken(folder: string): string {
  return `Another engine already runs on the data folder ${folder}`
}
