import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { messageOf } from '@zelmora/basics'
import type { Project } from '@zelmora/project-schema'
import { RpcError } from '../../base/errors.ts'
import type { SystemLog } from '../../base/system-log.ts'
import {
  isOwnPackage,
  type OpenedDocument,
  type OpenedFile,
  type OpenRequest,
  PackageUnread,
} from './open-file.ts'

/** `opened` holds the project with empty lists, whose items follow. */
export type OpenerMessage =
  | { t: 'opened'; opened: OpenedFile | OpenedDocument }
  | { t: 'items'; list: keyof Project; json: string }
  | { t: 'end' }
  | { t: 'failed'; message: string; unread: boolean }

/** A project document of 100 MB needs this much. */
const LIMITS = {
  memoryMb: 1024,
  timeMs: 120_000,
}

/** The members that the rest of the engine uses. */
export type Opener = Pick<ProjectOpener, 'open' | 'stop'>

const ENGINE_STOPS = 'the engine stops'
const TOO_MUCH = 'The file cannot be opened: it is too large or made to exhaust the station'

/**
 * The process that opened a file died or hung. For a package that ran here before, this does not mean that it is bad.
 */
export class OpenerEnded extends RpcError {
  readonly hung: boolean

  constructor(message: string, hung: boolean) {
    super('not_deployable', message)
    this.hung = hung
  }
}

/**
 * Opens packages, kits and project documents, each in a process of its own with a memory and a time limit: whatever a
 * file was made to do, it harms that process and not the station. A thread would not do: one that runs out of memory
 * may end the engine, and one that reads a long text cannot be stopped.
 */
export class ProjectOpener {
  readonly #parts: { log: Pick<SystemLog, 'sink'> }
  readonly #running = new Set<ChildProcess>()
  readonly #limits: typeof LIMITS
  #stopped = false

  constructor(parts: { log: Pick<SystemLog, 'sink'> }, limits = LIMITS) {
    this.#parts = parts
    this.#limits = limits
  }

  /** Fails for a file of another kind than was asked for, and for one that passes the limits. */
  open(request: OpenRequest & { for: 'preview' }, text: Uint8Array): Promise<OpenedDocument>
  open(request: Exclude<OpenRequest, { for: 'preview' }>, bytes?: Uint8Array): Promise<OpenedFile>
  async open(request: OpenRequest, bytes?: Uint8Array): Promise<OpenedFile | OpenedDocument> {
    if (this.#stopped) throw new Error(ENGINE_STOPS)
    const timeMs = isOwnPackage(request) ? request.timeMs : this.#limits.timeMs
    let hung = false
    const endedEarly = (how: string) => {
      if (this.#stopped) return new Error(ENGINE_STOPS)
      const reason = hung ? `took longer than ${timeMs / 1000} s` : `ended with ${how}`
      this.#parts.log.sink('warn', `a file could not be opened: its process ${reason}`)
      const tryAgain = `The package could not be opened this time: the process that read it ${reason}. Try again.`
      return new OpenerEnded(isOwnPackage(request) ? tryAgain : TOO_MUCH, hung)
    }
    const child = await this.#startProcess().catch((error) => {
      throw endedEarly(messageOf(error))
    })
    const timer = setTimeout(() => {
      hung = true
      child.kill('SIGKILL')
    }, timeMs)
    try {
      const result = this.#resultOf(child, endedEarly)
      // A process that ends early does not take all bytes. Its exit tells of the failure.
      child.stdin!.on('error', () => {})
      child.send(request, () => {})
      child.stdin!.end(bytes)
      return await result
    } finally {
      clearTimeout(timer)
      this.#running.delete(child)
      child.kill('SIGKILL')
    }
  }

  /** Fails where the system has no memory or no file handles left for another process. */
  async #startProcess(): Promise<ChildProcess> {
    const child = fork(join(import.meta.dirname, 'opener-process.mjs'), {
      // Most of what is made of a project stays until the end: with more room for what is new (in MB), less time goes
      // into looking for what does not.
      execArgv: [`--max-old-space-size=${this.#limits.memoryMb}`, '--max-semi-space-size=32'],
      serialization: 'advanced',
      stdio: ['pipe', 'ignore', 'ignore', 'ipc'],
    })
    // A process that could not be started may have no streams. Its error, which follows, tells the reason.
    if (child.pid === undefined) throw (await once(child, 'error'))[0]
    this.#running.add(child)
    return child
  }

  #resultOf(child: ChildProcess, endedEarly: (how: string) => Error): Promise<OpenedFile | OpenedDocument> {
    return new Promise((resolve, reject) => {
      let opened: OpenedFile | OpenedDocument
      child.on('message', (message: OpenerMessage) => {
        if (message.t === 'opened') opened = message.opened
        else if (message.t === 'items') addItems(opened.project!, message)
        else if (message.t === 'end') resolve(opened)
        else reject(new (message.unread ? PackageUnread : Error)(message.message))
      })
      child.on('error', (error) => reject(endedEarly(error.message)))
      child.on('exit', (code, signal) => {
        // A process whose result has arrived was ended on purpose.
        if (!this.#running.has(child)) return
        const fail = () => reject(endedEarly(signal ?? String(code)))
        // The last messages of the process may still be on their way.
        if (child.connected) child.once('disconnect', fail)
        else fail()
      })
    })
  }

  /** Ends all opening processes, since the engine stops. */
  stop(): void {
    this.#stopped = true
    for (const child of this.#running) child.kill('SIGKILL')
  }
}

function addItems(project: Project, { json, list }: OpenerMessage & { t: 'items' }): void {
  const all = project[list] as unknown[]
  for (const item of JSON.parse(json)) all.push(item)
}
