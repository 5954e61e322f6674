import type { ActiveAlarm, ConnectionState } from '@zelmora/plugin-api'
import { connectionsOf, type Project } from '@zelmora/project-schema'
import { useMemo } from 'react'
import { useConnections, useEngineHeard } from '../../engine/engine-hooks.ts'
import { type AlarmFilter, filterAlarmRows } from './alarm-rows.ts'

type Plant = Pick<Project, 'alarmClasses' | 'connections' | 'tags'>

/** An alarm that may stand without anybody knowing, since this connection is down. */
interface UnknownAlarm extends Pick<ActiveAlarm, 'priority' | 'classId' | 'active' | 'acked' | 'area'> {
  connection: string
}

/** An alarm that needs several of the lost connections is there for each. Nobody misses one that is switched off. */
export function unknownAlarms(
  { alarmClasses, connections, tags }: Plant,
  down: readonly ConnectionState['id'][],
): UnknownAlarm[] {
  const missed = connections.filter(({ enabled, id }) => enabled && down.includes(id))
  if (missed.length === 0) return []
  return tags.flatMap((tag) => {
    // An alarm on the quality tells of the lost connection itself.
    const alarms = tag.alarms.filter(({ enabled, type }) => enabled && type !== 'quality')
    if (alarms.length === 0) return []
    const needed = connectionsOf(tag.name, tags)
    return missed
      .filter(({ id }) => needed.has(id))
      .flatMap(({ name: connection }) =>
        alarms.map(({ area = tag.area, classId }) => {
          const priority = alarmClasses.find(({ id }) => id === classId)?.priority ?? 0
          return { connection, area, classId, priority, active: true, acked: false }
        }),
      )
  })
}

/** Says in a few words why a list may lack alarms and show old ones; nothing while it can be trusted. */
export function useAlarmDoubt(
  project: Plant | null | undefined,
  filter: AlarmFilter = {},
): string | undefined {
  const isHeard = useEngineHeard()
  const down = useConnections().flatMap(({ id, diag }) => (diag.status === 'connected' ? [] : [id]))
  // The engine tells the states of all connections each second.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list of the same connections changes nothing
  const unknown = useMemo(() => (project ? unknownAlarms(project, down) : []), [project, down.join('\n')])
  if (!isHeard) return 'No connection'
  const names = new Set(filterAlarmRows(unknown, filter).map(({ connection }) => connection))
  if (names.size === 0) return undefined
  return `No connection to ${names.size === 1 ? [...names][0] : `${names.size} devices`}`
}
