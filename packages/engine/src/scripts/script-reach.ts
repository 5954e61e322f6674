import {
  allElements,
  componentsUsed,
  coversArea,
  type Element,
  EVENT_NAMES,
  type Permission,
  type Project,
  type Screen,
  type Script,
} from '@zelmora/project-schema'
import type { ProjectState } from '../projects/project-state.ts'
import type { RenderedElements } from '../screens/rendered-elements.ts'
import type { Session } from '../sessions/session.ts'

/** One place that starts a script: an element event on a screen, or the Loop-In of an alarm. */
type ScriptReach =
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

/** Knows which places of the loaded project start which script, and so who may start it. */
export class ScriptReaches {
  readonly #parts: ScriptReachesParts
  /** By script id. Worked out at the first question after a load. */
  #places: Map<string, ScriptReach[]> | undefined

  constructor(parts: ScriptReachesParts) {
    this.#parts = parts
  }

  /** Called for another project, or other site values. */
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
    const { project } = this.#parts.state
    if (!project) return places
    for (const { id, area, permission } of screensWithScripts(project)) {
      for (const element of this.#parts.screens.resolvedScreen(id)?.values() ?? []) {
        for (const action of EVENT_NAMES.flatMap((name) => element.events[name] ?? [])) {
          if (action.type === 'script')
            add(action.scriptId, { area, permission, elPermission: element.permission })
        }
      }
    }
    for (const tag of project.tags) {
      for (const { enabled, loopIn, area } of tag.alarms) {
        if (enabled && loopIn?.type === 'script')
          add(loopIn.scriptId, { alarm: true, area: area ?? tag.area })
      }
    }
    return places
  }
}

/**
 * The screens that start scripts. Only these are looked at in detail: doing so for every screen of a large project
 * would hold up the engine for seconds.
 */
function screensWithScripts(project: Project): Screen[] {
  const owners = new Set<object>()
  allElements(project, ({ events }, owner) => {
    if (startsScript(events)) owners.add(owner)
  })
  const masters = new Set(project.components.filter((master) => owners.has(master)).map(({ id }) => id))
  return project.screens.filter(
    (screen) =>
      owners.has(screen) || [...componentsUsed(project, screen.elements)].some((id) => masters.has(id)),
  )
}

function startsScript(events: Element['events']): boolean {
  return EVENT_NAMES.some((name) => events[name]?.some(({ type }) => type === 'script'))
}
