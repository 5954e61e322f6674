/*
 * Takes a UI action from a running script and sends it as an event to the client session that
 * started the run. The session is looked up at the moment of the action, as it may have ended
 * while the script ran. An action without a usable session is dropped, with one warning per script
 * until the warnings are forgotten.
 */
import type { ScriptUiAction, ScriptUiActionEvent } from '@zelmora/plugin-api'
import type { SystemLog } from '../base/system-log.ts'
import type { ScriptRunContext } from '../sandbox/host-operations.ts'
import type { ClientEvents } from '../sessions/client-events.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import { newCorrelationId } from '../writes/audit-meta.ts'

export interface ScriptNavigationParts {
  log: Pick<SystemLog, 'event'>
  events: Pick<ClientEvents, 'send'>
  sessions: Pick<ClientSessions, 'callerRights' | 'find'>
}

/** Hands the navigation of a script to the panel whose operator ran it, and to no other. */
export class ScriptNavigation {
  readonly #parts: ScriptNavigationParts
  /** Scripts whose ignored navigation was logged since the load. */
  readonly #warned = new Set<string>()
  /**
   * Counts sent actions over all scripts and is not reset with the warnings, so two actions of one
   * run get different ids.
   */
  #sent = 0

  constructor(parts: ScriptNavigationParts) {
    this.#parts = parts
  }

  routeUiAction(
    action: ScriptUiAction,
    scriptId: string,
    { caller, cid = newCorrelationId() }: ScriptRunContext,
  ): void {
    const { events, sessions } = this.#parts
    const session = caller && sessions.find(caller.sessionId)
    if (!caller || !session || sessions.callerRights(caller).error !== undefined) {
      const why = caller
        ? `the session of ${caller.user} has ended`
        : 'it was not started from an operator session'
      this.#warnOnce(action, scriptId, why)
      return
    }
    this.#sent += 1
    // For example, cid "c1" on the third action sent gives the id "c1#3".
    const event: ScriptUiActionEvent = { ...action, scriptId, cid, id: `${cid}#${this.#sent}` }
    events.send(session, 'uiAction', event)
  }

  #warnOnce({ type }: ScriptUiAction, scriptId: string, why: string): void {
    // One warning covers the script, whatever the later action or reason, so a script that
    // navigates in a loop does not fill the log.
    if (this.#warned.has(scriptId)) return
    this.#warned.add(scriptId)
    const rule = 'scripted navigation only reaches the panel that ran the script'
    this.#parts.log.event(
      'script',
      'warn',
      `script ${scriptId}: UI action ${type} ignored — ${why} (${rule})`,
    )
  }

  /** Called for another project, whose scripts get their own warnings. */
  forgetWarnings(): void {
    this.#warned.clear()
  }
}
