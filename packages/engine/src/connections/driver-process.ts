import type {
  BrowseNode,
  DriverDiagnostics,
  DriverItem,
  DriverStatus,
  DriverWriteItem,
  DriverWriteResult,
  LogLevel,
  Vqt,
} from '@zelmora/plugin-api'
import type { Connection } from '@zelmora/project-schema'

export interface DriverEvents {
  values: [items: (Vqt & { id: string })[]]
  status: [status: DriverStatus]
  /** An unexpected exit, with its cause. */
  crash: [cause: string]
  log: [level: LogLevel, message: string]
  /** The host process runs. */
  ready: []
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
  /** Completes once the process has exited; never fails. */
  stop(): Promise<void>
  /** One result an item; never fails. */
  write(items: DriverWriteItem[], timeoutMs?: number): Promise<DriverWriteResult[]>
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
