import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { PageGuard } from '../page/page-messages.ts'
import type { AppWindow, WindowOptions } from '../platform.ts'
import { chooseFileInPage, receiveDownloads } from './dialogs.ts'
import { type Browser, launchBrowser } from './launch.ts'
import { PageChannel, type PortPeer } from './page-channel.ts'
import { PageServer } from './page-source.ts'

/** A browser that has not shown a window after this time never will. */
const OPEN_LIMIT_MS = 60_000
/** A window that was open for so long is opened again at once, others after a growing pause. */
const STEADY_MS = 10_000
const LONGEST_PAUSE_MS = 30_000

interface WindowHost {
  browser: string
  profile: string
  invoke(from: AppWindow, channel: string, payload: unknown): unknown
  message(from: AppWindow, channel: string, payload: unknown): void
  /** The keys of the menu's items, and what each does. */
  accelerators(): Accelerator[]
  opened(product: string): void
  /** Asks where to put a download for which the application has no place. */
  chooseSavePath(name: string): Promise<string | null>
}

export interface Accelerator {
  keys: PageGuard['accelerators'][number]
  run(window: BrowserWindow): void
}

/** A window that is open, with its browser. */
interface OpenWindow {
  browser: Browser
  session: string
  /** The id of the page, and of its main frame. */
  target: string
  windowId: number
  channel: PageChannel
}

/**
 * The application's window: an installed browser without its controls. A kiosk's window that is closed, and any whose
 * browser fails, opens again with the page that it showed.
 */
export class BrowserWindow implements AppWindow {
  readonly id: number
  destroyed = false
  loading = false
  readonly #options: WindowOptions
  readonly #host: WindowHost
  readonly #server: PageServer
  readonly #events = new EventEmitter()
  #kiosk: boolean
  readonly #closing = new AbortController()
  #open: Promise<OpenWindow>
  #shown: OpenWindow | undefined
  /** The application's own page that was last asked for. */
  #url = ''
  /** The navigation that was begun last, to a page of the application or to another one. */
  #navigation = { url: '' }
  /** Whether the running browser was started in such a way that developer tools can open. */
  #hasDevTools = false
  #pause = 0

