import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { PageGuard } from '../page/page-messages.ts'
import type { AppWindow, WindowOptions } from '../platform.ts'
import { chooseFileInPage, receiveDownloads } from './dialogs.ts'
import { type Browser, launchBrowser } from './launch.ts'
import { PageChannel, type PortPeer } from './page-channel.ts'
import { PageServer } from './page-source.ts'

/** A browser that has not shown a window by then never will. */
const OPEN_LIMIT_MS = 60_000
/** A window that lasted this long is opened again at once, others after a growing pause. */
const STEADY_MS = 10_000
const LONGEST_PAUSE_MS = 30_000

interface WindowHost {
  browser: string
  profile: string
  invoke(from: AppWindow, channel: string, payload: unknown): unknown
  message(from: AppWindow, channel: string, payload: unknown): void
  /** The keys of the menu, and what each does. */
  accelerators(): Accelerator[]
  opened(product: string): void
  /** For a download that the application has no place for. */
  chooseSavePath(name: string): Promise<string | null>
}

export interface Accelerator {
  keys: PageGuard['accelerators'][number]
  run(window: BrowserWindow): void
}

/** What is there only while the browser runs. */
interface OpenWindow {
  browser: Browser
  session: string
  /** Also the id of the page's main frame. */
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
  /** The navigation on its way, be it to a page of the application's own or not. */
  #navigation = { url: '' }
  /** Of the browser that runs: it was started so that they can open. */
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
      // Whoever loads a page hears of it.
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
    // A browser with developer tools has a way out of full screen. It opens again without.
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

  /** Settles when somebody presses the page, and when it is gone. */
  async pressed(): Promise<void> {
    const { browser, session } = await this.#open
    const next = { expression: NEXT_PRESS, awaitPromise: true }
    await browser.pipe.send('Runtime.evaluate', next, session).catch(() => {})
  }

  /** Tells the page which keys are whose now. */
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

  /** Ends the browser, however far it has come. */
  async close(): Promise<void> {
    this.#closing.abort()
    const open = await this.#open.catch(() => undefined)
    await open?.browser.close()
  }

  #whileOpen(run: (open: OpenWindow) => Promise<unknown>): void {
    if (!this.#shown) return
    run(this.#shown).catch(() => {
      // The window has just closed; it opens with the state that holds then.
    })
  }

  async #openBrowser(): Promise<OpenWindow> {
    const options = this.#options
    const host = this.#host
    const started = performance.now()
    this.#hasDevTools = options.devToolsAllowed()
    const browser = launchBrowser(host.browser, host.profile, [
      `--app=${startPage(options)}`,
      // Also off kiosk, since it cannot be switched on later, and full screen without it has a way out of its own. But
      // it forbids the developer tools.
      // The second leaves the browser few commands of its own: keys reach it until the first page is there.
      ...(this.#hasDevTools ? [] : ['--kiosk', '--force-app-mode']),
      '--disable-pinch',
      '--overscroll-history-navigation=0',
    ])
    try {
      const open = await withinLimit(this.#attach(browser), browser)
      this.#shown = open
      void browser.ended.then((how) => this.#browserEnded(how, performance.now() - started))
      await this.#applyKiosk().catch(() => {
        // It has just ended, and opens again by the line before.
      })
      return open
    } catch (error) {
      await browser.close()
      throw error
    }
  }

  /** Ends with the first page; every other one that appears is closed. */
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
            // It has gone by itself.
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
      // A mouse with a back button would lead to the empty first page.
      pipe.send('Page.resetNavigationHistory', {}, session).catch(() => {})
      this.#events.emit('load-end')
    })
    pipe.on('Page.frameStoppedLoading', ({ frameId }, from) => {
      // Without an end of the load before, somebody has pressed Escape.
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

  /** Frames and workers of the page may run, under the same rule for addresses. */
  async #admit(
    { pipe }: Browser,
    session: string,
    { targetId, type, url }: { targetId: string; type: string; url: string },
  ): Promise<void> {
    if (type === 'iframe') {
      await this.#server.guard(pipe, session)
      await pipe.send('Target.setAutoAttach', AUTO_ATTACH, session)
    }
    // Also before it is closed: its opener would wait for ever.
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
      // Unless another page was asked for meanwhile, somebody has pressed Escape.
      if (navigation === this.#navigation) await this.#navigate(open, url)
    } else if (errorText) {
      this.loading = false
      // The protocol names no code; -2 is the general failure.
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
    // Its frame would stand beyond the screen, and the bar that scrolls the page with it.
    if (screenWidth <= width || screenHeight <= height) await this.#setState('maximized')
  }

  /** Full screen is what a window manager makes of it. Without one, the window would keep its size. */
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

/** Of the window's screen, as its page sees it. */
async function sizeOf({ browser, session }: OpenWindow, expression: string): Promise<[number, number]> {
  const { result } = await browser.pipe.send('Runtime.evaluate', { expression, returnByValue: true }, session)
  return (result as { value: [number, number] }).value
}

const NEXT_PRESS = `new Promise((resolve) => {
  addEventListener('pointerdown', () => resolve(), { capture: true, once: true })
})`

const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }

/** An empty page in the colour of the application's own. Its keys would go to the browser. */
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
    // The pipe to a browser that ends breaks first, which tells nothing.
    return await Promise.race([open.catch(() => failure), failure])
  } finally {
    clearTimeout(limit)
  }
}
