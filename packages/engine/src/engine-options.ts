import type { Log } from './base/log.ts'
import type { DriverFactory } from './connections/driver-process.ts'
import type { HostDataKey } from './keys/data-key.ts'

export const ENGINE_VERSION = '1.1.0'

export interface EngineOptions {
  dataDir: string
  /** The station's label in audit rows. */
  station?: string | undefined
  /** For the project editor: every session has every right, passwords stay in memory, no site file is read. */
  previewMode?: boolean | undefined
  /** The data key that the host keeps; without it the engine uses a key file of its own. */
  dataKey?: HostDataKey | undefined
  /** The one site file to read. Without it, `siteDirs` and then the data folder are searched for "site.json". */
  sitePath?: string | undefined
  siteDirs?: string[] | undefined
  driverHostPath?: string | undefined
  dbHostPath?: string | undefined
  log?: Log | undefined
  /** Period of the client flush in ms. */
  tickMs?: number | undefined
  historianFlushMs?: number | undefined
  /** The longest silence of a session that holds an output. */
  holdHeartbeatMs?: number | undefined
  /** How old a device value may be for a confirmed write; worked out for each tag when absent. */
  confirmStaleMs?: number | undefined
  /** Makes the supervisors of field connections. Without it no connection starts. */
  driverFactory?: DriverFactory | undefined
}
