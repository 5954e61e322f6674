/*
 * Puts together the platform that an application works with: windows in an installed browser,
 * dialogs, child processes, ports, the keychain and quitting. `createPlatform` keeps the shared
 * state in its closure, so the returned object and the callbacks given to each window see the same
 * maps and flags. What a page sends arrives through its window's callbacks and goes to the handler
 * or listener stored for its channel. Quitting passes through `quit`, which listeners can hold up,
 * and then once through `end`, which ends the process.
 */
import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { type Accelerator, BrowserWindow } from './browser/app-window.ts'
import { chooseOpenPath, chooseSavePath } from './browser/dialogs.ts'
import { findBrowser } from './browser/launch.ts'
import { printHtml } from './browser/pdf-printer.ts'
import type { KeyPattern } from './page/key-patterns.ts'
import type { AppWindow, DesktopPlatform, MenuItem, PlatformInfo, UtilityProcess } from './platform.ts'
import { PortRelay } from './processes/port-relay.ts'
import { ForkedProcess } from './processes/utility-process.ts'
import { openInSystem, SystemLoginItem, userDataFolder } from './system/desktop-services.ts'
import { SystemKeychain, systemEntry } from './system/keychain.ts'
import { SingleInstance } from './system/single-instance.ts'

/**
 * Ctrl+R with Alt held down is no reload, since `alt` is `false` there. F5 names no modifiers and
 * so matches with any of them.
 */
const ROLE_KEYS: Partial<Record<NonNullable<MenuItem['role']>, KeyPattern[]>> = {
  reload: [{ key: 'r', mod: true, alt: false }, { key: 'F5' }],
  togglefullscreen: [{ key: 'F11' }],
  toggleDevTools: [{ key: 'i', mod: true, shift: true }, { key: 'F12' }],
}

