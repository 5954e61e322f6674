import { EVENT_NAMES, type Permission, type Script } from '@zelmora/project-schema'
import type { ProjectState } from '../projects/project-state.ts'
import type { RenderedElements } from '../screens/rendered-elements.ts'
import { coversArea, type Session } from '../sessions/session.ts'

/** One place that starts a script: an element event on a screen, or the Loop-In of an alarm. */
export type ScriptReach =
  | {
      area?: string | undefined
      permission?: Permission | undefined
      elPermission?: Permission | undefined
      alarm?: undefined
    }
  | { alarm: true; area?: string | undefined }

export interface ScriptReachesParts {
  state: Pick<ProjectState, 'project'>
  screens: Pick<RenderedElements, 'resolvedScreen'>
}

/** Knows from where the loaded project starts its scripts, and so who may. */
export class ScriptReaches {
  readonly #parts: ScriptReachesParts
  /** Made at the first question after a load. */
  #places: Map<string, ScriptReach[]> | undefined

  constructor(parts: ScriptReachesParts) {
    this.#parts = parts
  }

  /** For another project, or other site values. */
  clear(): void {
    this.#places = undefined
  }

  /** Why the session may not start the script; `undefined` when it may. */
  scriptRunRefusal({ areas, perms }: Session, { id, trigger }: Script): string | undefined {
    if (trigger.type !== 'action') {
      return `Script ${id} runs on its own trigger (${trigger.type}); a panel starts action scripts only`
    }
    const isUsable = (place: ScriptReach) => {
      if (place.alarm) return coversArea(areas, place.area)
      const needed = [place.permission, place.elPermission]
      return (
        (perms.has('engineer') || coversArea(areas, place.area)) &&
        needed.every((permission) => !permission || perms.has(permission))
      )
    }
    if (this.scriptReachOf(id).some(isUsable)) return undefined
    return `Script ${id} is not run by any button, screen event or alarm Loop-In you can use`
  }

  scriptReachOf(scriptId: string): readonly ScriptReach[] {
    this.#places ??= this.#findPlaces()
    return this.#places.get(scriptId) ?? []
  }

  #findPlaces(): Map<string, ScriptReach[]> {
    const places = new Map<string, ScriptReach[]>()
    const add = (scriptId: string, place: ScriptReach) => {
      const known = places.get(scriptId)
      if (known) known.push(place)
      else places.set(scriptId, [place])
    }
    const { screens, tags } = this.#parts.state.project ?? { screens: [], tags: [] }
    for (const { id, area, permission } of screens) {
      for (const element of this.#parts.screens.resolvedScreen(id)?.values() ?? []) {
        for (const action of EVENT_NAMES.flatMap((name) => element.events[name] ?? [])) {
          if (action.type === 'script')
            add(action.scriptId, { area, permission, elPermission: element.permission })
        }
      }
    }
    for (const tag of tags) {
      for (const { enabled, loopIn, area } of tag.alarms) {
        if (enabled && loopIn?.type === 'script')
          add(loopIn.scriptId, { alarm: true, area: area ?? tag.area })
      }
    }
    return places
  }
}
