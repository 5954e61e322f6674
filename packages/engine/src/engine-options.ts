import type { EngineInitOptions } from '@zelmora/plugin-api'
import type { Log } from './base/log.ts'
import type { DriverFactory } from './connections/driver-process.ts'
import type { Opener } from './projects/opener/project-opener.ts'

export const ENGINE_VERSION = '1.1.0'

export interface EngineOptions extends EngineInitOptions {
  log?: Log | undefined
  /** Period of the client flush in ms. */
  tickMs?: number | undefined
  historianFlushMs?: number | undefined
  /** How long to wait for another engine to leave the data folder, in ms. */
  folderWaitMs?: number | undefined
  /** The longest silence of a session that holds an output. */
  holdHeartbeatMs?: number | undefined
  /** How old a device value may be for a confirmed write; worked out for each tag when absent. */
  confirmStaleMs?: number | undefined
  /** Makes the supervisors of field connections: driver processes unless a test plays the devices. */
  driverFactory?: DriverFactory | undefined
  /** Opens packages and kits: each in a process of its own, unless a test has no time for that. */
  opener?: Opener | undefined
}
