import type { ScriptRunResult } from '@zelmora/plugin-api'
import { within } from '@zelmora/project-schema'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ScriptCaller } from '../sandbox/host-operations.ts'
import type { ClientEvents } from '../sessions/client-events.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import { newCorrelationId } from '../writes/audit-meta.ts'
import type { ProjectScripts } from './project-scripts.ts'
import { failuresOf, newCaller, tellPanel } from './run-writes.ts'

interface RunActionScriptParts {
  log: Pick<SystemLog, 'log'>
  state: Pick<ProjectState, 'project'>
  events: Pick<ClientEvents, 'send'>
  sessions: Pick<ClientSessions, 'find' | 'sessionUser'>
  scripts: Pick<ProjectScripts, 'run' | 'reaches'>
  stores: { audit: Pick<AuditLog, 'log'> }
}

/** What the panel does next waits no longer for the writes of a script. It is told later how they ended. */
const LONGEST_WRITES_MS = 1000

type Answer = ScriptRunResult & { cid: string }

/**
 * Runs a script for the operator of a panel, with that operator's rights. The answer waits for a
 * moment for what the script has written to devices, and tells what they did not take.
 */
export function runActionScript(
  parts: RunActionScriptParts,
  session: Session,
  scriptId: string,
  begunAt: number,
): Answer | Promise<Answer> {
  const { scripts, sessions, state } = parts
  const script = state.project?.scripts.find(({ id }) => id === scriptId)
  if (!script) throw new RpcError('not_found', 'Unknown script')
  const refusal = scripts.reaches.scriptRunRefusal(session, script)
  if (refusal !== undefined) throw new RpcError('forbidden', refusal)

  const cid = newCorrelationId()
  const user = sessions.sessionUser(session)
  const { station } = session.link
  const caller = newCaller({ user, sessionId: session.id, station })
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
  const answer = { ...result, logs: session.perms.has('engineer') ? result.logs : [], cid }
  return answer.ok && caller.underWay.length > 0 ? afterWrites(parts, answer, caller) : answer
}

async function afterWrites(
  parts: Parameters<typeof tellPanel>[0],
  answer: Answer,
  caller: ScriptCaller,
): Promise<Answer> {
  const ended = failuresOf(caller).then((failure) => ({ failure }))
  const outcome = await within(LONGEST_WRITES_MS, ended)
  if (!outcome) void ended.then(({ failure }) => tellPanel(parts, caller, failure))
  if (!outcome?.failure) return answer
  const { value: _, ...rest } = answer
  return { ...rest, ok: false, error: outcome.failure }
}
