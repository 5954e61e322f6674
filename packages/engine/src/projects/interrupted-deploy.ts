import { existsSync, renameSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { copyDurably, moveDurably, syncFolder } from '@zelmora/project-schema/node'
import type { Database } from 'better-sqlite3'
import { commitDurably, metaGet, metaSet } from '../runtime-database/runtime-database.ts'
import { deploymentPath, stagingPath } from './deployment-files.ts'

/**
 * A deploy replaces the site file and the passwords before its project has shown that it runs. What belongs together
 * must stay so, whatever ends the deploy: before it replaces anything, it copies the files and notes them in the
 * runtime database. The note goes in the very transaction that makes the new package the current one. Where a note is
 * found, the deploy did not get there, and the files are put back.
 */
const NOTE = 'unfinishedDeploy'

interface DeployNote {
  /** The name of the new package. */
  file: string
  replaced: { path: string; existed: boolean }[]
}

export function noteDeploy(db: Database, dataDir: string, file: string, paths: readonly string[]): void {
  // Its copies would be lost.
  undoInterruptedDeploy(db, dataDir)
  const replaced = paths.map((path) => {
    const existed = existsSync(path)
    if (existed) copyDurably(path, copyOf(path))
    return { path, existed }
  })
  const note: DeployNote = { file, replaced }
  commitDurably(db, () => metaSet(db, NOTE, JSON.stringify(note)))
}

/** To be called in the transaction that makes the package the current one. */
export function forgetDeployNote(db: Database): void {
  db.prepare('DELETE FROM meta WHERE k = ?').run(NOTE)
}

/** Removes the copies once they are of no use. */
export function dropCopies(paths: readonly string[]): void {
  for (const path of paths) rmSync(copyOf(path), { force: true })
}

/**
 * Puts back what a deploy replaced that did not come to its end, and answers whether there was one. It can itself be
 * interrupted and run again. Its package is left among the staged ones, which the start removes.
 */
export function undoInterruptedDeploy(db: Database, dataDir: string): boolean {
  const text = metaGet(db, NOTE)
  if (text === undefined) return false
  const { file, replaced }: DeployNote = JSON.parse(text)
  for (const { path, existed } of replaced) {
    if (!existed) {
      rmSync(path, { force: true })
      syncFolder(dirname(path))
    } else if (existsSync(copyOf(path))) {
      // A renaming needs no room on a full disk.
      moveDurably(copyOf(path), path)
    }
  }
  const stored = deploymentPath(dataDir, file)
  if (existsSync(stored)) renameSync(stored, stagingPath(dataDir, file))
  forgetDeployNote(db)
  return true
}

function copyOf(path: string): string {
  return `${path}.before-deploy`
}
