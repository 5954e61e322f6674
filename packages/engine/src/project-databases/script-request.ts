import type { CallerRights } from '../sessions/session.ts'

/** One database call of a script, as the script made it: every field is checked before it runs. */
export interface ScriptDbRequest {
  fn: 'query' | 'execute' | 'batch'
  databaseId: string
  sql?: unknown
  params?: unknown
  statements?: unknown
  opts?: { timeoutMs?: number | undefined; maxRows?: number | undefined } | undefined
}

/** On whose behalf a script calls: runs that no session started have no caller. */
export interface ScriptDbCaller {
  cid: string
  caller?: { user: string; sessionId: number; station: string; rights(): CallerRights } | undefined
}