  constructor(id: number, options: WindowOptions, host: WindowHost) {
    this.id = id
    this.#options = options
    this.#host = host
    this.#kiosk = options.kiosk
    this.#server = new PageServer(options.pages)
    this.#open = this.#openBrowser()
    this.#open.catch(() => {
      // Whoever loads a page hears of the failure.
    })
  }

  on(event: string, listener: (...args: never[]) => void): void {
    this.#events.on(event, listener as (...args: unknown[]) => void)
  }

  async load(url: string): Promise<void> {
    if (!url.startsWith('data:')) this.#url = url
    await this.#navigate(await this.#open, url)
  }

  send(channel: string, payload?: unknown): void {
    this.#shown?.channel.send({ type: 'message', channel, payload })
  }

  openPort(channel: string, peer: PortPeer): PortPeer | undefined {
    return this.#shown?.channel.openPort(channel, peer)
  }

  focus(): void {
    this.#whileOpen(async ({ browser, session, windowId }) => {
      const { bounds } = await browser.pipe.send('Browser.getWindowBounds', { windowId })
      const isMinimized = (bounds as { windowState?: string }).windowState === 'minimized'
      if (isMinimized) await this.#setState(this.#kiosk ? 'fullscreen' : 'normal')
      await browser.pipe.send('Page.bringToFront', {}, session)
    })
  }

  isKiosk(): boolean {
    return this.#kiosk
  }

  setKiosk(on: boolean): void {
    this.#kiosk = on
    // A browser with developer tools has a way out of full screen. So it is closed, and opens again without them.
    if (on && this.#hasDevTools && !this.#options.devToolsAllowed()) {
      this.#whileOpen(({ browser }) => browser.close())
      return
    }
    this.#whileOpen(() => this.#applyKiosk())
    this.refreshGuard()
  }

  toggleFullScreen(): void {
    this.#whileOpen(async ({ browser, windowId }) => {
      const { bounds } = await browser.pipe.send('Browser.getWindowBounds', { windowId })
      const isFull = (bounds as { windowState?: string }).windowState === 'fullscreen'
      await this.#setState(isFull ? 'normal' : 'fullscreen')
    })
  }

  reload(): void {
    this.#whileOpen(({ browser, session }) => browser.pipe.send('Page.reload', {}, session))
  }

  openDevTools(): void {
    this.#whileOpen(({ browser, target }) => browser.pipe.send('Target.openDevTools', { targetId: target }))
  }

  async chooseFile(extensions: string[]): Promise<string | null> {
    const { browser, session } = await this.#open
    return chooseFileInPage(browser.pipe, session, extensions)
  }

  /** Completes when somebody presses the page, and when the page is gone. */
  async pressed(): Promise<void> {
    const { browser, session } = await this.#open
    const next = { expression: NEXT_PRESS, awaitPromise: true }
    await browser.pipe.send('Runtime.evaluate', next, session).catch(() => {})
  }

  /** Tells the page which keys the browser, the application and the page itself get from now on. */
  refreshGuard(): void {
    const { swallowedKeys, minWidth, minHeight } = this.#options
    this.#shown?.channel.send({
      type: 'guard',
      swallowed: swallowedKeys(),
      accelerators: this.#host.accelerators().map(({ keys }) => keys),
      minWidth: this.#kiosk ? 0 : minWidth,
      minHeight: this.#kiosk ? 0 : minHeight,
    })
  }

  /** Ends the browser, also one that is still starting. */
  async close(): Promise<void> {
    this.#closing.abort()
    const open = await this.#open.catch(() => undefined)
    await open?.browser.close()
  }

  #whileOpen(run: (open: OpenWindow) => Promise<unknown>): void {
    if (!this.#shown) return
    run(this.#shown).catch(() => {
      // The window has just closed. When it opens again, it takes the settings that hold then.
    })
  }

  async #openBrowser(): Promise<OpenWindow> {
    const options = this.#options
    const host = this.#host
    const started = performance.now()
    this.#hasDevTools = options.devToolsAllowed()
    const browser = launchBrowser(host.browser, host.profile, [
      `--app=${startPage(options)}`,
      // Set without a kiosk, too: it cannot be switched on later, and without it full screen has a way out of its own.
      // But it forbids the developer tools. The second flag leaves the browser few commands of its own, since keys
      // reach it until the first page is there.
      ...(this.#hasDevTools ? [] : ['--kiosk', '--force-app-mode']),
      '--disable-pinch',
      '--overscroll-history-navigation=0',
    ])
    try {
      const open = await withinLimit(this.#attach(browser), browser)
      this.#shown = open
      void browser.ended.then((how) => this.#browserEnded(how, performance.now() - started))
      await this.#applyKiosk().catch(() => {
        // The browser has just ended: it is opened again by the line before.
      })
      return open
    } catch (error) {
      await browser.close()
      throw error
    }
  }

  /** Completes with the first page. Every other page that appears is closed. */
  #attach(browser: Browser): Promise<OpenWindow> {
    const { pipe } = browser
    return new Promise((resolve, reject) => {
      let target: string | undefined
      pipe.on('Target.attachedToTarget', (params) => {
        const session = String(params.sessionId)
        const info = params.targetInfo as { targetId: string; type: string; url: string }
        if (info.type === 'page' && !target) {
          target = info.targetId
          this.#adopt(browser, session, target).then(resolve, reject)
        } else {
          this.#admit(browser, session, info).catch(() => {
            // The page has closed by itself.
          })
        }
      })
      pipe.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
        if (targetId !== target) return
        this.#shown?.channel.end()
        this.loading = false
        this.#events.emit('crashed', String(status), Number(errorCode))
      })
      Promise.all([
        pipe.send('Browser.getVersion').then(({ product }) => this.#host.opened(String(product))),
        pipe.send('Target.setDiscoverTargets', { discover: true }),
        pipe.send('Target.setAutoAttach', AUTO_ATTACH),
        receiveDownloads(
          pipe,
          join(this.#host.profile, 'Downloads'),
          async (name) => this.#options.savePathFor(name) ?? this.#host.chooseSavePath(name),
        ),
      ]).catch(reject)
    })
  }

  async #adopt(browser: Browser, session: string, target: string): Promise<OpenWindow> {
    const { pipe } = browser
    const channel = new PageChannel({
      pipe,
      session,
      server: this.#server,
      invoke: (name, payload) => this.#host.invoke(this, name, payload),
      message: (name, payload) => this.#host.message(this, name, payload),
      accelerator: (index) => this.#host.accelerators()[index]?.run(this),
      opened: () => this.refreshGuard(),
    })
    pipe.on('Page.loadEventFired', (_params, from) => {
      if (from !== session || !this.loading) return
      this.loading = false
      // Else a mouse with a back button would lead back to the empty first page.
      pipe.send('Page.resetNavigationHistory', {}, session).catch(() => {})
      this.#events.emit('load-end')
    })
    pipe.on('Page.frameStoppedLoading', ({ frameId }, from) => {
      // The load has not ended, so somebody has stopped it by pressing Escape.
      const isStopped = from === session && frameId === target && this.loading
      if (isStopped) void this.#navigate({ browser, session }, this.#navigation.url)
    })
    pipe.on('Page.windowOpen', ({ url }) => this.#options.onNewWindow(String(url)))
    await pipe.send('Page.enable', {}, session)
    await this.#server.guard(pipe, session, (url, frame, found) => {
      if (frame !== target) return
      this.#loadStarted(url)
      if (!found) this.#events.emit('load-failed', 'ERR_FILE_NOT_FOUND', -6, url)
    })
    await channel.install(this.#options.bridge)
    await pipe.send('Target.setAutoAttach', AUTO_ATTACH, session)
    await pipe.send('Runtime.runIfWaitingForDebugger', {}, session)
    const { windowId } = await pipe.send('Browser.getWindowForTarget', { targetId: target })
    return { browser, session, target, windowId: Number(windowId), channel }
  }

  /** Lets frames and workers of the page run, under the same rule for addresses. Closes other pages. */
  async #admit(
    { pipe }: Browser,
    session: string,
    { targetId, type, url }: { targetId: string; type: string; url: string },
  ): Promise<void> {
    if (type === 'iframe') {
      await this.#server.guard(pipe, session)
      await pipe.send('Target.setAutoAttach', AUTO_ATTACH, session)
    }
    // A page that will be closed must run, too: its opener would wait for it for ever.
    await pipe.send('Runtime.runIfWaitingForDebugger', {}, session)
    if (type !== 'page') return
    if (url.startsWith('devtools://') && this.#options.devToolsAllowed()) return
    await pipe.send('Target.closeTarget', { targetId })
  }

  async #navigate(open: Pick<OpenWindow, 'browser' | 'session'>, url: string): Promise<void> {
    const { browser, session } = open
    const navigation = { url }
    this.#navigation = navigation
    this.loading = false
    if (url.startsWith('data:')) this.#loadStarted(url)
    const { errorText } = await browser.pipe
      .send('Page.navigate', { url }, session)
      .catch(() => ({}) as never)
    if (errorText === 'net::ERR_ABORTED') {
      // Unless another page was asked for meanwhile, somebody has stopped this one by pressing Escape.
      if (navigation === this.#navigation) await this.#navigate(open, url)
    } else if (errorText) {
      this.loading = false
      // The protocol gives no code for the failure; -2 is the general one.
      this.#events.emit('load-failed', String(errorText).replace('net::', ''), -2, url)
    }
  }

  #loadStarted(url: string): void {
    this.loading = true
    this.#events.emit('load-start', url)
  }

  async #applyKiosk(): Promise<void> {
    await this.#setState(this.#kiosk ? 'fullscreen' : 'normal')
    const open = this.#shown
    if (!open) return
    if (this.#kiosk) {
      await this.#fillBareScreen(open)
      return
    }
    const { width, height } = this.#options
    const [screenWidth, screenHeight] = await sizeOf(open, '[screen.availWidth, screen.availHeight]')
    await this.#setBounds({ width: Math.min(width, screenWidth), height: Math.min(height, screenHeight) })
    // Else the window's frame would stand beyond the screen, and with it the bar that scrolls the page.
    if (screenWidth <= width || screenHeight <= height) await this.#setState('maximized')
  }

  /**
   * Without a window manager, a window that goes to full screen keeps its size. So it is first given that of the
   * screen.
   */
  async #fillBareScreen(open: OpenWindow): Promise<void> {
    const { bounds } = await open.browser.pipe.send('Browser.getWindowBounds', { windowId: open.windowId })
    const [width, height] = await sizeOf(open, '[screen.width, screen.height]')
    const window = bounds as { width: number; height: number }
    if (window.width >= width && window.height >= height) return
    await this.#setState('normal')
    // The browser makes a window of exactly the screen's size smaller.
    await this.#setBounds({ left: 0, top: 0, width, height: height + 1 })
    await this.#setState('fullscreen')
  }

  async #setState(windowState: 'normal' | 'maximized' | 'fullscreen'): Promise<void> {
    await this.#setBounds({ windowState })
  }

  async #setBounds(bounds: object): Promise<void> {
    const open = this.#shown
    await open?.browser.pipe.send('Browser.setWindowBounds', { windowId: open.windowId, bounds })
  }

  #browserEnded(how: number | string, lasted: number): void {
    this.#shown?.channel.end()
    this.#shown = undefined
    this.loading = false
    const closedByUser = how === 0 && !this.#kiosk
    if (this.#closing.signal.aborted || closedByUser) {
      this.destroyed = true
      this.#events.emit('closed')
      return
    }
    this.#pause = lasted > STEADY_MS ? 0 : Math.min(Math.max(this.#pause * 2, 250), LONGEST_PAUSE_MS)
    this.#open = this.#reopen()
    this.#open.catch(() => this.#browserEnded('it did not open again', 0))
  }

  async #reopen(): Promise<OpenWindow> {
    await pause(this.#pause, undefined, { signal: this.#closing.signal })
    const open = await this.#openBrowser()
    if (this.#url) await this.#navigate(open, this.#url)
    return open
  }
}

