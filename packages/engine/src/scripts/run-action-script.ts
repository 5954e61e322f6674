import type { ScriptRunResult } from '@zelmora/plugin-api'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import { newCorrelationId } from '../writes/audit-meta.ts'
import type { ProjectScripts } from './project-scripts.ts'

interface RunActionScriptParts {
  log: Pick<SystemLog, 'log'>
  state: Pick<ProjectState, 'project'>
  sessions: Pick<ClientSessions, 'sessionUser'>
  scripts: Pick<ProjectScripts, 'run' | 'reaches'>
  stores: { audit: Pick<AuditLog, 'log'> }
}

/** Runs a script for the operator of a panel, with that operator's rights. */
export function runActionScript(
  parts: RunActionScriptParts,
  session: Session,
  scriptId: string,
  begunAt: number,
): ScriptRunResult & { cid: string } {
  const { scripts, sessions, state } = parts
  const script = state.project?.scripts.find(({ id }) => id === scriptId)
  if (!script) throw new RpcError('not_found', 'Unknown script')
  const refusal = scripts.reaches.scriptRunRefusal(session, script)
  if (refusal !== undefined) throw new RpcError('forbidden', refusal)

  const cid = newCorrelationId()
  const user = sessions.sessionUser(session)
  const { station } = session.link
  const caller = { user, sessionId: session.id, station, denied: [], gaveWay: new Set<string>() }
  const event = { type: 'action', user: session.user ?? undefined } as const
  // The navigation that the script asked for is left out of the answer: the panel has it already.
  const { uiActions: _, ...result } = scripts.run(scriptId, event, { caller, cid, begunAt })
  recordAfterwards(parts, {
    user,
    action: 'script.run',
    target: scriptId,
    station,
    comment: result.ok ? undefined : result.error,
    meta: { cid, source: { kind: 'script', scriptId }, sessionId: session.id },
  })
  return { ...result, logs: session.perms.has('engineer') ? result.logs : [], cid }
}