/** The desktop of this machine, with an installed browser as its window. */
export function createPlatform(build: { packaged: boolean; execPath: string }): DesktopPlatform {
  const events = new EventEmitter()
  const handlers = new Map<string, (from: AppWindow, payload: unknown) => unknown>()
  const listeners = new Map<string, (from: AppWindow, payload: unknown) => void>()
  const windows = new Set<BrowserWindow>()
  const ports = new PortRelay()
  // Filled in when a window reports its browser; until then the version is empty.
  const shell = { name: 'browser', version: '' }
  let appName = 'Application'
  let userDataDir: string | undefined
  let instance: SingleInstance | undefined
  // Resolved from the start, so that `flushHandOver` can be awaited also when nothing was handed
  // over.
  let handedOver = Promise.resolve()
  let accelerators: Accelerator[] = []
  let ending = false
  let exitCode = 0
  let relaunch: { program: string; args: readonly string[] } | undefined
  let lastWindowId = 0
  const dialogsEnd = new AbortController()
  // Passed as a function, because `setAppName` may still change the name after this line.
  const keychain = new SystemKeychain(() => systemEntry(appName))

  const info: PlatformInfo = {
    ...build,
    runtimeVersion: process.versions.node,
    // A getter, because `shell` changes after `info` has been made; a plain value would stay at
    // the first one.
    get shellName() {
      return shell.name
    },
    get shellVersion() {
      return shell.version
    },
  }

  function quit(code = exitCode): void {
    // The code is kept even when a listener holds the quitting: after a held `quit(3)`, a later
    // `quit()` still ends with 3.
    exitCode = code
    if (ending) return
    let held = false
    const hold = () => {
      held = true
    }
    // Every listener is called, also after one has asked to wait.
    events.emit('before-quit', hold)
    // `emit` calls its listeners synchronously, so a listener must call `hold` before it returns.
    // A later call has no effect.
    if (held) return
    ending = true
    void end()
  }

  /**
   * The signal that closes a dialog. Whoever presses the page has left the dialog: behind a full screen nobody would
   * find it again.
   */
  function endOfDialog(window: BrowserWindow, ...ends: AbortSignal[]): AbortSignal {
    const left = new AbortController()
    // The press only closes this window's dialog; `dialogsEnd` closes the dialogs of all windows
    // when the application ends.
    void window.pressed().then(() => left.abort())
    return AbortSignal.any([left.signal, dialogsEnd.signal, ...ends])
  }

  async function end(): Promise<void> {
    dialogsEnd.abort()
    // Closing the last window calls `quit` again through its "closed" listener, which returns at
    // once because `ending` is already set.
    await Promise.all([...windows].map((window) => window.close()))
    // The lock is given up before the new process starts, which may want to take it itself.
    instance?.release()
    // Detached and without a reference, so that the new process outlives this one.
    if (relaunch) spawn(relaunch.program, relaunch.args, { detached: true, stdio: 'ignore' }).unref()
    // When this applies, the process does not end through `process.exit`, and `exitCode` is not
    // reported.
    if (keychain.isAsking) process.kill(process.pid, 'SIGKILL')
    process.exit(exitCode)
  }

  const platform: DesktopPlatform = {
    info,
    get userDataDir() {
      // As long as no folder was set, the answer follows the application's name.
      return userDataDir ?? userDataFolder(appName)
    },
    set userDataDir(folder) {
      userDataDir = folder
    },
    setAppName(name) {
      appName = name
    },
    lockSingleInstance() {
      // The folder is read here once, so the name or the folder has to be set before the lock is
      // asked for.
      instance = new SingleInstance(platform.userDataDir)
      if (instance.lock(({ argv, cwd }) => events.emit('second-launch', argv, cwd))) return true
      // Not awaited here. Whoever gets `false` can wait for `flushHandOver` before ending the
      // process, so that the message gets out.
      handedOver = instance.handOver({ argv: process.argv, cwd: process.cwd() })
      return false
    },
    flushHandOver: () => handedOver,
    on: (event: string, listener: (...args: never[]) => void) => {
      events.on(event, listener as (...args: unknown[]) => void)
    },
    async whenReady() {
      // Called only for its error, so that a missing browser shows before a window is asked for.
      requireBrowser()
      if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
        throw new Error('There is no screen to open a window on.')
      }
      // A listener takes the place of the signal's default, which would end the process at once.
      // The arrow function keeps the signal's name from being taken as the exit code.
      for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => quit())
      // A terminal that is closed takes no more lines. That must not keep the application from ending in order.
      for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
    },
    quit,
    relaunchAfterQuit(program, args) {
      relaunch = { program, args }
    },

    openWindow(options) {
      lastWindowId += 1
      const window = new BrowserWindow(lastWindowId, options, {
        browser: requireBrowser(),
        profile: join(platform.userDataDir, 'Window'),
        invoke(from, channel, payload) {
          const handler = handlers.get(channel)
          if (!handler) throw new Error(`Nothing answers "${channel}"`)
          return handler(from, payload)
        },
        // Unlike `invoke`, a message that nobody listens for is dropped without an error.
        message: (from, channel, payload) => listeners.get(channel)?.(from, payload),
        accelerators: () => accelerators,
        opened(product) {
          // A product such as "Name/1.2" gives the name "Name" and the version "1.2".
          const [name = '', version = ''] = product.split('/')
          Object.assign(shell, { name, version })
        },
        chooseSavePath: (name) =>
          chooseSavePath({ title: `Save ${name}`, defaultName: name }, endOfDialog(window)),
      })
      windows.add(window)
      window.on('closed', () => {
        windows.delete(window)
        // If a listener holds this, the application goes on without a window.
        if (windows.size === 0) quit()
      })
      return window
    },
    setMenu(menu) {
      // Replaced before the windows are told, as they read the list through their `accelerators`
      // callback.
      accelerators = acceleratorsOf(menu ?? [])
      for (const window of windows) window.refreshGuard()
    },
    // A channel has one handler; a second call for the same channel replaces the first.
    handle: (channel, handler) => void handlers.set(channel, handler),
    listen: (channel, listener) => void listeners.set(channel, listener),

    fork: (script, options) => new ForkedProcess(script, options),
    connectPort(window, channel, to, message) {
      ports.connect(ownWindow(window), channel, ownProcess(to), message)
    },

    async chooseFile(window, options, end) {
      const own = ownWindow(window)
      const path = await chooseOpenPath(options, endOfDialog(own, end))
      if (path !== undefined) return path
      // Without a path, the window's own chooser is asked. It gets the extensions of all filters
      // in one list: ["png"] and ["jpg", "gif"] become ["png", "jpg", "gif"].
      return own.chooseFile((options.filters ?? []).flatMap(({ extensions }) => extensions))
    },
    chooseSavePath: (window, options, end) => chooseSavePath(options, endOfDialog(ownWindow(window), end)),
    printHtml: (html, page) => printHtml(requireBrowser(), html, page),
    openPath: openInSystem,
    async openExternal(url) {
      // `openInSystem` answers a failure as a value, which is turned into an error here;
      // `openPath` hands it on as it is.
      const failure = await openInSystem(url)
      if (failure) throw new Error(failure)
    },
    keychain,
    loginItem: new SystemLoginItem(() => appName, build.execPath),
  }
  return platform
}

function requireBrowser(): string {
  const browser = findBrowser()
  if (browser) return browser
  throw new Error(
    'No browser for the window was found. Install Chromium, Chrome or Edge, or name its program in ZM_BROWSER.',
  )
}

function ownWindow(window: AppWindow): BrowserWindow {
  if (window instanceof BrowserWindow) return window
  throw new TypeError('Not a window of this platform')
}

function ownProcess(process: UtilityProcess): ForkedProcess {
  if (process instanceof ForkedProcess) return process
  throw new TypeError('Not a process of this platform')
}

function acceleratorsOf(menu: MenuItem[]): Accelerator[] {
  // An item whose role has no keys adds nothing itself, but its submenu is still searched. A
  // `reload` item gives two entries, one for each of its patterns, with the same function to run.
  return menu.flatMap(({ role, submenu = [] }) => {
    const own = (role && ROLE_KEYS[role]) ?? []
    return [...own.map((keys) => ({ keys, run: RUN[role as keyof typeof RUN] })), ...acceleratorsOf(submenu)]
  })
}

/**
 * Each role in `ROLE_KEYS` needs its function here: the cast in `acceleratorsOf` hides a missing
 * one from the type checker.
 */
const RUN = {
  reload: (window: BrowserWindow) => window.reload(),
  togglefullscreen: (window: BrowserWindow) => window.toggleFullScreen(),
  toggleDevTools: (window: BrowserWindow) => window.openDevTools(),
}
