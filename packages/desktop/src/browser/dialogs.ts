import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { copyFile, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, parse } from 'node:path'
import type { DialogOptions, FileFilter } from '../platform.ts'
import type { DevtoolsPipe } from './devtools-pipe.ts'

const MAKE_INPUT = `Object.assign(document.createElement('input'), { type: 'file' })`
const CHOOSE = `function (accept) {
  this.accept = accept
  return new Promise((resolve) => {
    this.onchange = () => resolve(this.files[0])
    this.oncancel = () => resolve(null)
    this.click()
  })
}`

/** The system's own dialog, as a file field of the page opens it. */
export async function chooseFileInPage(
  pipe: DevtoolsPipe,
  session: string,
  extensions: string[],
): Promise<string | null> {
  // The page holds no other reference to the field; without one it may vanish under the open dialog.
  const { result: input } = await pipe.send('Runtime.evaluate', { expression: MAKE_INPUT }, session)
  const { objectId } = input as { objectId: string }
  try {
    const { result } = await pipe.send(
      'Runtime.callFunctionOn',
      {
        objectId,
        functionDeclaration: CHOOSE,
        arguments: [{ value: extensions.map((extension) => `.${extension}`).join(',') }],
        userGesture: true,
        awaitPromise: true,
      },
      session,
    )
    const file = result as { objectId?: string }
    if (!file.objectId) return null
    const { path } = await pipe.send('DOM.getFileInfo', { objectId: file.objectId }, session)
    return String(path)
  } finally {
    pipe.send('Runtime.releaseObject', { objectId }, session).catch(() => {})
  }
}

/** Opens the dialog of a helper program; answers `undefined` where there is none. `end` closes the dialog. */
export async function chooseOpenPath(
  { title, filters = [] }: DialogOptions,
  end?: AbortSignal,
): Promise<string | null | undefined> {
  const folder = `${await downloadFolder()}/`
  const shown = [...filters, { name: 'All files', extensions: [] }]
  return askProgram({ title, start: folder, filters: shown }, OPEN, end)
}

/**
 * Opens the dialog of a helper program. Where there is none, answers a free name in the user's download folder. `end`
 * closes the dialog.
 */
export async function chooseSavePath(
  { title, defaultName = '', filters = [] }: DialogOptions,
  end?: AbortSignal,
): Promise<string | null> {
  const start = join(await downloadFolder(), parse(defaultName).base)
  const path = await askProgram({ title, start, filters }, SAVE, end)
  return path === undefined ? freePath(start) : path
}

const OPEN = { zenity: [], kdialog: '--getopenfilename' }
const SAVE = { zenity: ['--save', '--confirm-overwrite'], kdialog: '--getsavefilename' }

async function askProgram(
  { title, start, filters }: { title: string; start: string; filters: FileFilter[] },
  kind: { zenity: string[]; kdialog: string },
  end: AbortSignal | undefined,
): Promise<string | null | undefined> {
  const patterns = filters.map(({ name, extensions }) => ({ name, pattern: patternOf(extensions) }))
  const programs: [string, string[]][] = [
    [
      'zenity',
      [
        '--file-selection',
        ...kind.zenity,
        `--title=${title}`,
        `--filename=${start}`,
        ...patterns.map(({ name, pattern }) => `--file-filter=${name} | ${pattern}`),
      ],
    ],
    [
      'kdialog',
      [
        '--title',
        title,
        kind.kdialog,
        start,
        patterns.map(({ name, pattern }) => `${pattern}|${name}`).join('\n'),
      ],
    ],
  ]
  for (const [program, args] of programs) {
    const answer = await ask('setpriv', [...END_WITH_PARENT, program, ...args], end)
    if (answer !== undefined) return answer
  }
}

/** A pattern for both small and capital letters, which the helper programs tell apart. */
function patternOf(extensions: string[]): string {
  if (extensions.length === 0) return '*'
  return extensions.flatMap((extension) => [`*.${extension}`, `*.${extension.toUpperCase()}`]).join(' ')
}

/** On a kiosk, a dialog that outlives the application would open the disk to everyone. */
const END_WITH_PARENT = ['--pdeathsig', 'KILL']
/** The exit code of a program that could not find the one it was to start. */
const NOT_FOUND = 127

/** The chosen path, `null` when the dialog was cancelled, or `undefined` when there is no such program. */
function ask(program: string, args: string[], end?: AbortSignal): Promise<string | null | undefined> {
  return new Promise((resolve) => {
    execFile(program, args, { ...(end && { signal: end }) }, (error, output) => {
      if (error?.code === 'ENOENT' || error?.code === NOT_FOUND) resolve(undefined)
      else resolve(error ? null : output.replace(/\r?\n$/, '') || null)
    })
  })
}

async function downloadFolder(): Promise<string> {
  const folder = (await ask('xdg-user-dir', ['DOWNLOAD'])) ?? join(homedir(), 'Downloads')
  return existsSync(folder) ? folder : homedir()
}

function freePath(path: string): string {
  const { dir, name, ext } = parse(path)
  let free = path
  for (let number = 2; existsSync(free); number += 1) free = join(dir, `${name} (${number})${ext}`)
  return free
}

/** Takes what the page downloads into the given folder, and then moves it to its place. */
export async function receiveDownloads(
  pipe: DevtoolsPipe,
  folder: string,
  savePathFor: (name: string) => Promise<string | null>,
): Promise<void> {
  // Nobody needs the downloads that an earlier run has left there.
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  const names = new Map<unknown, string>()
  let last = Promise.resolve()
  pipe.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => {
    names.set(guid, String(suggestedFilename))
  })
  pipe.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state === 'inProgress') return
    const name = names.get(guid)
    names.delete(guid)
    if (state !== 'completed' || !name) return
    // Downloads are delivered one after the other: a name that is free for one must not be given to the next.
    last = last.then(() => deliver(join(folder, String(guid)), name))
  })
  await pipe.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  })

  async function deliver(file: string, name: string): Promise<void> {
    try {
      const path = await savePathFor(name)
      if (path) await copyFile(file, path)
    } catch (error) {
      console.error(`The download ${name} could not be saved:`, error)
    } finally {
      await rm(file, { force: true }).catch(() => {
        // The file is removed with its folder, at the next start.
      })
    }
  }
}
