import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'

/** A screen for machines without one: an X server in memory, with a small window manager unless it is `bare`. */
export class VirtualScreen {
  readonly display: string
  readonly #processes: ChildProcess[]

  private constructor(display: string, processes: ChildProcess[]) {
    this.display = display
    this.#processes = processes
  }

  static async start({ bare = false, size = '1280x800' } = {}): Promise<VirtualScreen> {
    const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    })
    const [number] = await once(server.stdio[3] as Readable, 'data')
    const display = `:${String(number).trim()}`
    const env = { ...process.env, DISPLAY: display }
    const managers = bare ? [] : [spawn('openbox', [], { stdio: 'ignore', env })]
    return new VirtualScreen(display, [...managers, server])
  }

  /** Presses keys such as "ctrl+n" in the window that has the focus. */
  press(...keys: string[]): void {
    this.#run('key', '--clearmodifiers', ...keys)
  }

  type(text: string): void {
    this.#run('type', text)
  }

  click(x: number, y: number): void {
    this.#run('mousemove', String(x), String(y), 'click', '1')
  }

  /** The titles of the windows that can be seen. */
  windowTitles(): string[] {
    const ids = this.#run('search', '--onlyvisible', '--name', '').split('\n').filter(Boolean)
    return ids.map((id) => this.#run('getwindowname', id).trim()).filter(Boolean)
  }

  /** The title of the window that gets the keys. */
  activeTitle(): string {
    return this.#run('getactivewindow', 'getwindowname').trim()
  }

  async stop(): Promise<void> {
    for (const child of this.#processes) {
      if (child.exitCode !== null || child.signalCode !== null) continue
      child.kill('SIGKILL')
      await once(child, 'exit')
    }
  }

  #run(...args: string[]): string {
    try {
      return execFileSync('xdotool', args, {
        env: { ...process.env, DISPLAY: this.display },
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'ignore'],
      })
    } catch {
      // A search without a result counts as a failure.
      return ''
    }
  }
}
