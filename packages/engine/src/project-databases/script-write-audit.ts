import type { AuditMeta } from '@zelmora/plugin-api'
import { isRecord } from '@zelmora/project-schema'
import { sha256 } from '@zelmora/project-schema/node'
import type { AuditEntry } from '../audit/audit-log.ts'
import { clip } from '../base/text.ts'
import type { ScriptDbCaller, ScriptDbRequest } from './database-manager.ts'

/** One more than a batch may have, which shows that it had too many. */
const LISTED_STATEMENTS = 101

/** The row about a write that a script did not get to make. It holds neither the SQL nor a value of it. */
export function refusedWriteEntry(
  request: ScriptDbRequest,
  scriptId: string,
  { caller, cid }: ScriptDbCaller,
  code: string,
): AuditEntry {
  const statements = statementsOf(request)
    .slice(0, LISTED_STATEMENTS)
    .map((statement) => (isRecord(statement) ? statement : {}))
  const meta: AuditMeta = {
    cid,
    source: { kind: 'script', scriptId },
    sqlSha256: statements.map(({ sql }) => sha256(typeof sql === 'string' ? sql : '').slice(0, 16)),
    params: statements.reduce((count, { params }) => count + (Array.isArray(params) ? params.length : 0), 0),
    outcome: 'refused',
    code,
    ...(caller && { sessionId: caller.sessionId, onBehalfOf: caller.user }),
  }
  return {
    user: caller?.user ?? 'system',
    action: 'db.execute',
    target: clip(String(request.databaseId)),
    station: caller?.station,
    newValue: { statements: statements.length },
    meta,
  }
}

function statementsOf({ fn, params, sql, statements }: ScriptDbRequest): unknown[] {
  if (fn !== 'batch') return [{ sql, params }]
  return Array.isArray(statements) ? statements : []
}
