import { mkdirSync, rmSync } from 'node:fs'
import { copyFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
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

/** An empty download, since the browser has its save dialog only for these. */
const MAKE_DOWNLOAD = `URL.createObjectURL(new Blob([]))`
const START_DOWNLOAD = `((url, name) => {
  Object.assign(document.createElement('a'), { href: url, download: name }).click()
  URL.revokeObjectURL(url)
})`
/** In full screen the browser announces each download, with a key to see it. Another full screen ends that. */
const DISMISS_NOTICE = `document.documentElement.requestFullscreen().then(() => document.exitFullscreen())`

/** What the page downloads, and the dialog that asks where to save something. */
export class Downloads {
  readonly #pipe: DevtoolsPipe
  readonly #folder: string
  readonly #savePathFor: (name: string) => Promise<string | null>
  /** By address: the downloads of the save dialog. */
  readonly #choices = new Map<unknown, (path: string | null) => void>()
  readonly #running = new Map<unknown, (path: string | null) => void>()
  #lastChoice: Promise<unknown> = Promise.resolve()
  #lastDelivery = Promise.resolve()

  /** Each download goes into the folder, and from there to where it belongs. */
  constructor(pipe: DevtoolsPipe, folder: string, savePathFor: (name: string) => Promise<string | null>) {
    this.#pipe = pipe
    this.#folder = folder
    this.#savePathFor = savePathFor
  }

  async receive(): Promise<void> {
    // Whatever an earlier run left is in nobody's hands any more.
    rmSync(this.#folder, { recursive: true, force: true })
    mkdirSync(this.#folder, { recursive: true })
    this.#pipe.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename }) => {
      const file = join(this.#folder, String(guid))
      const finish =
        this.#choices.get(url) ?? ((path) => path && this.#deliver(file, String(suggestedFilename)))
      this.#running.set(guid, finish)
    })
    this.#pipe.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
      if (state === 'inProgress') return
      this.#running.get(guid)?.(state === 'completed' ? String(filePath) : null)
      this.#running.delete(guid)
    })
    await this.#take()
  }

  /** The system's own dialog, in front of the window. Null when it was cancelled. */
  choosePath(session: string, name: string, isFullScreen: () => boolean): Promise<string | null> {
    const choice = this.#lastChoice.then(() => this.#ask(session, name, isFullScreen))
    this.#lastChoice = choice.catch(() => {})
    return choice
  }

  async #ask(session: string, name: string, isFullScreen: () => boolean): Promise<string | null> {
    const evaluate = (expression: string) =>
      this.#pipe.send(
        'Runtime.evaluate',
        { expression, userGesture: true, awaitPromise: true, returnByValue: true },
        session,
      )
    const { result } = await evaluate(MAKE_DOWNLOAD)
    const { value: url } = result as { value: string }
    await this.#pipe.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true })
    try {
      const chosen = new Promise<string | null>((resolve) => this.#choices.set(url, resolve))
      await evaluate(`${START_DOWNLOAD}(${JSON.stringify(url)}, ${JSON.stringify(name)})`)
      const path = await chosen
      if (path) await rm(path, { force: true })
      if (isFullScreen()) {
        await evaluate(DISMISS_NOTICE).catch(() => {
          // The notice has gone with the page.
        })
      }
      return path
    } finally {
      this.#choices.delete(url)
      await this.#take().catch(() => {
        // The browser has ended, and the next one takes its own.
      })
    }
  }

  async #take(): Promise<void> {
    await this.#pipe.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: this.#folder,
      eventsEnabled: true,
    })
  }

  /** One after the other: a place that is free for one must not be given to the next. */
  #deliver(file: string, name: string): void {
    this.#lastDelivery = this.#lastDelivery.then(async () => {
      try {
        const path = await this.#savePathFor(name)
        if (path) await copyFile(file, path)
      } catch (error) {
        console.error(`The download ${name} could not be saved:`, error)
      } finally {
        await rm(file, { force: true }).catch(() => {
          // It goes with the folder, at the next start.
        })
      }
    })
  }
}
