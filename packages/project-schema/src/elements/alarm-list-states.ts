import { isRecord } from '@zelmora/basics'

/** The states that an alarm list shows when its filter selects none. */
export const ALARM_LIST_DEFAULT_STATES = ['UNACK_ACTIVE', 'ACK_ACTIVE', 'UNACK_RTN', 'NORMAL'] as const
/** The state under which a filter selects shelved alarms, whatever their own state. */
export const ALARM_SHELVED_STATE = 'shelved'
const ALARM_LIST_KNOWN_STATES = [...ALARM_LIST_DEFAULT_STATES, ALARM_SHELVED_STATE] as const
type AlarmListState = (typeof ALARM_LIST_KNOWN_STATES)[number]

/** The known states that an alarm list's filter selects, or null when it selects none. */
export function selectedAlarmListStates(filterStates: unknown): AlarmListState[] | null {
  if (!Array.isArray(filterStates)) return null
  const wanted = filterStates.map((item) => (isRecord(item) ? item.state : item))
  const selected = [...new Set(wanted)].filter(isAlarmListState)
  return selected.length > 0 ? selected : null
}

function isAlarmListState(state: unknown): state is AlarmListState {
  return ALARM_LIST_KNOWN_STATES.some((known) => known === state)
}
