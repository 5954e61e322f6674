import type { ScriptRunResult } from '@zelmora/plugin-api'
import { within } from '@zelmora/project-schema'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import { clip } from '../base/text.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { ScriptCaller } from '../sandbox/host-operations.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import { newCorrelationId } from '../writes/audit-meta.ts'
import type { ProjectScripts } from './project-scripts.ts'
import { newCaller } from './run-writes.ts'

interface RunActionScriptParts {
  log: Pick<SystemLog, 'log'>
  state: Pick<ProjectState, 'project'>
  sessions: Pick<ClientSessions, 'sessionUser'>
  scripts: Pick<ProjectScripts, 'run' | 'reaches'>
  stores: { audit: Pick<AuditLog, 'log'> }
}

/** As long as a plain write may take until its panel is told how it ended. */
const LONGEST_WRITES_MS = 10_000

type Answer = ScriptRunResult & { cid: string }

/**
 * Runs a script for the operator of a panel, with that operator's rights. The answer waits for what the script has
 * written to devices, and tells what they did not take.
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
  return answer.ok && caller.underWay.length > 0 ? afterWrites(answer, caller) : answer
}

async function afterWrites(answer: Answer, { underWay }: ScriptCaller): Promise<Answer> {
  const outcomes = await within(LONGEST_WRITES_MS, Promise.all(underWay))
  const failed = outcomes?.filter((failure) => failure !== undefined) ?? []
  if (failed.length === 0) return answer
  const { value: _, ...rest } = answer
  return { ...rest, ok: false, error: clip(`${failed.length} write(s) failed: ${failed.join('; ')}`, 10_000) }
}
