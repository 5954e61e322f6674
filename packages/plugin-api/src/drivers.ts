import type { Connection, DataType, DriverManifest } from '@zelmora/project-schema'
import type { BrowseNode, DriverDiagnostics, DriverStatus } from './connections.ts'
import type { LogLevel } from './station.ts'
import type { Vqt } from './values.ts'

/** One value of a connection, by tag name. */
export interface DriverItem {
  id: string
  address: string
  dataType: DataType
}

export interface DriverWriteItem extends DriverItem {
  value: unknown
}

export interface DriverWriteResult {
  id: string
  ok: boolean
  error?: string | undefined
}

/** Why a write has failed that has not left the station, since its device is not there. */
export const NOT_CONNECTED = 'connection not available'

/** With these reasons, a device says that it has no such value to tell, and not that it is busy or away. */
export const NOT_TOLD: ReadonlySet<string | undefined> = new Set([
  ...['IllegalFunction', 'IllegalDataAddress', 'IllegalDataValue', 'NotANumber'],
  ...['BadNodeIdUnknown', 'BadNodeIdInvalid', 'BadNotReadable', 'BadUserAccessDenied'],
  ...['BadSensorFailure', 'BadDeviceFailure', 'BadOutOfService'],
])

export interface DriverValue extends Vqt {
  /** The id of the item that has this value. */
  id: string
  /**
   * When the driver has read it, on the machine's monotonic clock in ms: on its way it may be overtaken by the answer to a
   * write. Absent where the device tells changes by itself.
   */
  readAt?: number
  /** Where the device tells changes by itself, it does so within so many ms. */
  toldWithinMs?: number
}

/** One kind of field connection. */
export interface DriverPlugin {
  manifest: DriverManifest
  /** Why an address cannot serve a tag of this type, or `null`. */
  validateAddress(address: string, dataType: DataType): string | null
  createConnection(connection: Connection, context: DriverContext): DriverConnection
}

/** What a connection object may do to its host. */
export interface DriverContext {
  log: Record<LogLevel, (message: string) => void>
  /**
   * After the status "error" the host replaces this connection object by a new one. `cause` is "<Code>: <text>". A
   * connected device that falls silent is "connecting" again, and still gets writes.
   */
  setStatus(status: DriverStatus, cause?: string): void
  /** The engine may hear only of the latest value of an item, unless each one `mustArrive`. */
  onValues(values: readonly DriverValue[], mustArrive?: boolean): void
  /** Whether an output of this device is on for an operator: it has to be reached again as soon as it can be. */
  isOutputOn(): boolean
  /** Whether a write switches on what an operator holds, and may let go of at any moment. */
  isForHold(write: DriverWriteItem): boolean
}

/** The link to one device, from one start to the next. */
export interface DriverConnection {
  /** Fails when the device cannot be reached. */
  connect(): Promise<void>
  /** Ends all activity; never fails. */
  disconnect(): Promise<void>
  /** Replaces the polled items. An item that cannot be read goes bad, and does not affect the others. */
  setItems(items: readonly DriverItem[], pollMs: number): Promise<void>
  /**
   * Answers one result for each item, in the same order, and never fails. A write that has not begun before
   * `startBefore`, by `performance.now`, is never sent, and is answered "write timeout". The error of one that was
   * sent, and to which the device has said nothing, tells so: it may have been carried out.
   */
  write(items: readonly DriverWriteItem[], startBefore: number): Promise<DriverWriteResult[]>
  browse?(nodeId: string): Promise<BrowseNode[]>
  diagnostics(): DriverDiagnostics
}

/** What the engine tells a driver process. An answer repeats the `reqId`. */
export type DriverRequest =
  | { t: 'init'; conn: Connection; items: DriverItem[] }
  /** `startBefore` is on the machine's monotonic clock (`process.hrtime`), in ms: time spent on the way counts too. */
  | { t: 'write'; reqId: number; items: DriverWriteItem[]; startBefore?: number }
  /**
   * The outputs that are on for operators at this device, with their safe values. The driver writes these by itself
   * when it hears nothing more from the engine. Each list replaces the one before it.
   */
  | { t: 'entrust'; outputs: DriverWriteItem[] }
  | { t: 'browse'; reqId: number; nodeId: string }
  /** Also the heartbeat: a driver process that does not answer counts as hung. */
  | { t: 'diag' }
  | { t: 'stop' }

/** What a driver process tells the engine. */
export type DriverReport =
  | { t: 'ready' }
  | { t: 'values'; items: DriverValue[] }
  | { t: 'status'; status: DriverStatus; error?: string | undefined }
  | { t: 'writeResult'; reqId: number; results: DriverWriteResult[] }
  /** The engine was silent for too long: these entrusted outputs go to their safe values without it. */
  | { t: 'switchedOff'; ids: string[] }
  | { t: 'browseResult'; reqId: number; nodes?: BrowseNode[]; error?: string }
  | { t: 'diag'; diag: DriverDiagnostics }
  | { t: 'log'; level: LogLevel; msg: string }
