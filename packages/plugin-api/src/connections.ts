import type { Connection } from '@zelmora/project-schema'

/** How one field connection does. */
export interface ConnectionState {
  id: string
  name: string
  driver: Connection['driver']
  diag: {
    /** "connecting", "connected", "error", "backoff" or "stopped". */
    status: string
    /** Counted since the driver process started. */
    reads: number
    writes: number
    errors: number
    /** "<code>: <message>"; sessions without "engineer" read the code alone. */
    lastError?: string | undefined
    /** Milliseconds since 1970. */
    connectedSince?: number | undefined
    lastLatencyMs?: number | undefined
    avgLatencyMs?: number | undefined
    /** How often the driver process was started again after it exited by itself. */
    restarts?: number | undefined
  }
}

/** A connection that does not work as it should, for engineers. */
export interface ConnectionProblem extends Pick<ConnectionState, 'id' | 'name' | 'driver'> {
  status: string
  cause?: string | undefined
  /** The first tags that the device refuses, with its reason and when it gave it. */
  items: { tag: string; address: string; reason: string; ts: number }[]
  /** How many more there are. */
  more: number
}

export interface ConnectionTestResult {
  ok: boolean
  connectMs: number
  latencyMs?: number | undefined
  /** What was odd about a connection that works. */
  note?: string | undefined
  error?: string | undefined
}

/** Whether password hashing, the runtime database and the driver host work on this machine. */
export interface SelfTest {
  ok: boolean
  argon2: boolean
  sqlite: boolean
  driverHost: boolean
}
