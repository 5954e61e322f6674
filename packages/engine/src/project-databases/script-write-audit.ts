import { isRecord } from '@zelmora/basics'
import type { AuditMeta } from '@zelmora/plugin-api'
import { sha256 } from '@zelmora/project-schema/node'
import type { AuditEntry } from '../audit/audit-log.ts'
import { clip } from '../base/text.ts'
import type { ScriptDbCaller, ScriptDbRequest } from './script-request.ts'

/** One more than a batch may have, so that the row shows when it had too many. */
const LISTED_STATEMENTS = 101

export type WriteOutcome =
  { outcome: 'ok'; rowsAffected: number | number[] } | { outcome: 'failed' | 'refused'; code: string }

/** The row about a write that a script asked for. It holds neither the SQL nor a value of it. */
export function scriptWriteEntry(
  request: ScriptDbRequest,
  scriptId: string,
  { caller, cid }: ScriptDbCaller,
  result: WriteOutcome,
): AuditEntry {
  const statements = statementsOf(request)
    .slice(0, LISTED_STATEMENTS)
    .map((statement) => (isRecord(statement) ? statement : {}))
  const meta: AuditMeta = {
    cid,
    source: { kind: 'script', scriptId },
    sqlSha256: statements.map(({ sql }) => sha256(typeof sql === 'string' ? sql : '').slice(0, 16)),
    params: statements.reduce((count, { params }) => count + (Array.isArray(params) ? params.length : 0), 0),
    outcome: result.outcome,
    ...(result.outcome !== 'ok' && { code: result.code }),
    ...(caller && { sessionId: caller.sessionId, onBehalfOf: caller.user }),
  }
  return {
    user: caller?.user ?? 'system',
    action: 'db.execute',
    target: clip(String(request.databaseId)),
    station: caller?.station,
    newValue: {
      statements: statements.length,
      ...(result.outcome === 'ok' && { rowsAffected: result.rowsAffected }),
    },
    meta,
  }
}

function statementsOf({ fn, params, sql, statements }: ScriptDbRequest): unknown[] {
  if (fn !== 'batch') return [{ sql, params }]
  return Array.isArray(statements) ? statements : []
}
