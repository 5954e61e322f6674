import { EventEmitter } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { notAnswered, within } from '@zelmora/basics'
import { machineTime } from '@zelmora/basics/node'
import {
  type BrowseNode,
  type DriverDiagnostics,
  type DriverItem,
  type DriverReport,
  type DriverRequest,
  type DriverStatus,
  type DriverValue,
  type DriverWriteItem,
  type DriverWriteResult,
  type LogLevel,
  WRITE_MUST_START_MS,
} from '@zelmora/plugin-api'
import type { Connection } from '@zelmora/project-schema'
import type { ChildExit } from '../base/supervised-child.ts'
import { DriverSeat } from './driver-seat.ts'

export interface DriverEvents {
  values: [items: DriverValue[]]
  status: [status: DriverStatus]
  /** An unexpected exit, with its cause. */
  crash: [cause: string]
  log: [level: LogLevel, message: string]
  /** The driver has heard nothing from the engine for too long, and switches these entrusted outputs off. */
  switchedOff: [tags: string[]]
  /** The host process runs. */
  ready: []
  /** The driver has called its device for the first time, if in vain. */
  called: []
}

/** What the engine needs of the supervisor of one connection's driver process. */
export interface DriverProcess {
  readonly status: DriverStatus
  readonly lastError?: string | undefined
  readonly diag: DriverDiagnostics
  /** How often the process was started again after an unexpected exit. */
  readonly restarts: number
  on<E extends keyof DriverEvents>(event: E, listener: (...args: DriverEvents[E]) => void): unknown
  start(): void
  /** Completes once the process has exited or was killed; never fails. */
  stop(): Promise<void>
  /**
   * Answers one result for each item, and never fails. A value for which the device is not free within `startWithinMs`
   * is never sent.
   */
  write(items: DriverWriteItem[], startWithinMs?: number): Promise<DriverWriteResult[]>
  /** Hands over the safe values of all outputs that are on: the driver writes them if the engine cannot any more. */
  entrust(outputs: DriverWriteItem[]): void
  browse(nodeId: string): Promise<BrowseNode[]>
  /** Settings merged over the connection's own at the next start, such as its password. */
  setExtra(extra: Record<string, unknown>): void
  refreshDiag(): void
}

/** Makes the supervisor of a connection, not yet started. */
export type DriverFactory = (
  connection: Connection,
  items: DriverItem[],
  hostScript: string,
  extra?: Record<string, unknown>,
) => DriverProcess

type DriverAnswer = DriverReport & { t: 'writeResult' | 'browseResult' }

/** An OPC UA server may ask the device behind it. Its client gives up an answer after this time. */
const OPCUA_ANSWER_MS = 15_000
/** What the driver has to pass on how a write ended. */
const DRIVER_ANSWER_MS = 500
const BROWSE_TIMEOUT_MS = 10_000

/** Runs the driver host of one connection in a child process of the engine. */
export class DriverProc extends EventEmitter<DriverEvents> implements DriverProcess {
  readonly #child: DriverSeat
  readonly #writeTimeoutMs: number
  #extra: Record<string, unknown>
  /** Completes when the driver has called its device, if in vain. */
  readonly #firstCall = new Promise<void>((resolve) => this.once('called', resolve))
  #hasCalled = false
  status: DriverStatus = 'stopped'
  restarts = 0
  /** Why the connection is in trouble. */
  lastError: string | undefined
  diag: DriverDiagnostics = { status: 'stopped', reads: 0, writes: 0, errors: 0 }

