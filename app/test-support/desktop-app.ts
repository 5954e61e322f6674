import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { browserPath } from '@zelmora/ui/test-support/installed-browser'
import { chromium, type Page } from 'playwright-core'
import { vi } from 'vitest'

const root = join(import.meta.dirname, '..', '..')

/** Builds the application. `pageScript` takes the place of its own page. */
export async function buildApplication(pageScript?: string): Promise<string> {
  const { buildProduct } = await import(pathToFileURL(join(root, 'tools', 'build-product.mjs')).href)
  const cache = join(root, 'node_modules', '.cache')
  mkdirSync(cache, { recursive: true })
  // Built below node_modules, so that the packages that are not bundled are found.
  const folder = mkdtempSync(join(cache, 'application-'))
  buildProduct(folder)
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  if (pageScript) writeFileSync(join(folder, 'window', 'main.js'), pageScript)
  return folder
}

/** The application as a user starts it, on folders of its own. */
export class DesktopApp {
  readonly userData = mkdtempSync(join(tmpdir(), 'application-test-'))
  readonly dataDir = join(this.userData, 'runtime-data')
  readonly #build: string
  readonly #display: string
  readonly #env: NodeJS.ProcessEnv = {}
  /** A shell command that each start begins with. */
  #limits = ''
  process!: ChildProcess
  exited!: Promise<number | string>

  constructor(build: string, display: string) {
    this.#build = build
    this.#display = display
  }

  start(...args: string[]): void {
    this.process = this.launch(...args)
    this.exited = once(this.process, 'exit').then(([code, signal]) => code ?? signal)
  }

  /** Starts the application in a browser that the test can steer as well, and answers the window's page. */
  async open(...args: string[]): Promise<Page> {
    this.#setBrowser(`exec ${browserPath()} --remote-debugging-port=0 "$@"`)
    const portFile = join(this.userData, 'Window', 'DevToolsActivePort')
    rmSync(portFile, { force: true })
    this.start(...args)
    // The browser makes the file before it writes the port and its path into it.
    const port = await eventually(() => /^(\d+)\n\S/.exec(readFileSync(portFile, 'utf8'))![1])
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    return eventually(() => {
      const page = browser.contexts()[0]?.pages()[0]
      if (!page) throw new Error('No page yet')
      return page
    })
  }

  /** Fills the disk, as it were: from the next start on, no file can grow, and the browser cannot open its history. */
  fillDisk(): void {
    this.#limits = `trap '' XFSZ; ulimit -S -f 0;`
    // The browser itself must be able to write files, by which its processes share memory.
    this.#setBrowser(`ulimit -S -f unlimited; exec ${browserPath()} "$@"`)
    const history = join(this.userData, 'Window', 'Default', 'History')
    rmSync(history, { force: true })
    mkdirSync(history)
  }

  /** Starts another instance on the same folders. */
  launch(...args: string[]): ChildProcess {
    const program = join(this.#build, 'zelmora-runtime')
    return spawn('sh', ['-c', `${this.#limits} exec "$0" "$@"`, program, ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: {
        ...process.env,
        DISPLAY: this.#display,
        ZM_USER_DATA: this.userData,
        ZM_AUTOSTART_DIR: join(this.userData, 'autostart'),
        ZM_DISABLE_UPDATES: '1',
        ZM_BOOT_TIMEOUT_MS: '60000',
        ...this.#env,
      },
    })
  }

  /** All processes that the main one has started, each with its command. */
  descendants(): { pid: number; command: string }[] {
    const lines = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' }).trim().split('\n')
    const all = lines.map((line) => {
      const [pid, parent, ...command] = line.trim().split(/\s+/)
      return { pid: Number(pid), parent: Number(parent), command: command.join(' ') }
    })
    const below = (pid: number): typeof all =>
      all.filter(({ parent }) => parent === pid).flatMap((child) => [child, ...below(child.pid)])
    return below(this.process.pid!)
  }

  kill(command: string, signal: NodeJS.Signals = 'SIGKILL'): void {
    const found = this.descendants().filter((child) => child.command.includes(command))
    if (found.length === 0) throw new Error(`No process "${command}" runs`)
    for (const { pid } of found) process.kill(pid, signal)
  }

  async end(): Promise<void> {
    if (this.process.exitCode === null && this.process.signalCode === null) {
      this.process.kill()
      await this.exited
    }
    rmSync(this.userData, { recursive: true, force: true, maxRetries: 10 })
  }

  #setBrowser(command: string): void {
    const program = join(this.userData, 'browser')
    writeFileSync(program, `#!/bin/sh\n${command}\n`, { mode: 0o755 })
    this.#env.ZM_BROWSER = program
  }
}

function eventually<Result>(read: () => Result): Promise<Result> {
  return vi.waitFor(read, { timeout: 50_000, interval: 50 })
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}
