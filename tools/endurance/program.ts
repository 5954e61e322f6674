import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createWriteStream, type WriteStream } from 'node:fs'
import { createInterface } from 'node:readline'

export interface ProgramSettings {
  args: readonly string[]
  env?: Record<string, string>
  /** The line by which the program tells that it is ready. */
  ready: RegExp
  /** The file with everything that the program prints. */
  logFile: string
}

/** A Node program that can be killed, held up and started again. */
export class Program {
  readonly #settings: ProgramSettings
  readonly #log: WriteStream
  #child: ChildProcess | undefined
  #exited: Promise<unknown> = Promise.resolve()

  constructor(settings: ProgramSettings) {
    this.#settings = settings
    this.#log = createWriteStream(settings.logFile, { flags: 'a' })
    // The program ends with this process, also when somebody interrupts the run.
    process.on('exit', () => this.#child?.kill('SIGKILL'))
  }

  async start(): Promise<void> {
    const { args, env, logFile, ready } = this.#settings
    const child = spawn(process.execPath, args, {
      env: { ...process.env, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    this.#child = child
    this.#exited = once(child, 'exit')
    child.stderr.pipe(this.#log, { end: false })
    child.stdout.pipe(this.#log, { end: false })
    const isReady = await new Promise<boolean>((resolve) => {
      createInterface(child.stdout)
        .on('line', (line) => ready.test(line) && resolve(true))
        .on('close', () => resolve(false))
    })
    if (!isReady) throw new Error(`${args.join(' ')} did not start; see ${logFile}`)
  }

  /** Ends the program as a power cut does. */
  kill(): Promise<void> {
    return this.#end('SIGKILL')
  }

  stop(): Promise<void> {
    return this.#end('SIGTERM')
  }

  async #end(signal: NodeJS.Signals): Promise<void> {
    this.#child?.kill(signal)
    await this.#exited
  }

  /** Stops the program without ending it. */
  freeze(): void {
    this.#child?.kill('SIGSTOP')
  }

  thaw(): void {
    this.#child?.kill('SIGCONT')
  }
}
