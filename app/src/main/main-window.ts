import { readFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { AppWindow, DesktopPlatform } from '@zelmora/desktop'
import {
  type BootedWindows,
  blockedKeys,
  contentSecurityPolicy,
  devToolsAllowed,
  type EngineHost,
  watchRendererBoot,
} from '@zelmora/shell'
import type { IncomingAnnouncement } from '../shared/host-api.ts'

const PAGE_ORIGIN = 'https://runtime.internal'

interface MainWindowOptions {
  appName: string
  version: string
  platform: DesktopPlatform
  engine: EngineHost
  /** What the build made of the window's own code. */
  bridgeFile: string
  pageFolder: string
  devAddress: string | undefined
  booted: BootedWindows
  /** The kiosk flag in force. */
  isKiosk(): boolean
  /** Where a kiosk keeps what its page downloads, without a dialog. */
  kioskExportPath(name: string): string
  /** Whether the window's user may leave the application for a browser. */
  mayOpenLink(window: AppWindow): boolean | Promise<boolean>
}

/** The application's one window, with its page on the way. */
export function createMainWindow(options: MainWindowOptions): AppWindow {
  const { appName, version, platform, engine, devAddress, isKiosk } = options
  const address = devAddress ?? `${PAGE_ORIGIN}/`
  const devTools = () => devToolsAllowed(platform.info.packaged, isKiosk())
  const window = platform.openWindow({
    title: appName,
    width: 1600,
    height: 960,
    minWidth: 1024,
    minHeight: 640,
    kiosk: isKiosk(),
    background: { light: '#eceef1', dark: '#0d0e10' },
    pages: {
      origin: PAGE_ORIGIN,
      folder: options.pageFolder,
      contentSecurityPolicy: contentSecurityPolicy(devAddress),
      devAddress,
    },
    bridge: readFileSync(options.bridgeFile, 'utf8'),
    swallowedKeys: () => blockedKeys({ kiosk: isKiosk(), devTools: devTools() }),
    devToolsAllowed: devTools,
    onNewWindow: (url) => void openLink(url),
    savePathFor: (name) => (isKiosk() ? options.kioskExportPath(name) : null),
  })

  async function openLink(url: string): Promise<void> {
    if (!url.startsWith('https://') || !(await options.mayOpenLink(window))) return
    await platform
      .openExternal(url)
      .catch((error) => engine.logLine('warn', `link not opened: ${error.message}`))
  }

  watchRendererBoot(window, engine, {
    appName,
    address,
    booted: options.booted,
    versions: () => [version, `${platform.info.shellName} ${platform.info.shellVersion}`, process.platform],
  })
  window.load(address).catch((error) => {
    console.error(error.message)
    platform.quit(1)
  })
  return window
}

/** The one file that the system handed over and nobody has taken yet. */
interface PendingFile {
  put(file: string): void
  peek(): string | undefined
  take(): string | undefined
}

/** Tells the window of files that the system hands over. It gets their name and size; the bytes it has to ask for. */
export class FileAnnouncer {
  readonly #pending: PendingFile
  readonly #window: () => AppWindow | undefined
  readonly #log: (message: string) => void

  constructor(pending: PendingFile, window: () => AppWindow | undefined, log: (message: string) => void) {
    this.#pending = pending
    this.#window = window
    this.#log = log
  }

  receive(file: string): void {
    this.#pending.put(file)
    this.#log(`file received from the system: ${basename(file)}`)
    void this.announce()
  }

  /** While a page loads, the end of its load announces. */
  async announce(): Promise<void> {
    const file = this.#pending.peek()
    const window = this.#window()
    if (!file || !window || window.destroyed || window.loading) return
    let size: number
    try {
      size = (await stat(file)).size
    } catch {
      if (this.#pending.peek() === file) this.#pending.take()
      return
    }
    window.send('pkg:incoming', { name: basename(file), size } satisfies IncomingAnnouncement)
    window.focus()
  }
}
