import { EventEmitter } from 'node:events'
import type {
  BrowseNode,
  DriverDiagnostics,
  DriverItem,
  DriverStatus,
  DriverWriteItem,
  TagValue,
} from '@zelmora/plugin-api'
import type { Connection } from '@zelmora/project-schema'
import type { DriverEvents, DriverFactory, DriverProcess } from '../src/connections/driver-process.ts'

/** A good value as a driver delivers it. */
export const reading = (v: TagValue) => ({ v, q: 'good' as const, ts: Date.now() })

/** A field device with its driver, without a process: it takes what is written to it and reports it back. */
export class PlayedDevice extends EventEmitter<DriverEvents> implements DriverProcess {
  readonly connection: Connection
  readonly items: readonly DriverItem[]
  extra: Record<string, unknown>
  status: DriverStatus = 'stopped'
  lastError: string | undefined
  diag: DriverDiagnostics = { status: 'stopped', reads: 0, writes: 0, errors: 0 }
  restarts = 0
  /** The number of driver processes that run. With more than one, the others would have no owner. */
  running = 0
  /** How long a stop takes. */
  exit: Promise<void> = Promise.resolve()
  /** Whether the device reports nothing by itself, so that the test plays its reports. */
  silent = false
  /** The values that have arrived, in order. */
  readonly written: [tag: string, value: unknown][] = []
  /** The outputs that the driver would switch off if the engine fell silent. */
  entrusted: DriverWriteItem[] = []
  /** Answers why the device does not take a value, or `undefined`. */
  respond: (tag: string, value: unknown) => string | undefined | Promise<string | undefined> = () => undefined

  /** Takes what every driver factory is given. */
  constructor(...[connection, items, _hostScript, extra = {}]: Parameters<DriverFactory>) {
    super()
    this.connection = connection
    this.items = items
    this.extra = extra
  }

  start(): void {
    this.running += 1
    if (this.silent) return
    this.emit('ready')
    this.report('connected')
    this.#deliver(this.items.map(({ id }) => ({ id, value: 0 })))
  }

  async stop(): Promise<void> {
    await this.exit
    this.running = 0
    this.report('stopped')
  }

  report(status: DriverStatus, lastError?: string): void {
    this.status = status
    this.lastError = lastError
    this.emit('status', status)
  }

  write: DriverProcess['write'] = async ([item]) => {
    const { id, value } = item!
    this.written.push([id, value])
    const error = await this.respond(id, value)
    if (error === undefined && !this.silent) this.#deliver([{ id, value }])
    return [{ id, ok: error === undefined, error }]
  }

  entrust(outputs: DriverWriteItem[]): void {
    this.entrusted = outputs
  }

  #deliver(items: { id: string; value: unknown }[]): void {
    this.emit(
      'values',
      items.map(({ id, value }) => ({ id, ...reading(value as TagValue) })),
    )
  }

  setExtra(extra: Record<string, unknown>): void {
    this.extra = extra
  }

  browse = async (nodeId: string): Promise<BrowseNode[]> => [
    { nodeId, browseName: nodeId, displayName: nodeId, nodeClass: 'Object', hasChildren: true },
  ]
  refreshDiag(): void {}
}
