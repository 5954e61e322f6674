import type { Vqt } from '@zelmora/plugin-api'
import type { AlarmClass, Tag } from '@zelmora/project-schema'

/** The engine's own tags, which tell of faults of the station itself. Every load appends them to the project's tags. */
export const DATABASE_ERROR = '$System.DatabaseError'
export const DATABASE_DAMAGED = '$System.DatabaseDamaged'
export const HELD_RELEASE_FAILED = '$System.HeldReleaseFailed'
export const HISTORIAN_ERROR = '$System.HistorianError'
export const OLDER_RELEASE = '$System.OlderRelease'
export const RECIPE_INTERRUPTED = '$System.RecipeInterrupted'
export const SCRIPT_CUT_OFF = '$System.ScriptCutOff'

export const SYSTEM_ALARM_CLASS: AlarmClass = {
  id: '$system',
  name: 'System',
  kind: 'alarm',
  priority: 1,
  color: '#E5484D',
  shape: 'diamond',
  requireAck: true,
}

/** No tag of a project can have such a name. */
export function isSystemTag({ name }: Pick<Tag, 'name'>): boolean {
  return name.startsWith('$System.')
}

/** The value of a system tag that is true while there is something to name. The tag's alarm comes up for each name. */
export function namingValue(names: readonly string[], ts: number): Vqt {
  return { v: names.length > 0, q: 'good', ts, ...(names.length > 0 && { sub: names.join(', ') }) }
}

/** Whether a system tag names something that it did not before. */
export function namesMore(before: string | undefined, after: string): boolean {
  const known = new Set(before?.split(', '))
  return after.split(', ').some((name) => !known.has(name))
}

export function systemTags(): Tag[] {
  return [
    systemTag(
      DATABASE_DAMAGED,
      "The station's own database is damaged, and no more backups are made of it",
      'DAMAGE',
      "The station's database is damaged: restart the station soon, and restore a backup",
    ),
    systemTag(
      DATABASE_ERROR,
      'A database has been unreachable for more than 30 s, or a logger queue is above 80 % of its cap or dropping rows',
      'DB',
      'Database or logger problem: see System > Databases',
    ),
    systemTag(
      HELD_RELEASE_FAILED,
      'A held (momentary) output could not be returned to its safe value (R9 P0-17a); the engine retries',
      'HELD',
      'A held output could not be returned to its safe value: check the device (the output may still be on)',
    ),
    systemTag(
      HISTORIAN_ERROR,
      'Historian cannot write to disk (samples are buffered and retried)',
      'HIST',
      'Historian write failure: data is buffered in memory',
    ),
    systemTag(
      OLDER_RELEASE,
      'The station started with an older release, since the one that ran last could not be loaded',
      'RELEASE',
      'An older release runs, with its old passwords: deploy or roll back to the right one',
    ),
    systemTag(
      RECIPE_INTERRUPTED,
      'A recipe was loaded, and only some of its values may have been written',
      'RECIPE',
      'A recipe was loaded only in part: check the process before you load it again',
    ),
    systemTag(
      SCRIPT_CUT_OFF,
      'A script was cut off before it had ended what it had begun: by a deploy, a restart, or since it used too much',
      'SCRIPT',
      'A script was cut off: check what it switches, since what it had begun may not be ended',
    ),
  ]
}

function systemTag(name: string, description: string, alarmId: string, message: string): Tag {
  return {
    name,
    description,
    dataType: 'bool',
    access: 'R',
    source: { type: 'memory', initial: false },
    decimals: 0,
    deadband: 0,
    confirmWrite: false,
    historian: { enabled: false, deadband: 0, heartbeatMs: 0, retentionDays: 1 },
    alarms: [
      {
        id: alarmId,
        type: 'digital',
        alarmState: true,
        deadband: 0,
        onDelayMs: 0,
        offDelayMs: 0,
        classId: SYSTEM_ALARM_CLASS.id,
        message,
        enabled: true,
      },
    ],
  }
}
