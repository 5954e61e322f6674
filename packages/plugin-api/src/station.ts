import type { DriverManifest } from '@zelmora/project-schema'
import type { ProjectSummary } from './deployment.ts'

/** What anyone may know of the engine. */
export interface EngineInfo {
  version: string
  uptimeMs: number
  project: ProjectSummary | null
  previewMode: boolean
  /** Counted since the start, like the samples below. */
  tagChanges: number
  historianWritten: number
  /** Every driver that the engine knows. */
  drivers: DriverManifest[]
  /** The station's label. */
  station: string
  /** Tells the station's signing key from others. */
  stationFingerprint?: string | undefined
}

export type LogLevel = 'debug' | 'info' | 'warn' | 'error'

/** One line of the system log. */
export interface LogEntry {
  /** 1 for the first entry since the engine started, one more for each. A line that comes again gets a new number. */
  seq: number
  /** Milliseconds since 1970. */
  ts: number
  source: 'engine' | 'system' | 'script' | 'driver' | 'database'
  level: Exclude<LogLevel, 'debug'>
  msg: string
  /** For a line that came again and again: how often, and since when. The entry stands in place of the one before. */
  repeated?: { times: number; since: number }
}

/** Whether password hashing, the runtime database and the driver host work on this machine. */
export interface SelfTest {
  ok: boolean
  argon2: boolean
  sqlite: boolean
  driverHost: boolean
}
