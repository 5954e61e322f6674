import { type ChildProcess, fork } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { ForkOptions, UtilityProcess } from '../platform.ts'
import type { MessageFromChild, MessageToChild } from './child-messages.ts'

/** A Node process with a channel that carries messages, which may hold bytes, and the frames of ports. */
export class ForkedProcess implements UtilityProcess {
  readonly #child: ChildProcess
  readonly #events = new EventEmitter()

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
    this.send({ type: 'message', data: message })
  }

  /** Sends one of the platform's own messages. */
  send(message: MessageToChild): void {
    if (this.#child.connected) this.#child.send(message, () => {})
  }

  kill(): void {
    this.#child.kill('SIGKILL')
  }
}
