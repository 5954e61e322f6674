import type { AppWindow, DesktopPlatform, DialogOptions } from '@zelmora/desktop'
import type { Gates } from './gates.ts'

const CHECK_MS = 1000

/**
 * The system's file dialogs, which show the whole disk. Each closes when the sign-in under which it was opened ends, and
 * answers null from then on.
 */
export class FileDialogs {
  readonly #platform: Pick<DesktopPlatform, 'chooseFile' | 'chooseSavePath'>
  readonly #gates: Pick<Gates, 'dialogUser'>

  constructor(
    platform: Pick<DesktopPlatform, 'chooseFile' | 'chooseSavePath'>,
    gates: Pick<Gates, 'dialogUser'>,
  ) {
    this.#platform = platform
    this.#gates = gates
  }

  open(window: AppWindow, options: DialogOptions): Promise<string | null> {
    return this.#whileSignedIn(window, (end) => this.#platform.chooseFile(window, options, end))
  }

  save(window: AppWindow, options: DialogOptions): Promise<string | null> {
    return this.#whileSignedIn(window, (end) => this.#platform.chooseSavePath(window, options, end))
  }

  async #whileSignedIn(
    window: AppWindow,
    choose: (end: AbortSignal) => Promise<string | null>,
  ): Promise<string | null> {
    const end = new AbortController()
    // The dialog does not wait for this answer, since it also opens while the engine is still starting.
    const opener = this.#gates.dialogUser(window)
    const isOver = async () => {
      const user = await this.#gates.dialogUser(window)
      return user === undefined || user !== (await opener)
    }
    const watch = setInterval(async () => {
      if (await isOver()) end.abort()
    }, CHECK_MS)
    try {
      const path = await choose(end.signal)
      return path === null || (await isOver()) ? null : path
    } finally {
      clearInterval(watch)
    }
  }
}
