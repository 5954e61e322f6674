import { randomUUID } from 'node:crypto'
import type { Stats } from 'node:fs'
import { lstat, mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import * as z from 'zod'
import type { Project } from '../records/project.ts'
import { PROJECT_LIST_ENTRIES } from '../records/project-lists.ts'
import { projectAssetFiles, projectToFiles } from './project-files.ts'

/**
 * The folder of the journal, by which a save survives an interruption at any point. A save stages the whole new version
 * there, marks it as complete with a plan file, and only then moves folders and files into place. The next save drops a
 * staging without a plan, and finishes one with a plan.
 */
export const SAVE_JOURNAL = '.zm-save'

/** Folders that are replaced whole, so that the files of removed items disappear. */
export const MANAGED_DIRS = PROJECT_LIST_ENTRIES.flatMap(([, { folder, optional }]) =>
  folder && !optional ? [folder] : [],
)
/** This folder is replaced as a whole only when the project holds the bytes of all its assets. */
export const ASSETS_DIR = 'assets'

const managedDirs = z.array(z.enum([...MANAGED_DIRS, ASSETS_DIR]))

/** A path in a plan must not lead outside the project folder, which may have been copied from anywhere. */
const pathInFolder = z
  .string()
  .refine((path) => !/[\\:\0]/.test(path) && path.split('/').every((name) => !['', '.', '..'].includes(name)))

const Plan = z.object({
  v: z.literal(1),
  /** Managed folders that the new version has. */
  dirs: managedDirs,
  /** Managed folders that it no longer has. */
  drop: managedDirs,
  /** Files that are replaced one by one, project.json last. */
  files: z.array(pathInFolder),
})
type Plan = z.infer<typeof Plan>

interface SaveOptions {
  /** Awaited after "staged", "committed", "swapped:<folder or path>" and "done". */
  onStep?: ((step: string) => Promise<void>) | undefined
}

/** The last save asked for in each folder. */
const lastSaves = new Map<string, Promise<void>>()

/** Saves a project document as a folder of files. Saves of one folder run one after another. */
export function saveProjectFolder(dir: string, project: Project, options: SaveOptions = {}): Promise<void> {
  const key = resolve(dir)
  const save = (lastSaves.get(key) ?? Promise.resolve()).then(() => saveNow(dir, project, options))
  const ended = save
    .catch(() => {})
    .then(() => {
      if (lastSaves.get(key) === ended) lastSaves.delete(key)
    })
  lastSaves.set(key, ended)
  return save
}

async function saveNow(dir: string, project: Project, { onStep }: SaveOptions): Promise<void> {
  const files = new Map<string, string | Uint8Array>([
    ...projectToFiles(project),
    ...projectAssetFiles(project),
  ])
  const token = randomUUID()
  try {
    await stage(dir, files, planFor(project, [...files.keys()]), token, onStep)
  } catch (error) {
    await dropOwnStaging(dir, token)
    throw saveError(dir, error, 'stage')
  }
  await onStep?.('committed')
  try {
    await finishOrDropSave(dir, { onStep })
  } catch (error) {
    throw saveError(dir, error, 'swap')
  }
  await onStep?.('done')
}

function planFor(project: Project, paths: string[]): Plan {
  const hasAllAssets = (project.assets ?? []).every((asset) => asset.data !== undefined)
  const managed = hasAllAssets ? [...MANAGED_DIRS, ASSETS_DIR] : MANAGED_DIRS
  const isIn = (path: string, folder: string): boolean => path.startsWith(`${folder}/`)
  const isUsed = (folder: string): boolean => paths.some((path) => isIn(path, folder))
  const single = paths.filter(
    (path) => path !== 'project.json' && !managed.some((folder) => isIn(path, folder)),
  )
  return {
    v: 1,
    dirs: managed.filter(isUsed),
    drop: managed.filter((folder) => !isUsed(folder)),
    files: [...single, 'project.json'],
  }
}

async function stage(
  dir: string,
  files: ReadonlyMap<string, string | Uint8Array>,
  plan: Plan,
  token: string,
  onStep: SaveOptions['onStep'],
): Promise<void> {
  const journal = join(dir, SAVE_JOURNAL)
  const staged = join(journal, 'new')
  const planFile = join(journal, 'plan.json')
  await mkdir(dir, { recursive: true })
  await finishOrDropSave(dir)
  await mkdir(staged, { recursive: true })
  await writeDurable(join(journal, 'stage'), token)
  for (const [path, content] of files) await writeDurable(join(staged, path), content)
  await onStep?.('staged')
  await checkToken(dir, token)

  // The plan must never be on the disk without the files that it names, so the folders that lead to them are flushed
  // first.
  for (const folder of foldersOf([...files.keys()])) await syncDir(join(staged, folder))
  await syncDir(journal)
  await syncDir(dir)
  await writeDurable(`${planFile}.tmp`, JSON.stringify(plan))
  await renamePatiently(`${planFile}.tmp`, planFile)
  await syncDir(journal)
  try {
    await checkToken(dir, token)
  } catch (error) {
    await rm(planFile, { force: true })
    throw error
  }
}

/** The folders that hold these files, each before the one that it lies in. */
function foldersOf(paths: readonly string[]): string[] {
  return [...new Set(paths.map((path) => dirname(path)))].sort().reverse()
}

async function holdsToken(dir: string, token: string): Promise<boolean> {
  const stageFile = join(dir, SAVE_JOURNAL, 'stage')
  return (await readFile(stageFile, 'utf8').catch(() => null)) === token
}

async function checkToken(dir: string, token: string): Promise<void> {
  if (await holdsToken(dir, token)) return
  throw new Error('the staged copy was removed by another program while it was being written')
}

/**
 * Drops a staging that this save has made. A journal with a plan, or of another program, may hold the only copy of live
 * folders.
 */
async function dropOwnStaging(dir: string, token: string): Promise<void> {
  const journal = join(dir, SAVE_JOURNAL)
  try {
    if ((await exists(join(journal, 'plan.json'))) || !(await holdsToken(dir, token))) return
    await rm(journal, { recursive: true, force: true })
  } catch {
    // The next save drops the staging.
  }
}

/**
 * Finishes the save that has left a journal, wherever it has stopped. Each step passes over what an earlier run of the
 * same plan has done.
 */
export async function finishOrDropSave(
  dir: string,
  { onStep }: SaveOptions = {},
): Promise<'none' | 'dropped' | 'finished'> {
  const journal = join(dir, SAVE_JOURNAL)
  if (!(await exists(journal))) return 'none'
  const plan = await readPlan(journal)
  if (!plan || (await leadsElsewhere(journal, plan))) {
    await rm(journal, { recursive: true, force: true })
    return 'dropped'
  }
  await mkdir(join(journal, 'old'), { recursive: true })
  for (const folder of plan.dirs) {
    const staged = join(journal, 'new', folder)
    if (!(await exists(staged))) continue
    await moveAside(dir, folder)
    await renamePatiently(staged, join(dir, folder))
    await onStep?.(`swapped:${folder}`)
  }
  for (const folder of plan.drop) {
    if (await moveAside(dir, folder)) await onStep?.(`swapped:${folder}`)
  }
  for (const path of plan.files) {
    const staged = join(journal, 'new', path)
    if (!(await exists(staged))) continue
    await mkdir(dirname(join(dir, path)), { recursive: true })
    await renamePatiently(staged, join(dir, path))
    await onStep?.(`swapped:${path}`)
  }
  for (const folder of foldersOf(plan.files)) await syncDir(join(dir, folder))
  // The plan is removed first: if this is interrupted, the rest of the journal then moves nothing any more.
  await rm(join(journal, 'plan.json'), { force: true })
  await rm(journal, { recursive: true, force: true })
  await syncDir(dir)
  return 'finished'
}

/**
 * The plan of a journal; `null` when its staging was never completed. Fails for a plan that exists but cannot be read
 * now.
 */
async function readPlan(journal: string): Promise<Plan | null> {
  let text: string
  try {
    text = await readFile(join(journal, 'plan.json'), 'utf8')
  } catch (error) {
    if (['ENOENT', 'ENOTDIR', 'EISDIR'].includes(codeOf(error))) return null
    throw error
  }
  try {
    return Plan.parse(JSON.parse(text))
  } catch {
    return null
  }
}

/** Whether a link in the journal leads out of it: its plan would then move in files that belong to another folder. */
async function leadsElsewhere(journal: string, { dirs, files }: Plan): Promise<boolean> {
  const folders = new Set(['', 'old'])
  for (const path of [...dirs, ...foldersOf(files)]) {
    for (let folder = join('new', path); folder !== '.'; folder = dirname(folder)) folders.add(folder)
  }
  for (const folder of folders) {
    const entry = await entryAt(join(journal, folder))
    if (entry?.isSymbolicLink()) return true
  }
  return false
}

/** Moves a live folder into the journal; false when there is none. */
async function moveAside(dir: string, folder: string): Promise<boolean> {
  const live = join(dir, folder)
  if (!(await exists(live))) return false
  const aside = join(dir, SAVE_JOURNAL, 'old', folder)
  await renamePatiently(live, (await exists(aside)) ? `${aside}.${Date.now()}` : aside)
  return true
}

/** Whether there is an entry of that name, even if it is a link that leads nowhere. */
async function exists(path: string): Promise<boolean> {
  return (await entryAt(path)) !== undefined
}

async function entryAt(path: string): Promise<Stats | undefined> {
  try {
    return await lstat(path)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}

async function writeDurable(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const file = await open(path, 'w')
  try {
    await file.writeFile(content)
    await file.sync()
  } finally {
    await file.close()
  }
}

/** Flushes the names in a folder. Not every file system can, so that failures do not count. */
async function syncDir(path: string): Promise<void> {
  if (process.platform === 'win32') return
  try {
    const folder = await open(path, 'r')
    await folder.sync().finally(() => folder.close())
  } catch {
    // Not every file system can do this.
  }
}

/** On Windows a virus scanner or an open window may hold a folder for a moment: 8 more tries within about 3 seconds. */
async function renamePatiently(from: string, to: string): Promise<void> {
  for (let failures = 0; ; failures += 1) {
    try {
      return await rename(from, to)
    } catch (error) {
      const isHeld = process.platform === 'win32' && ['EPERM', 'EBUSY', 'EACCES'].includes(codeOf(error))
      if (!isHeld || failures === 8) throw error
      await new Promise((resume) => setTimeout(resume, 25 * 2 ** Math.min(failures, 5)))
    }
  }
}

function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? ''
}

function saveError(dir: string, cause: unknown, phase: 'stage' | 'swap'): Error {
  const code = codeOf(cause)
  const reason = ['EACCES', 'EPERM', 'EROFS'].includes(code)
    ? `the folder is read-only or you do not have permission to write there (${code})`
    : (cause as Error).message
  const message =
    phase === 'stage'
      ? `Cannot save the project to "${dir}": ${reason}. Nothing was changed.`
      : `The save to "${dir}" could not finish: ${reason}. The new version is complete in ${SAVE_JOURNAL}/ and is finished the next time the project is opened or saved.`
  return new Error(message, { cause })
}
