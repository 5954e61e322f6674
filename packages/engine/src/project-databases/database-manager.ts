import type {
  DatabaseState,
  DbQueryResult,
  DbStatus,
  DbTestResult,
  TableRowsResult,
  Vqt,
} from '@zelmora/plugin-api'
import type { Database, DbQuery, Project } from '@zelmora/project-schema'
import type { CallerRights } from '../sessions/session.ts'

/** One database call of a script, as the script made it: every field is checked by the manager. */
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

export interface DbStatement {
  text: string
  values: unknown[]
}

/**
 * The project's databases as the engine uses them. Every failure is a `DbCallError`.
 * `configure` takes the project with the site's variables filled in.
 */
export interface DatabaseManager {
  configure(project: Project): void
  /** Completes when every database process has stopped; never fails. */
  unload(): Promise<void>
  stop(): Promise<void>
  onTagChange(name: string, vqt: Vqt): void

  database(id: string): Database | undefined
  query(id: string, text: string, values: unknown[], maxRows?: number): Promise<DbQueryResult>
  /** Runs the statements in one transaction; an upsert is one UPDATE and the INSERT for when it found no row. */
  exec(
    id: string,
    statements: DbStatement[],
    options?: { upsert?: boolean },
  ): Promise<{ rowsAffected: number; ms: number }>

  states(): DatabaseState[]
  statusOf(databaseId: string): DbStatus | 'not_found'
  test(databaseId: string): Promise<DbTestResult>
  restart(databaseId: string): Promise<void>
  /** The number of queued rows deleted. */
  discardQueue(loggerId: string): number
  runQuery(queryId: string, params?: Record<string, unknown>): Promise<DbQueryResult>
  dbQuery(queryId: string): DbQuery | undefined
  tableRows(query: DbQuery, engineer: boolean): Promise<TableRowsResult>

  /** Password names that the running databases read, with the ids of those databases. */
  usedRefs(): Map<string, string[]>
  restartUsing(refs: string[]): Promise<void>

  scriptCall(request: ScriptDbRequest, scriptId: string, who: ScriptDbCaller): Promise<unknown>
  /** Leaves the audit row of a write that was refused before it reached the manager. */
  scriptRefused(request: ScriptDbRequest, scriptId: string, who: ScriptDbCaller, code: string): void
}