  constructor(...[connection, items, hostScript, extra = {}]: Parameters<DriverFactory>) {
    super()
    this.#extra = extra
    const { id, params } = connection
    // As a device has to answer a question before, it needs no longer for the write itself.
    const answerMs = 'timeoutMs' in params ? Math.min(params.timeoutMs, WRITE_MUST_START_MS) : OPCUA_ANSWER_MS
    this.#writeTimeoutMs = WRITE_MUST_START_MS + answerMs + DRIVER_ANSWER_MS
    this.#child = new DriverSeat(connection, hostScript, {
      init: () => {
        const conn = { ...connection, params: { ...params, ...this.#extra } } as Connection
        return { t: 'init', conn, items } satisfies DriverRequest
      },
      ready: () => this.emit('ready'),
      log: (level, message) => this.emit('log', level, `[${id}] ${message}`),
      message: (report) => this.#receive(report),
      exited: (exit) => this.#exited(exit),
    })
  }

  pid(): number | undefined {
    return this.#child.pid
  }

  setExtra(extra: Record<string, unknown>): void {
    this.#extra = extra
  }

  start(): void {
    this.#child.start()
  }

  async stop(): Promise<void> {
    if (await this.#child.stop()) this.#setStatus('stopped')
  }

  kill(): void {
    this.#child.kill()
  }

  refreshDiag(): void {
    this.#child.send({ t: 'diag' } satisfies DriverRequest)
  }

  entrust(outputs: DriverWriteItem[]): void {
    this.#child.send({ t: 'entrust', outputs } satisfies DriverRequest)
  }

  /**
   * A slow device may still carry out a write that has begun: the write is not called failed before its driver says so.
   * What a project writes when it starts waits until its driver has called the device, but nothing waits for the end of
   * an outage.
   */
  async write(
    items: DriverWriteItem[],
    startWithinMs = Number.POSITIVE_INFINITY,
  ): Promise<DriverWriteResult[]> {
    const msLeft = Math.min(startWithinMs, WRITE_MUST_START_MS)
    const startBefore = machineTime() + msLeft
    if (!this.#hasCalled && this.#child.pid !== undefined) await within(msLeft, this.#firstCall)
    const answer = await this.#child.request({ t: 'write', items, startBefore }, this.#writeTimeoutMs)
    if (answer.outcome === 'answer') return (answer.message as DriverAnswer & { t: 'writeResult' }).results
    const error = {
      timeout: notAnswered('write timeout'),
      exited: notAnswered('driver exited'),
      stopped: notAnswered('driver stopped'),
      'not running': 'driver not running',
    }[answer.outcome]
    return items.map(({ id }) => ({ id, ok: false, error }))
  }

  async browse(nodeId: string): Promise<BrowseNode[]> {
    const answer = await this.#child.request({ t: 'browse', nodeId }, BROWSE_TIMEOUT_MS)
    if (answer.outcome === 'answer') {
      const { error, nodes } = answer.message as DriverAnswer & { t: 'browseResult' }
      if (!nodes) throw new Error(error)
      return nodes
    }
    if (answer.outcome === 'not running') await pause(BROWSE_TIMEOUT_MS)
    const exited = answer.outcome === 'exited' || answer.outcome === 'stopped'
    throw new Error(exited ? 'driver exited' : 'browse timeout')
  }

  #receive(report: DriverReport): void {
    if (report.t === 'values') this.emit('values', report.items)
    else if (report.t === 'diag') this.diag = report.diag
    else if (report.t === 'switchedOff') this.emit('switchedOff', report.ids)
    else if (report.t === 'status') {
      if (report.error) this.lastError = report.error
      if (report.status === 'connected') {
        this.lastError = undefined
        this.#child.resetPause()
      }
      this.#setStatus(report.status)
    }
  }

  #exited(exit: ChildExit): void {
    this.restarts += 1
    this.lastError =
      exit.reason === 'hung'
        ? 'DriverHung: the driver process stopped answering and was killed'
        : `DriverExited: the driver process exited (${exit.how})`
    this.#setStatus('backoff')
    this.emit('crash', this.lastError)
  }

  /** The cause of a status has to be set before this, since listeners read it. */
  #setStatus(status: DriverStatus): void {
    this.status = status
    if (status !== 'connecting' && !this.#hasCalled) {
      this.#hasCalled = true
      this.emit('called')
    }
    this.emit('status', status)
  }
}
