import { readFileSync } from 'node:fs'
import type { AppWindow, DesktopPlatform } from '@zelmora/desktop'
import {
  type BootedWindows,
  blockedKeys,
  contentSecurityPolicy,
  devToolsAllowed,
  type EngineHost,
  watchRendererBoot,
} from '@zelmora/engine-keeper'

const PAGE_ORIGIN = 'https://runtime.internal'

interface MainWindowOptions {
  appName: string
  version: string
  platform: DesktopPlatform
  engine: EngineHost
  /** The built script of the bridge, and the folder with the built page. */
  bridgeFile: string
  pageFolder: string
  devAddress: string | undefined
  booted: BootedWindows
  /** Whether the window is a kiosk now. */
  isKiosk(): boolean
  /** Where a kiosk keeps what its page downloads, without a dialog. */
  kioskExportPath(name: string): string
  /** Whether the window's user may leave the application for a browser. */
  mayOpenLink(window: AppWindow): boolean | Promise<boolean>
}

/** Creates the application's one window, and begins to load its page. */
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
