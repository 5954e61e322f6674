import type { KeyPattern } from './page/key-patterns.ts'

/** What an application needs of the desktop: one window, dialogs, child processes, the keychain. */
export interface DesktopPlatform {
  readonly info: PlatformInfo
  /** Can be set until the instance is locked, since the lock lies in this folder. */
  userDataDir: string
  setAppName(name: string): void
  /** Answers `false` for a second instance: its arguments are on their way to the first one, and it only has to end. */
  lockSingleInstance(): boolean
  /** A second instance waits for this before it ends. */
  flushHandOver(): Promise<void>

  on(event: 'second-launch', listener: (argv: string[], cwd: string) => void): void
  /**
   * A file that was opened from the system's file manager. Only a macOS bundle gets it this way, others get it by their
   * arguments.
   */
  on(event: 'open-file', listener: (path: string) => void): void
  /** A listener may call `hold` to keep the application running, and then calls `quit` again once it may end. */
  on(event: 'before-quit', listener: (hold: () => void) => void): void
  /** Fails where no window can be shown, with what is missing. */
  whenReady(): Promise<void>
  quit(exitCode?: number): void
  /** Starts the program that takes the place of this one, once this process has ended. */
  relaunchAfterQuit(program: string, args: readonly string[]): void

  openWindow(options: WindowOptions): AppWindow
  /** Sets the keys of a menu, which itself is never shown. */
  setMenu(menu: MenuItem[] | null): void
  /** Answers requests of the page. What the handler throws reaches the page with its message. */
  handle(channel: string, handler: (from: AppWindow, payload: unknown) => unknown): void
  /** Takes messages of the page that want no answer. */
  listen(channel: string, listener: (from: AppWindow, payload: unknown) => void): void

  /** Runs a script in a Node process of its own. */
  fork(script: string, options: ForkOptions): UtilityProcess
  /** Makes a port between page and process. The process gets `message` with it, the page the bare port. */
  connectPort(window: AppWindow, channel: string, to: UtilityProcess, message: object): void

  /** `end` closes the dialog. Where the system's own cannot be closed, it stays open and may still answer. */
  chooseFile(window: AppWindow, options: DialogOptions, end: AbortSignal): Promise<string | null>
  chooseSavePath(window: AppWindow, options: DialogOptions, end: AbortSignal): Promise<string | null>
  /** Prints a page, which can run no scripts and reach no network. */
  printHtml(html: string, page: PdfOptions): Promise<Uint8Array>
  /** Opens a file or folder in the system's own program. Answers what went wrong, or an empty text. */
  openPath(path: string): Promise<string>
  openExternal(url: string): Promise<void>
  readonly keychain: Keychain
  readonly loginItem: LoginItem
}

export interface PlatformInfo {
  /** Name and version of what shows the window, known once it is open. */
  readonly shellName: string
  readonly shellVersion: string
  readonly runtimeVersion: string
  /** Whether this is an installed build and not a source checkout. */
  readonly packaged: boolean
  /** What a login item or desktop entry has to start. */
  readonly execPath: string
}

export interface WindowOptions {
  title: string
  width: number
  height: number
  /** Below this size the page scrolls, except on a kiosk. */
  minWidth: number
  minHeight: number
  kiosk: boolean
  /** The colours that the window shows until the page has painted. */
  background: { light: string; dark: string }
  pages: PageSource
  /** The script that runs in every page of the application before the page's own. */
  bridge: string
  /** Asked again at every page load, and whenever kiosk mode or the menu changes. */
  swallowedKeys(): KeyPattern[]
  /** Whether the browser's developer tools may open. */
  devToolsAllowed(): boolean
  /** Called for a page that wants a new window, which it never gets. */
  onNewWindow(url: string): void
  /** Where a download goes; null asks the user. */
  savePathFor(name: string): string | null
}

export interface PageSource {
  /** A made-up https origin, answered from the folder and never from a network. */
  origin: string
  folder: string
  contentSecurityPolicy: string
  /** Besides the origin, the one server that pages may come from: that of a development build. */
  devAddress?: string | undefined
}

export interface AppWindow {
  /** The id of the window's page; the same for the window's whole life. */
  readonly id: number
  readonly destroyed: boolean
  /** Whether the main page is loading. */
  readonly loading: boolean
  /** Loads an address of the page source, or a data address. Fails only when no window can be opened. */
  load(url: string): Promise<void>
  send(channel: string, payload?: unknown): void
  /** Restores, shows and focuses. */
  focus(): void
  setKiosk(on: boolean): void
  isKiosk(): boolean
  on(event: 'load-end' | 'closed', listener: () => void): void
  /** These events are about the main page only, never about a frame in it. */
  on(event: 'load-start', listener: (url: string) => void): void
  on(event: 'load-failed', listener: (text: string, code: number, url: string) => void): void
  on(event: 'crashed', listener: (reason: string, code: number) => void): void
}

export interface MenuItem {
  label?: string
  /** An item that the platform itself carries out. For other items it calls `click`. */
  role?:
    | 'reload'
    | 'togglefullscreen'
    | 'toggleDevTools'
    | 'about'
    | 'services'
    | 'hide'
    | 'hideOthers'
    | 'unhide'
    | 'quit'
  type?: 'separator'
  click?(): void
  submenu?: MenuItem[]
}

export interface ForkOptions {
  /** The name in the list of processes. */
  name: string
  env: Record<string, string | undefined>
}

export interface UtilityProcess {
  /** Absent where the process could not be started. */
  readonly pid: number | undefined
  post(message: object): void
  kill(): void
  on(event: 'message', listener: (message: unknown) => void): void
  /** The exit code, or the name of the signal that ended the process. */
  on(event: 'exit', listener: (code: number | string) => void): void
}

export interface DialogOptions {
  title: string
  /** The suggested file name of a save dialog. */
  defaultName?: string | undefined
  filters?: FileFilter[] | undefined
}

export interface FileFilter {
  name: string
  /** Without the dot. */
  extensions: string[]
}

export interface PdfOptions {
  /** In inches. */
  paperWidth: number
  paperHeight: number
  margin: number
  printBackground: boolean
}

/** Encrypts texts under one key that the system's keychain keeps. */
export interface Keychain {
  /** Whether the system has a keychain, locked or not. */
  available(): Promise<boolean>
  encrypt(text: string): Promise<Uint8Array>
  /** Fails when the keychain stays locked or holds another key. */
  decrypt(data: Uint8Array): Promise<string>
}

export interface LoginItem {
  set(options: { openAtLogin: boolean; path?: string; args?: string[] }): Promise<void>
  openedAtLogin(): boolean
}
