import { isRecord, recordOf } from '@zelmora/basics'
import { rewriteElements } from './rewrite-elements.ts'
import { type JsonRecord, withChanges } from './untyped-document.ts'

/**
 * The states as they were at the time of this migration: a later change of the defaults must not change older
 * documents.
 */
const DEFAULT_STATES = ['UNACK_ACTIVE', 'ACK_ACTIVE', 'UNACK_RTN', 'NORMAL']
const SHELVED = 'shelved'
const KNOWN_STATES = [...DEFAULT_STATES, SHELVED]

/** To 1.18: whether an alarm list shows shelved alarms is one of its filter states, no longer a switch. */
export function migrate27to28(project: JsonRecord): JsonRecord {
  return rewriteElements(project, {
    element: (element) =>
      element.type === 'core.alarmList'
        ? withChanges(element, { props: shelveProps(element.props) })
        : element,
    override: rewriteShelveOverride,
  })
}

function shelveProps(props: unknown): unknown {
  if (!isRecord(props) || !Object.hasOwn(props, 'showShelved')) return props
  const { showShelved, filterStates } = props
  return withChanges(props, {
    showShelved: undefined,
    filterStates:
      showShelved === true
        ? rowsWithShelved(filterStates)
        : showsShelved(filterStates)
          ? rowsWithoutShelved(filterStates)
          : filterStates,
  })
}

/** An instance cannot remove the master's filter, but an empty list brings the default states back. */
function rewriteShelveOverride(override: JsonRecord, masterChild: JsonRecord): JsonRecord {
  const { props } = override
  if (masterChild.type !== 'core.alarmList' || !isRecord(props) || !Object.hasOwn(props, 'showShelved')) {
    return override
  }
  const isShown = props.showShelved === true
  let { filterStates } = props
  if (Array.isArray(filterStates)) {
    filterStates = isShown ? rowsWithShelved(filterStates) : (rowsWithoutShelved(filterStates) ?? [])
  } else if (isShown !== showsShelved(recordOf(shelveProps(masterChild.props)).filterStates)) {
    filterStates = isShown ? toRows(KNOWN_STATES) : []
  }
  return withChanges(override, { props: withChanges(props, { showShelved: undefined, filterStates }) })
}

function showsShelved(filterStates: unknown): boolean {
  return selectedStates(filterStates).includes(SHELVED)
}

/** The known states that a filter selects. */
function selectedStates(filterStates: unknown): string[] {
  if (!Array.isArray(filterStates)) return []
  const wanted = filterStates.map((item) => (isRecord(item) ? item.state : item))
  return KNOWN_STATES.filter((state) => wanted.includes(state))
}

/** Rows in the fixed order of the states. */
function toRows(states: readonly string[]) {
  return KNOWN_STATES.filter((state) => states.includes(state)).map((state) => ({ state }))
}

function rowsWithShelved(filterStates: unknown): unknown {
  const selected = selectedStates(filterStates)
  const rows = toRows([...(selected.length > 0 ? selected : DEFAULT_STATES), SHELVED])
  return JSON.stringify(filterStates) === JSON.stringify(rows) ? filterStates : rows
}

/** `undefined` where the default states are left, which need no filter. */
function rowsWithoutShelved(filterStates: unknown) {
  const rows = toRows(selectedStates(filterStates).filter((state) => state !== SHELVED))
  return rows.length === 0 || rows.length === DEFAULT_STATES.length ? undefined : rows
}
