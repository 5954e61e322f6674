import type { ScriptUiAction, UiList, UiPatch } from '@zelmora/plugin-api'
import { coversArea, screenById } from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import type { ScriptRunContext, ScriptUiAnswer, ScriptUiRequest } from '../sandbox/host-operations.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import type { LayerChanges } from './override-layer.ts'
import { ScriptNavigation, type ScriptNavigationParts } from './script-navigation.ts'
import { type ScriptWidgetCallParts, scriptUi } from './script-widget-calls.ts'
import { UiOverrides } from './ui-overrides.ts'

interface ScriptOverridesParts extends ScriptNavigationParts, ScriptWidgetCallParts {
  clock: Pick<Clock, 'now'>
  sessions: Pick<ClientSessions, 'callerRights' | 'find' | 'sessionUser'>
}

/**
 * What scripts do to the operator screens. They change only how elements look: a write from an element is still checked
 * as the project defines it. Everything ends when another project is loaded.
 */
export class ScriptOverrides {
  readonly #parts: ScriptOverridesParts
  readonly #overrides: UiOverrides
  readonly #navigation: ScriptNavigation

  constructor(parts: ScriptOverridesParts) {
    this.#parts = parts
    this.#overrides = new UiOverrides(() => parts.clock.now())
    this.#navigation = new ScriptNavigation(parts)
  }

  scriptUi(
    request: ScriptUiRequest,
    scriptId: string,
    mode: 'live' | 'dryrun',
    run: ScriptRunContext,
  ): ScriptUiAnswer {
    return scriptUi(this.#parts, this.#overrides, { request, scriptId, mode }, run)
  }

  routeUiAction(action: ScriptUiAction, scriptId: string, run: ScriptRunContext): void {
    this.#navigation.routeUiAction(action, scriptId, run)
  }

  /** Answers a function that tells whether the session sees a screen. */
  uiVisible({ perms, areas }: Session): (screenId: string) => boolean {
    return (screenId) => {
      const screen = perms.has('view') && screenById(this.#parts.state.project?.screens, screenId)
      return !!screen && (perms.has('engineer') || coversArea(areas, screen.area))
    }
  }

  takeGlobal(): LayerChanges {
    return this.#overrides.takeGlobal()
  }

  patchFor(session: Session, globalChanges: LayerChanges): UiPatch | undefined {
    return this.#overrides.patchFor(session.id, globalChanges, this.uiVisible(session))
  }

  snapshot(session: Session): UiPatch {
    return this.#overrides.snapshot(session.id, this.uiVisible(session))
  }

  /** The session's rights changed: its next patch brings all that it sees now. */
  markFull(session: Session): void {
    this.#overrides.markFull(session.id)
  }

  dropSessionLayer(session: Session): void {
    this.#overrides.dropSessionLayer(session.id)
  }

  detach(session: Session): void {
    this.#overrides.detach(session.id)
  }

  /** Removes everything at the end of a project. */
  clearAll(): void {
    this.#overrides.clearAll()
    this.#navigation.forgetWarnings()
  }

  /** Removes a key, an element, a screen or everything for everyone; answers how many keys went. */
  resetEverywhere(screen?: string, element?: string, key?: string): number {
    return this.#overrides.resetEverywhere(screen, element, key)
  }

  list(): UiList {
    const { sessions } = this.#parts
    return this.#overrides.list((id) => {
      const session = sessions.find(id)
      return session && sessions.sessionUser(session)
    })
  }
}
