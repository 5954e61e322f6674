import {
  checkScriptValue,
  coversArea,
  type Element,
  refuseKey,
  type Screen,
  screenById,
  scriptableDef,
  storedScriptValue,
} from '@zelmora/project-schema'
import { clip } from '../base/text.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type {
  ScriptRunContext,
  ScriptUiAnswer,
  ScriptUiRequest,
  ScriptUiValue,
} from '../sandbox/host-operations.ts'
import type { RenderedElements } from '../screens/rendered-elements.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import { type LayerName, UI_LIMITS, UiLimitError, type UiOverrides } from './ui-overrides.ts'

export interface ScriptWidgetCallParts {
  state: Pick<ProjectState, 'project'>
  screens: Pick<RenderedElements, 'resolvedElement'>
  sessions: Pick<ClientSessions, 'callerRights'>
}

type ElementRequest = Exclude<ScriptUiRequest, { op: 'resetAll' }>
type Pair = [key: string, value: ScriptUiValue]

const UI_STYLE_KEYS = new Map([
  ['fill', 'style.fill'],
  ['stroke', 'style.stroke'],
  ['strokeWidth', 'style.strokeWidth'],
  ['radius', 'style.radius'],
  ['opacity', 'opacity'],
])

/** Carries out one widget call of a script. A refusal is thrown into the script and has changed nothing. */
export function scriptUi(
  parts: ScriptWidgetCallParts,
  overrides: UiOverrides,
  { request, scriptId, mode }: { request: ScriptUiRequest; scriptId: string; mode: 'live' | 'dryrun' },
  { caller, cid }: ScriptRunContext,
): ScriptUiAnswer {
  const live = mode === 'live'
  const rights = caller && parts.sessions.callerRights(caller)
  if (rights?.error !== undefined) throw new Error(`ui: ${rights.error}`)
  if (request.scope === 'session' && live && !caller) {
    throw new Error(
      'ui.session: this run has no calling session (startup, interval, tag change and Test runs have none); use ui.element',
    )
  }
  const { project } = parts.state
  if (!project) throw new Error('ui: no project is loaded')
  const layer: LayerName = request.scope === 'session' && caller ? caller.sessionId : 'global'

  const covers = (screen: Screen | undefined) => !rights || coversArea(rights.areas, screen?.area)
  const assertScreen = (screenId: string) => {
    const screen = screenById(project.screens, screenId)
    if (!screen) throw new Error(`ui: unknown screen '${clip(screenId, 80)}'`)
    if (covers(screen)) return
    throw new Error(
      `ui: screen ${screenId} is in area "${screen.area}", which the role of ${caller?.user} does not cover`,
    )
  }

  if (request.op === 'resetAll') {
    const { screenId } = request
    if (screenId !== undefined) assertScreen(screenId)
    if (!live) return { cleared: 0 }
    if (screenId !== undefined || !caller) return { cleared: overrides.reset(layer, screenId) }
    return { cleared: overrides.resetScreens(layer, (id) => covers(screenById(project.screens, id))) }
  }

  const { screenId, elementId } = request
  assertScreen(screenId)
  const element = parts.screens.resolvedElement(screenId, elementId)
  if (!element) {
    throw new Error(
      `ui: screen ${screenId} has no element '${clip(elementId, 120)}' ` +
        "(a group or component child is 'parent/child'; an element hidden in Studio is not drawn)",
    )
  }
  switch (request.op) {
    case 'element':
      return null
    case 'get': {
      if (request.key === undefined) throw new Error('ui: get(key) needs a key')
      assertScriptable(element, request.key)
      const entry = overrides.get(layer, screenId, elementId, request.key)
      return entry ? entry.v : storedScriptValue(element, request.key)
    }
    case 'reset': {
      const { key } = request
      if (key !== undefined) assertScriptable(element, key)
      return { cleared: live ? overrides.reset(layer, screenId, elementId, key) : 0 }
    }
    default: {
      const values = checkedValues(element, request.op, pairsOf(element, request))
      if (live) {
        overrides.set(layer, screenId, elementId, values, {
          by: scriptId,
          cid,
          actor: caller?.user ?? 'system',
        })
      }
      return { values }
    }
  }
}

function assertScriptable({ type }: Element, key: string): void {
  if (!scriptableDef(type, key)) throw new Error(`ui: ${refuseKey(type, key).error}`)
}

function pairsOf(
  { type }: Element,
  request: Extract<ElementRequest, { op: 'set' | 'style' | 'text' }>,
): Pair[] {
  switch (request.op) {
    case 'set':
      return request.values
    case 'style':
      return request.values.map(([name, value]) => {
        const key = UI_STYLE_KEYS.get(name)
        if (key) return [key, value]
        const taken = [...UI_STYLE_KEYS.keys()].join(', ')
        throw new Error(`ui: style() takes ${taken} (got '${clip(name, 40)}')`)
      })
    case 'text': {
      const key = ['text', 'label'].find((name) => scriptableDef(type, name))
      if (!key) throw new Error(`ui: ${type} has no text or label; use set(key, value)`)
      return [[key, request.value]]
    }
  }
}

/** Nothing is stored before every value has passed. */
function checkedValues(
  { type }: Element,
  operation: string,
  pairs: Pair[],
): Map<string, string | number | boolean> {
  if (pairs.length === 0) throw new Error(`ui: ${operation}() needs a key and a value`)
  const values = new Map<string, string | number | boolean>()
  for (const [key, value] of pairs) {
    if (sizeOf(value) > UI_LIMITS.valueBytes) {
      throw new UiLimitError(`a value is at most ${UI_LIMITS.valueBytes} bytes (${clip(key, 40)})`)
    }
    const check = checkScriptValue(type, key, value)
    if (!check.ok) throw new Error(`ui: ${check.error}`)
    values.set(key, check.value)
  }
  return values
}

function sizeOf(value: ScriptUiValue): number {
  if (typeof value === 'string') return Buffer.byteLength(value)
  return JSON.stringify(value)?.length ?? Number.POSITIVE_INFINITY
}
