import type { ActiveAlarm } from '@zelmora/plugin-api'
import type { AlarmClass, AlarmDef, Project } from '@zelmora/project-schema'

/** Which alarms a table lists, in which order, and in which words. */

/** By alarm key. The engine's own alarms have no definition. */
export function alarmDefinitions(project: Project | null): ReadonlyMap<string, AlarmDef> {
  const tags = project?.tags ?? []
  return new Map(
    tags.flatMap(({ name, alarms }) => alarms.map((alarm) => [`${name}:${alarm.id}`, alarm] as const)),
  )
}

/** What nobody has acknowledged stands first, then the worst, then the newest, which the engine lists first. */
export function listedAlarms(
  alarms: readonly ActiveAlarm[],
  filter: (alarm: ActiveAlarm) => boolean,
  definitions: ReadonlyMap<string, AlarmDef>,
): ActiveAlarm[] {
  return alarms
    .filter(filter)
    .map((alarm) => {
      const loopIn = alarm.loopIn ?? definitions.get(alarm.key)?.loopIn
      return loopIn ? { ...alarm, loopIn } : alarm
    })
    .sort((a, b) => Number(a.acked) - Number(b.acked) || a.priority - b.priority)
}

export type AlarmTone = 'unacknowledged' | 'acknowledged' | 'shelved' | 'returned'

export function alarmStatus(alarm: ActiveAlarm): { text: string; tone: AlarmTone } {
  if (alarm.shelved) return { text: 'Shelved', tone: 'shelved' }
  if (alarm.suppressed) return { text: 'Suppressed', tone: 'shelved' }
  if (alarm.outOfService) return { text: 'Out of service', tone: 'shelved' }
  if (!alarm.active) return { text: alarm.acked ? 'RTN · Ack' : 'RTN · Unack', tone: 'returned' }
  return alarm.acked
    ? { text: 'Active · Ack', tone: 'acknowledged' }
    : { text: 'Active · Unack', tone: 'unacknowledged' }
}

/** A class that the project does not have, such as that of the engine's own alarms, is a grey circle. */
export function alarmClassOf(
  project: Project | null,
  classId: string,
): Pick<AlarmClass, 'shape' | 'color'> & Partial<AlarmClass> {
  const known = project?.alarmClasses.find(({ id }) => id === classId)
  return known ?? { shape: 'circle', color: '#999' }
}
