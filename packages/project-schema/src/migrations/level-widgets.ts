import { isRecord, recordOf } from '@zelmora/basics'
import { rewriteElements } from './rewrite-elements.ts'
import { type JsonRecord, withChanges } from './untyped-document.ts'

/** How the one level widget looks like each of the older ones. */
const LEVEL_PROPS: ReadonlyMap<unknown, JsonRecord> = new Map([
  ['core.analogBar', { look: 'bar', orientation: 'horizontal', barStyle: 'pointer', direction: 'forward' }],
  ['core.analogBarV', { look: 'bar', orientation: 'vertical', barStyle: 'fill', direction: 'forward' }],
  ['core.tank', { look: 'vessel', orientation: 'vertical', direction: 'forward' }],
  ['core.vessel', { look: 'vessel', orientation: 'horizontal', direction: 'forward' }],
  ['core.gauge', { look: 'arc', opening: 'up', direction: 'forward' }],
])

/** To 1.8: bars, tanks, vessels and gauges become `core.level`. */
export function migrate17to18(project: JsonRecord): JsonRecord {
  return rewriteElements(project, { element: rewriteLevelEl, override: levelOverride })
}

function rewriteLevelEl(element: JsonRecord): JsonRecord {
  const defaults = LEVEL_PROPS.get(element.type)
  if (!defaults) return element
  return withChanges(element, {
    type: 'core.level',
    props: { ...defaults, ...recordOf(element.props) },
    bindings: renameLevelBinding(element.bindings),
  })
}

/**
 * Converts a change to a master's child. The level that the instance or variant shows is its own, not that of the
 * master.
 */
function levelOverride(override: JsonRecord, masterChild: JsonRecord): JsonRecord {
  if (!LEVEL_PROPS.has(masterChild.type) || hasOwn(masterChild.bindings, 'value')) return override
  return withChanges(override, { bindings: renameLevelBinding(override.bindings) })
}

function hasOwn(bindings: unknown, key: string): boolean {
  return isRecord(bindings) && Object.hasOwn(bindings, key)
}

/** An element that is bound under both names keeps both bindings. */
function renameLevelBinding(bindings: unknown): unknown {
  if (!isRecord(bindings) || !hasOwn(bindings, 'level') || hasOwn(bindings, 'value')) return bindings
  return withChanges(bindings, { value: bindings.level, level: undefined })
}
