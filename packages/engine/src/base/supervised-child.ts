import { type ChildProcess, fork } from 'node:child_process'
import { GrowingPause, SilenceWatch, within } from '@zelmora/basics'
import { awaitAnswer, waitsForDisk } from '@zelmora/basics/node'
import type { LogLevel } from '@zelmora/plugin-api'
import { type Clock, systemClock } from './clock.ts'

/** Besides its own messages every child says "ready" and "log"; an answer repeats the `reqId` of its request. */
export interface ChildMessage {
  t: string
  reqId?: number
}

interface ChildSettings {
  /** The path of the child's script. */
  script: string
  /** Added to the engine's own environment. */
  env?: Record<string, string>
  /** Options of the runtime, such as a limit for its memory. */
  execArgv?: string[]
  clock?: Pick<Clock, 'monotonic'>
}

/**
 * Why a child that should run does not. "hung": it was killed for its silence. "exited": it ended by itself, in the way
 * that `how` tells.
 */
export type ChildExit = { reason: 'hung' } | { reason: 'exited'; how: string }

export interface ChildOwner<FromChild> {
  /** The first messages to every child that is started. */
  init(): object | object[]
  ready?(message: FromChild): void
  log(level: LogLevel, text: string, message: FromChild): void
  /** Takes every message that is not "ready", "log" or an answer. */
  message(message: FromChild): void
  /** Told after requests without an answer have failed. The child starts again by itself. */
  exited(exit: ChildExit): void
}

export type Answer<FromChild> =
  { outcome: 'answer'; message: FromChild } | { outcome: 'timeout' | 'exited' | 'stopped' | 'not running' }

const STOP_TIMEOUT_MS = 2000

/** Runs a script as a child process, starts it again when it ends or hangs, and matches answers to requests. */
export class SupervisedChild<FromChild extends ChildMessage> {
  readonly #settings: ChildSettings
  readonly #owner: ChildOwner<FromChild>
  readonly #clock: Pick<Clock, 'monotonic'>
  readonly #pending = new Map<number, (answer: Answer<FromChild>) => void>()
  #child: ChildProcess | undefined
  /** Completes after the last message of the child, and tells how the child ended. */
  #exit: Promise<string> = Promise.resolve('')
  #wanted = false
  #stopping: Promise<void> | undefined
  #hung = false
  #silence: SilenceWatch | undefined
  #restart: NodeJS.Timeout | undefined
  readonly #pause = new GrowingPause()
  #requests = 0
  #restarts = 0

  constructor(settings: ChildSettings, owner: ChildOwner<FromChild>) {
    this.#settings = settings
    this.#owner = owner
    this.#clock = settings.clock ?? systemClock
  }

  get pid(): number | undefined {
    return this.#child?.pid
  }

  /** Requests that wait for their answer. */
  get pending(): number {
    return this.#pending.size
  }

  /** How often the child was started again after it ended by itself. */
  get restarts(): number {
    return this.#restarts
  }

  /** Does nothing while a child runs. During a stop, the next child starts when the old one is gone. */
  start(): void {
    this.#wanted = true
    clearTimeout(this.#restart)
    if (!this.#child) this.#launch()
  }

  /** Asks the child to end, and kills it when it has not done so in time. Answers whether there was one. */
  async stop(): Promise<boolean> {
    this.#wanted = false
    clearTimeout(this.#restart)
    const child = this.#child
    if (!child) return false
    this.#stopping ??= this.#end(child)
    await this.#stopping
    return true
  }

  /** Ends the child like a crash, after which it starts again. */
  kill(): void {
    this.#child?.kill('SIGKILL')
  }

  /** Called when the child has done some work: the next restart need not wait long. */
  resetPause(): void {
    this.#pause.reset()
  }

  /** A message is lost when no child runs. */
  send(message: object): void {
    // A failure means that the channel has closed, and the child's exit tells of that.
    if (this.#child?.connected) this.#child.send(message, () => {})
  }

  request(message: object, timeoutMs: number): Promise<Answer<FromChild>> {
    if (!this.#child) return Promise.resolve({ outcome: 'not running' })
    this.#requests += 1
    const reqId = this.#requests
    return new Promise((resolve) => {
      const finish = (answer: Answer<FromChild>) => {
        endWait()
        this.#pending.delete(reqId)
        resolve(answer)
      }
      const timeOut = () => finish({ outcome: 'timeout' })
      const endWait = awaitAnswer(timeoutMs, timeOut, () => this.#clock.monotonic())
      this.#pending.set(reqId, finish)
      this.send({ ...message, reqId })
    })
  }

  #launch(): void {
    const { env, execArgv = [], script } = this.#settings
    const child = fork(script, {
      env: { ...process.env, ...env },
      execArgv,
      serialization: 'advanced',
      stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    })
    this.#child = child
    this.#hung = false
    child.on('message', (message) => {
      if (child === this.#child) this.#receive(message as FromChild)
    })
    this.#exit = exitOf(child)
    this.#exit.then((how) => this.#ended(child, how))
    for (const message of [this.#owner.init()].flat()) this.send(message)
    this.#silence = new SilenceWatch({
      ask: () => this.send({ t: 'diag' }),
      isExcused: () => waitsForDisk(child.pid),
      hung: () => {
        this.#hung = true
        child.kill('SIGKILL')
      },
      now: () => this.#clock.monotonic(),
    })
  }

  #receive(message: FromChild): void {
    this.#silence?.heard()
    if (message.reqId !== undefined) {
      // Answers that come too late have no entry here, since nobody waits for them any more.
      this.#pending.get(message.reqId)?.({ outcome: 'answer', message })
    } else if (message.t === 'ready') {
      this.#owner.ready?.(message)
    } else if (message.t === 'log') {
      const { level, msg } = message as ChildMessage as ChildMessage & { level: LogLevel; msg: string }
      this.#owner.log(level, msg, message)
    } else {
      this.#owner.message(message)
    }
  }

  #ended(child: ChildProcess, how: string): void {
    if (child !== this.#child) return
    this.#forget(this.#stopping ? 'stopped' : 'exited')
    if (this.#stopping) return
    this.#restart = setTimeout(() => {
      this.#restarts += 1
      this.#launch()
    }, this.#pause.take())
    this.#owner.exited(this.#hung ? { reason: 'hung' } : { reason: 'exited', how })
  }

  async #end(child: ChildProcess): Promise<void> {
    this.#silence?.end()
    this.send({ t: 'stop' })
    await within(STOP_TIMEOUT_MS, this.#exit)
    if (child === this.#child) {
      child.kill('SIGKILL')
      this.#forget('stopped')
    }
    this.#stopping = undefined
    if (this.#wanted) this.start()
  }

  #forget(outcome: 'exited' | 'stopped'): void {
    this.#child = undefined
    this.#silence?.end()
    for (const finish of this.#pending.values()) finish({ outcome })
  }
}

function exitOf(child: ChildProcess): Promise<string> {
  return new Promise((resolve) => {
    child.on('exit', (code, signal) => {
      const end = () => resolve(signal ?? String(code))
      if (child.connected) child.once('disconnect', end)
      else end()
    })
    child.on('error', (error: NodeJS.ErrnoException) => {
      if (child.pid === undefined) resolve(error.code ?? error.message)
    })
  })
}
