import { randomUUID } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { realpath, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { AppWindow, DesktopPlatform } from '@zelmora/desktop'
import type { EngineHost } from '@zelmora/engine-keeper'
import type { RuntimeNotice, SaveFileOptions, SavePdfOptions } from '../shared/host-api.ts'
import type { FileDialogs } from './file-dialogs.ts'
import { kioskExportPath } from './kiosk-routes.ts'

const A4 = { paperWidth: 8.27, paperHeight: 11.69, margin: 0.4, printBackground: true }

/** Where the gate sends a file: to a dialog, or without one to the station's exports folder. */
type SaveRoute = 'dialog' | 'exports'

interface SaveFilesOptions {
  platform: Pick<DesktopPlatform, 'printHtml'>
  dialogs: Pick<FileDialogs, 'save'>
  dataDir: string
  log: EngineHost['logLine']
}

/** Saves files that the window has made. Each method answers the path, or `null` when nothing was saved. */
export class SaveFiles {
  readonly #options: SaveFilesOptions

  constructor(options: SaveFilesOptions) {
    this.#options = options
  }

  async saveFile(window: AppWindow, route: SaveRoute, options: SaveFileOptions): Promise<string | null> {
    const { name, content, base64, filters } = options
    const data = base64 ? Buffer.from(content, 'base64') : content
    if (route === 'exports') return this.#export(window, name, data)
    const choice = { title: `Save ${name}`, defaultName: name, filters }
    const path = await this.#options.dialogs.save(window, choice)
    if (path) await replaceFile(path, data)
    return path
  }

  /** Asks for the place before the document is printed: whoever cancels need not wait for that. */
  async savePdf(window: AppWindow, route: SaveRoute, { name, html }: SavePdfOptions): Promise<string | null> {
    const { dialogs, platform } = this.#options
    if (route === 'exports') {
      return this.#export(window, name || 'report.pdf', await platform.printHtml(html, A4))
    }
    const filters = [{ name: 'PDF', extensions: ['pdf'] }]
    const choice = { title: `Save ${name}`, defaultName: name, filters }
    const path = await dialogs.save(window, choice)
    if (path) await replaceFile(path, await platform.printHtml(html, A4))
    return path
  }

  #export(window: AppWindow, name: string, data: string | Uint8Array): string {
    const { dataDir, log } = this.#options
    const path = kioskExportPath(dataDir, name)
    try {
      writeFileSync(path, data, { flag: 'wx' })
    } catch (error) {
      // Half a file would look like a whole one, and fill the disk further.
      rmSync(path, { force: true })
      throw error
    }
    log('info', `kiosk export saved to ${path}`)
    const title = 'Saved to the station exports folder'
    window.send('runtime:notice', { kind: 'ok', title, desc: basename(path) } satisfies RuntimeNotice)
    return path
  }
}

/** Writes beside the file first: on a full disk, an older one of that name stays as it is. */
async function replaceFile(path: string, data: string | Uint8Array): Promise<void> {
  // A link stays one.
  const file = await realpath(path).catch(() => path)
  const unfinished = join(dirname(file), `.${randomUUID()}.tmp`)
  try {
    await writeFile(unfinished, data, { flush: true })
    await rename(unfinished, file)
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => {})
    // Somebody may have the right to write to this file, but not to make others in its folder.
    if (!['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    await writeFile(file, data)
  }
}
