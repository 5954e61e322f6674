import { type ChildProcess, fork } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { ForkOptions, UtilityProcess } from '../platform.ts'
import type { MessageFromChild, MessageToChild } from './child-messages.ts'

/**
 * Longer bytes are sent ahead of their message, in parts of this size: as a whole, they would hold up all other
 * messages.
 */
const PART_BYTES = 2 ** 20

/** A Node process with a channel that carries messages, bytes of any length and the frames of ports. */
export class ForkedProcess implements UtilityProcess {
  readonly #child: ChildProcess
  readonly #events = new EventEmitter()
  #lastId = 0

  constructor(script: string, { name, env }: ForkOptions) {
    this.#child = fork(script, [], {
      env: env as NodeJS.ProcessEnv,
      execArgv: [`--title=${name}`],
      serialization: 'advanced',
      // Ctrl+C in a terminal must reach only the main process, which stops the others in order.
      detached: process.platform !== 'win32',
    })
    this.#child.on('message', (message: MessageFromChild) => {
      this.#events.emit(message.type, message.type === 'message' ? message.data : message)
    })
    this.#child.on('exit', (code, signal) => this.#events.emit('exit', code ?? signal ?? 0))
    this.#child.on('error', () => {
      // A process that could not be started has no exit of its own.
      if (this.#child.pid === undefined) this.#events.emit('exit', 'not started')
    })
  }

  get pid(): number | undefined {
    return this.#child.pid
  }

  on(event: string, listener: (message: never) => void): void {
    this.#events.on(event, listener as (message: unknown) => void)
  }

  post(message: object): void {
    void this.#post(message)
  }

  /** Sends one of the platform's own messages. */
  send(message: MessageToChild): void {
    if (this.#child.connected) this.#child.send(message, () => {})
  }

  kill(): void {
    this.#child.kill('SIGKILL')
  }

  async #post(message: object): Promise<void> {
    const long: [number, Uint8Array][] = []
    const data = this.#cutOut(message, long)
    for (const [id, bytes] of long) {
      for (let start = 0; start < bytes.length; start += PART_BYTES) {
        await this.#sendPart(id, bytes.subarray(start, start + PART_BYTES))
      }
    }
    this.send({ type: 'message', data })
  }

  #sendPart(id: number, bytes: Uint8Array): Promise<void> {
    return new Promise((resolve) => {
      if (this.#child.connected) this.#child.send({ type: 'part', id, bytes }, () => resolve())
      else resolve()
    })
  }

  #cutOut(value: unknown, long: [number, Uint8Array][]): unknown {
    if (value instanceof Uint8Array) {
      if (value.length <= PART_BYTES) return value
      this.#lastId += 1
      long.push([this.#lastId, value])
      return { $parts: this.#lastId }
    }
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [name, this.#cutOut(member, long)]),
    )
  }
}