/** Two lengths of the window's screen, as its page sees them. */
async function sizeOf({ browser, session }: OpenWindow, expression: string): Promise<[number, number]> {
  const { result } = await browser.pipe.send('Runtime.evaluate', { expression, returnByValue: true }, session)
  return (result as { value: [number, number] }).value
}

const NEXT_PRESS = `new Promise((resolve) => {
  addEventListener('pointerdown', () => resolve(), { capture: true, once: true })
})`

const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }

/**
 * An empty page in the colour of the application's pages. It takes all keys, which would otherwise go to the browser.
 */
function startPage({ title, background: { light, dark } }: WindowOptions): string {
  const style = `html{background:${light}}@media(prefers-color-scheme:dark){html{background:${dark}}}`
  const script = `addEventListener('keydown', (event) => event.preventDefault(), true)`
  const page = `<script>${script}</script><title>${title}</title><style>${style}</style>`
  return `data:text/html,${encodeURIComponent(page)}`
}

async function withinLimit(open: Promise<OpenWindow>, browser: Browser): Promise<OpenWindow> {
  let limit: NodeJS.Timeout | undefined
  const late = new Promise<string>((resolve) => {
    limit = setTimeout(() => resolve(`no window within ${OPEN_LIMIT_MS / 1000} s`), OPEN_LIMIT_MS)
  })
  const ended = browser.ended.then((how) => `it ended (${how})`)
  const failure = Promise.race([late, ended]).then((reason) => {
    const hint = 'A policy of this machine may forbid its remote debugging.'
    throw new Error(`The browser did not open the window: ${reason}. ${hint}\n${browser.lastErrors()}`)
  })
  try {
    // When the browser ends, the pipe to it breaks first, and that failure tells nothing.
    return await Promise.race([open.catch(() => failure), failure])
  } finally {
    clearTimeout(limit)
  }
}
