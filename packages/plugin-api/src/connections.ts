import type { Connection } from '@zelmora/project-schema'

/** "backoff": the next attempt waits. */
export type DriverStatus = 'stopped' | 'connecting' | 'connected' | 'error' | 'backoff'

/** What a driver process tells of its connection. */
export interface DriverDiagnostics {
  status: DriverStatus
  /** Counted since the driver last began to connect. */
  reads: number
  writes: number
  errors: number
  /** "<code>: <message>"; sessions without "engineer" read the code alone. */
  lastError?: string | undefined
  /** Milliseconds since 1970. */
  connectedSince?: number | undefined
  lastLatencyMs?: number | undefined
  avgLatencyMs?: number | undefined
}

/** How one field connection does. */
export interface ConnectionState {
  id: string
  name: string
  driver: Connection['driver']
  /** `restarts`: how often the driver process was started again after it exited by itself. */
  diag: DriverDiagnostics & { restarts?: number | undefined }
}

/** A connection that does not work as it should, for engineers. */
export interface ConnectionProblem extends Pick<ConnectionState, 'id' | 'name' | 'driver'> {
  status: DriverStatus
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

/** One node of a device that can be browsed. */
export interface BrowseNode {
  nodeId: string
  browseName: string
  displayName: string
  /** "Object", "Variable", "Method" or another class of the device. */
  nodeClass: string
  hasChildren: boolean
  /** A hint at the type that a tag on this node would have. */
  dataType?: string | undefined
}
