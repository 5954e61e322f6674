import { isRecord } from '@zelmora/basics'
import type { DbCell, DbStatement } from '@zelmora/plugin-api'
import { type DbKind, preparePositional } from '@zelmora/project-schema'
import { DbCallError } from '../base/errors.ts'
import { failureOf } from './causes.ts'
import type { DatabaseManagerHost } from './database-host.ts'
import { accepted } from './named-queries.ts'
import type { ProjectDatabase } from './project-database.ts'
import type { ScriptDbCaller, ScriptDbRequest } from './script-request.ts'
import { scriptWriteEntry, type WriteOutcome } from './script-write-audit.ts'

interface ScriptCallParts {
  host: Pick<DatabaseManagerHost, 'audit'>
  /** Fails for a database that the project does not have. */
  database(id: string): ProjectDatabase
}

const BATCH_MAX = 100
const SHORTEST_TIMEOUT_MS = 100

/** Runs what a script asked for, with the rights of whoever started it. */
export async function scriptCall(
  parts: ScriptCallParts,
  request: ScriptDbRequest,
  scriptId: string,
  who: ScriptDbCaller,
): Promise<unknown> {
  if (request.fn === 'query') return runQuery(parts, request, who)
  const record = (result: WriteOutcome) => parts.host.audit(scriptWriteEntry(request, scriptId, who, result))

  let write: Awaited<ReturnType<typeof prepareWrite>>
  try {
    write = await prepareWrite(parts, request, who)
  } catch (error) {
    record({ outcome: 'refused', code: failureOf(error).code })
    throw error
  }
  try {
    const counts = (await write.process.exec(write.statements, write)).rowsAffected
    const rowsAffected = request.fn === 'batch' ? counts : (counts[0] ?? 0)
    record({ outcome: 'ok', rowsAffected })
    return { rowsAffected }
  } catch (error) {
    record({ outcome: 'failed', code: failureOf(error).code })
    throw error
  }
}

async function runQuery(parts: ScriptCallParts, request: ScriptDbRequest, who: ScriptDbCaller) {
  const { database, process, timeoutMs } = await reach(parts, request, who)
  const { kind, maxRows } = database.definition
  const statement = prepare(request, kind)
  const limit = lower(maxRows, request.opts?.maxRows, Number.isInteger)
  const { columns, rows, truncated } = await process.query(statement, { maxRows: limit, timeoutMs })
  const records = rows.map((row) => Object.fromEntries(row.map((cell, index) => [columns[index]!, cell])))
  return { columns, rows: records satisfies Record<string, DbCell>[], truncated }
}

async function prepareWrite(parts: ScriptCallParts, request: ScriptDbRequest, who: ScriptDbCaller) {
  const { database, process, timeoutMs } = await reach(parts, request, who)
  const statements = statementsOf(request).map((one) => prepare(one, database.definition.kind))
  return { process, statements, timeoutMs }
}

function statementsOf({
  fn,
  params,
  sql,
  statements,
}: ScriptDbRequest): { sql?: unknown; params?: unknown }[] {
  if (fn === 'execute') return [{ sql, params }]
  if (!Array.isArray(statements) || statements.length === 0) {
    throw new DbCallError('param_type', 'db.batch takes an array of { sql, params }')
  }
  if (statements.length > BATCH_MAX) {
    throw new DbCallError('param_count', `At most ${BATCH_MAX} statements per batch`)
  }
  return statements.map((statement) => (isRecord(statement) ? statement : {}))
}

function prepare({ params, sql }: { sql?: unknown; params?: unknown }, kind: DbKind): DbStatement {
  return accepted(preparePositional(sql, params ?? [], kind))
}

/** The database's process, once the caller may use it and a first connection had its time. */
async function reach(parts: ScriptCallParts, request: ScriptDbRequest, who: ScriptDbCaller) {
  const database = parts.database(String(request.databaseId))
  const { name, queryTimeoutMs } = database.definition
  authorise(database, request, who)
  let timeoutMs = lower(queryTimeoutMs, request.opts?.timeoutMs, Number.isFinite)
  const waited = await database.firstConnection(timeoutMs)
  if (waited !== null) {
    if (database.isTakenDown) {
      throw new DbCallError('unavailable', `${name} stopped while the call waited for it`)
    }
    timeoutMs = Math.max(SHORTEST_TIMEOUT_MS, timeoutMs - waited)
    // The caller may have signed out meanwhile.
    authorise(database, request, who)
  }
  return { database, process: database.running(), timeoutMs }
}

function authorise(
  { definition }: ProjectDatabase,
  { fn }: ScriptDbRequest,
  { caller }: ScriptDbCaller,
): void {
  if (caller) {
    const rights = caller.rights()
    if (rights.error !== undefined) throw new DbCallError('session_ended', rights.error)
    const permission = fn === 'query' ? 'view' : 'operate'
    if (!rights.perms.has(permission)) {
      throw new DbCallError('forbidden', `Permission "${permission}" required`)
    }
  }
  if (fn !== 'query' && definition.access !== 'readwrite') {
    throw new DbCallError('read_only', `${definition.name} is read-only (access: read)`)
  }
}

/** A script may lower a limit, never raise it. */
function lower(limit: number, wanted: unknown, isValid: (wanted: number) => boolean): number {
  const value = Number(wanted ?? Number.NaN)
  return isValid(value) && value > 0 ? Math.min(limit, value) : limit
}
