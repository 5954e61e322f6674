import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { buildSync } from 'esbuild'
import { type Accelerator, BrowserWindow } from '../src/browser/app-window.ts'
import { findBrowser } from '../src/browser/launch.ts'
import type { KeyPattern } from '../src/page/key-patterns.ts'

const ORIGIN = 'https://application.internal'

/** This page runs the code that the test sends, and keeps its bridge as `host`. */
const PAGE_SCRIPT = `
const host = window.host
const AsyncFunction = (async () => {}).constructor
host.on('run', async ({ id, code }) => {
  try {
    host.send('ran', { id, result: await new AsyncFunction(code)() })
  } catch (error) {
    host.send('ran', { id, error: String(error) })
  }
})
host.send('ran', { id: 'started' })
`

/** A real window on a page of the test. */
export class TestWindow {
  readonly folder = mkdtempSync(join(tmpdir(), 'window-test-'))
  readonly window: BrowserWindow
  readonly newWindows: string[] = []
  readonly events: unknown[][] = []
  readonly handlers = new Map<string, (payload: unknown) => unknown>()
  readonly messages: [channel: string, payload: unknown][] = []
  swallowed: KeyPattern[] = []
  readonly #answers = new Map<unknown, (answer: { result?: unknown; error?: string }) => void>()
  #lastId = 0
  #started = Promise.resolve()

  constructor(options: { kiosk?: boolean; accelerators?: Accelerator[] } = {}) {
    const pages = join(this.folder, 'pages')
    mkdirSync(pages)
    // The browser drops key presses for a page that has shown nothing yet.
    writeFileSync(
      join(pages, 'index.html'),
      '<title>Test page</title><body>text<script src="/page.js"></script>',
    )
    writeFileSync(join(pages, 'page.js'), PAGE_SCRIPT)
    this.window = new BrowserWindow(
      1,
      {
        title: 'Test',
        width: 800,
        height: 600,
        minWidth: 0,
        minHeight: 0,
        kiosk: options.kiosk ?? false,
        background: { light: '#ffffff', dark: '#000000' },
        pages: {
          origin: ORIGIN,
          folder: pages,
          contentSecurityPolicy: "default-src 'self' 'unsafe-inline' 'unsafe-eval'; frame-src 'self' blob:",
        },
        bridge: bridgeScript(),
        swallowedKeys: () => this.swallowed,
        devToolsAllowed: () => false,
        onNewWindow: (url) => this.newWindows.push(url),
        savePathFor: (name) => join(this.folder, name),
      },
      {
        browser: findBrowser()!,
        profile: join(this.folder, 'profile'),
        invoke: (_window, channel, payload) => this.handlers.get(channel)?.(payload),
        message: (_window, channel, payload) => this.#receive(channel, payload),
        accelerators: () => options.accelerators ?? [],
        opened: () => {},
        chooseSavePath: async () => null,
      },
    )
    for (const event of ['load-start', 'load-end', 'load-failed', 'crashed', 'closed']) {
      this.window.on(event, (...details: unknown[]) => this.events.push([event, ...details]))
    }
  }

  /** Opens the window. Completes once code can be run in the page. */
  async open(path = '/'): Promise<void> {
    this.expectPage()
    await this.window.load(`${ORIGIN}${path}`)
    await this.#started
  }

  /** From now on, `run` waits for a new page. */
  expectPage(): void {
    this.#started = new Promise((resolve) => this.#answers.set('started', () => resolve()))
  }

  /** Runs the body of an asynchronous function in the page. */
  async run(code: string): Promise<unknown> {
    await this.#started
    this.#lastId += 1
    const id = this.#lastId
    const answer = new Promise<{ result?: unknown; error?: string }>((resolve) =>
      this.#answers.set(id, resolve),
    )
    this.window.send('run', { id, code })
    const { result, error } = await answer
    if (error !== undefined) throw new Error(error)
    return result
  }

  crashPage(): void {
    const pids = execFileSync('pgrep', ['-f', `type=renderer.*${this.folder}`], { encoding: 'utf8' })
    // A sandboxed page survives the signals of a crash when they come from outside, so that it is killed.
    for (const pid of pids.trim().split('\n')) process.kill(Number(pid), 'SIGKILL')
  }

  async close(): Promise<void> {
    await this.window.close()
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }

  #receive(channel: string, payload: unknown): void {
    if (channel !== 'ran') {
      this.messages.push([channel, payload])
      return
    }
    const answer = payload as { id: unknown; result?: unknown; error?: string }
    this.#answers.get(answer.id)?.(answer)
    this.#answers.delete(answer.id)
  }
}

function bridgeScript(): string {
  const { outputFiles } = buildSync({
    stdin: {
      contents: `import { openPageBridge } from './page-bridge.ts'
        window.host = openPageBridge()
        window.host?.onPort('port', (port) => { window.port = port })`,
      // Found by the package's name, since a benchmark runs from another folder.
      resolveDir: dirname(createRequire(import.meta.url).resolve('@zelmora/desktop/page')),
    },
    bundle: true,
    format: 'iife',
    write: false,
  })
  return outputFiles[0]!.text
}
