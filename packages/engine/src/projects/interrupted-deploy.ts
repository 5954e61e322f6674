import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { copyDurably, moveDurably, sha256, syncFolder, writeDurably } from '@zelmora/project-schema/node'
import type { Database } from 'better-sqlite3'
import { commitDurably, metaGet, metaSet } from '../runtime-database/runtime-database.ts'
import { deploymentPath, stagingPath } from './deployment-files.ts'

/**
 * A deploy replaces the site file and the passwords before its project has shown that it runs, and so does a rollback
 * with the site file. What belongs together must stay so, whatever ends them: before they replace anything, they copy
 * the files and note them in the runtime database. The note goes in the very transaction that makes the package the
 * current one. Where a note is found, they did not get there, and the files are put back.
 */
const NOTE = 'unfinishedDeploy'

interface DeployNote {
  /** The name of the new package; a return to an earlier one has none. */
  file?: string | undefined
  replaced: { path: string; existed: boolean; digest?: string | undefined }[]
}

export interface ReplacedFile {
  path: string
  /** What it is going to hold, where people write to the file, too: an undo leaves what they wrote. `null`: nothing. */
  text?: string | null
}

export function noteDeploy(
  db: Database,
  dataDir: string,
  file: string | undefined,
  files: readonly ReplacedFile[],
): void {
  // Its copies would be lost.
  undoInterruptedDeploy(db, dataDir)
  // The new copies are not those of an older note.
  forgetDeployNote(db)
  const replaced = files.map(({ path, text }) => {
    const existed = existsSync(path)
    // An empty one stands for the file that was not there: without a copy, nothing is left to undo.
    if (existed) copyDurably(path, copyOf(path))
    else {
      mkdirSync(dirname(path), { recursive: true })
      writeDurably(copyOf(path), '')
    }
    return { path, existed, digest: text === undefined ? undefined : sha256(text ?? '') }
  })
  const note: DeployNote = { file, replaced }
  commitDurably(db, () => metaSet(db, NOTE, JSON.stringify(note)))
}

/** To be called in the transaction that makes the package the current one. */
export function forgetDeployNote(db: Database): void {
  db.prepare('DELETE FROM meta WHERE k = ?').run(NOTE)
}

/** Removes the copies once they are of no use. */
export function dropCopies(files: readonly ReplacedFile[]): void {
  for (const { path } of files) rmSync(copyOf(path), { force: true })
}

/**
 * Puts back what a deploy replaced that did not come to its end, and answers whether there was one. It can itself be
 * interrupted and run again: on a full disk the note may outlive it, and by then the files may be somebody's own. Its
 * package is left among the staged ones, which the start removes.
 */
export function undoInterruptedDeploy(db: Database, dataDir: string): boolean {
  const text = metaGet(db, NOTE)
  if (text === undefined) return false
  const { file, replaced }: DeployNote = JSON.parse(text)
  for (const { digest, existed, path } of replaced) {
    const copy = copyOf(path)
    if (!existsSync(copy)) continue
    const isSomebodys = digest !== undefined && existsSync(path) && sha256(readFileSync(path)) !== digest
    if (isSomebodys) rmSync(copy)
    // A renaming needs no room on a full disk.
    else if (existed) moveDurably(copy, path)
    else {
      rmSync(path, { force: true })
      syncFolder(dirname(path))
      rmSync(copy)
    }
  }
  const stored = file && deploymentPath(dataDir, file)
  if (stored && existsSync(stored)) renameSync(stored, stagingPath(dataDir, file))
  dismissDeployNote(db)
  return true
}

/** For the start, which has to go on where a full disk keeps the note. */
export function dismissDeployNote(db: Database): void {
  try {
    forgetDeployNote(db)
  } catch {
    // Without its copies, it changes nothing more in the files.
  }
}

function copyOf(path: string): string {
  return `${path}.before-deploy`
}
