import type { Database, DbErrorCode } from '@zelmora/project-schema'

/** One cell of a result: times come as ISO text, bytes as base64, large integers as text. */
export type DbCell = string | number | boolean | null

export interface DbQueryResult {
  columns: string[]
  rows: DbCell[][]
  truncated: boolean
  ms: number
}

/** What a query table shows. */
export interface TableRowsResult {
  status: 'ok' | 'error' | 'preview_unavailable'
  columns: string[]
  rows: DbCell[][]
  truncated: boolean
  /** When the result arrived, ms since 1970. */
  ts: number
  refreshMs: number
  error?: string | undefined
}

export type DbStatus =
  'connected' | 'connecting' | 'backoff' | 'error' | 'stopped' | 'disabled' | 'unavailable'

export interface LoggerState {
  id: string
  name: string
  databaseId: string
  status: 'ok' | 'queued' | 'error' | 'disabled' | 'unavailable' | 'orphan'
  /** Rows that wait to be written. */
  queue: number
  dropped: number
  lastWriteTs?: number | undefined
  cause?: string | undefined
}

export interface DatabaseState {
  id: string
  name: string
  kind: Database['kind']
  status: DbStatus
  cause?: string | undefined
  since: number
  restarts: number
  pending: number
  ok: number
  errors: number
  lastMs?: number | undefined
  loggers: LoggerState[]
}

export type DbTestResult =
  { ok: true; ms: number; server: string } | { ok: false; code: DbErrorCode; message: string }
