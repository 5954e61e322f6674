import type { UnknownAlarm } from '@zelmora/plugin-api'
import type { Project } from '@zelmora/project-schema'
import { useEngineHeard, useUnknownAlarms } from '../../engine/engine-hooks.ts'
import { type AlarmFilter, filterAlarmRows } from './alarm-rows.ts'

type Plant = Pick<Project, 'connections'>

/** Says in a few words why a list may lack alarms and show old ones; nothing while it can be trusted. */
export function useAlarmDoubt(
  project: Plant | null | undefined,
  filter: AlarmFilter = {},
): string | undefined {
  const isHeard = useEngineHeard()
  const unknown = useUnknownAlarms()
  if (!isHeard || !unknown) return 'No connection'
  // Each of them may be a new alarm.
  const rows = unknown.map((alarm) => ({ ...alarm, active: true, acked: false }))
  return missingValues(filterAlarmRows(rows, filter), project?.connections)
}

/** A silent device is also why the tags that are worked out from its own have no value. Single tags of others are not. */
export function missingValues(
  unknown: readonly UnknownAlarm[],
  connections: Plant['connections'] = [],
): string | undefined {
  const silentIds = new Set(unknown.flatMap(({ connectionId, isHeard }) => (isHeard ? [] : connectionId)))
  const silent = connections.filter(({ id }) => silentIds.has(id))
  if (silent.length > 0)
    return `No values from ${silent.length === 1 ? silent[0]!.name : `${silent.length} devices`}`
  const tags = new Set(unknown.map(({ tag }) => tag))
  if (tags.size > 0) return `No value of ${tags.size === 1 ? [...tags][0] : `${tags.size} tags`}`
  return undefined
}
