import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { copyDurably, moveDurably, syncFolder, writeDurably } from '@zelmora/basics/node'
import { sha256 } from '@zelmora/project-schema/node'
import type { Database } from 'better-sqlite3'
import { commitDurably, metaGet, metaSet } from '../runtime-database/runtime-database.ts'
import { deploymentPath, stagingPath } from './deployment-files.ts'

/**
 * A deploy replaces the site file and the passwords before its project has shown that it runs, and a rollback does so
 * with the site file. If either is interrupted, the files have to fit the old project again. So before anything is
 * replaced, the files are copied and noted in the runtime database. The transaction that makes the package the current
 * one also removes the note. A note that is found at a start therefore tells of a deploy that did not get there, and
 * its files are put back.
 */
const NOTE = 'unfinishedDeploy'

interface DeployNote {
  /** The name of the new package; a return to an earlier one has none. */
  file?: string | undefined
  replaced: { path: string; existed: boolean; digest?: string | undefined }[]
}

export interface ReplacedFile {
  path: string
  /**
   * The text that the file is going to hold, for a file that people write to as well: an undo leaves what they wrote.
   * `null`: the file is going to be missing.
   */
  text?: string | null
}

export function noteDeploy(
  db: Database,
  dataDir: string,
  file: string | undefined,
  files: readonly ReplacedFile[],
): void {
  // An older note is carried out first, since its copies are about to be overwritten.
  undoInterruptedDeploy(db, dataDir)
  // An older note that could not be carried out must not be taken for one on the new copies.
  forgetDeployNote(db)
  const replaced = files.map(({ path, text }) => {
    const existed = existsSync(path)
    // An empty copy stands for a file that did not exist: without any copy, the undo would have nothing to do.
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

/** Removes the copies of the files, once they are no longer needed. */
export function dropCopies(files: readonly ReplacedFile[]): void {
  for (const { path } of files) rmSync(copyOf(path), { force: true })
}

/**
 * Puts back the files that an interrupted deploy has replaced, and answers whether there was such a deploy. The undo
 * itself can be interrupted and run again: on a full disk the note may stay after it, and by then somebody may have
 * changed the files. The deploy's package is left among the staged ones, which the start removes.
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
    // Renaming a file needs no room on a full disk.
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

/** Removes the note at the start, which has to go on even where a full disk keeps the note. */
export function dismissDeployNote(db: Database): void {
  try {
    forgetDeployNote(db)
  } catch {
    // The note stays. Without the copies, it does not change the files any more.
  }
}

function copyOf(path: string): string {
  return `${path}.before-deploy`
}
