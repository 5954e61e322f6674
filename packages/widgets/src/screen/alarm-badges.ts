import type { ActiveAlarm } from '@zelmora/plugin-api'
import { type AlarmClass, isInService } from '@zelmora/project-schema'
import type { AlarmBadge } from '../widget-context.ts'

/** The alarm badges, by tag. */
export type AlarmBadges = ReadonlyMap<string, AlarmBadge>

/** The worst alarm of each tag. Of equally bad ones, the first in the list. */
export function alarmBadges(alarms: readonly ActiveAlarm[], classes: readonly AlarmClass[]): AlarmBadges {
  const byId = new Map(classes.map((alarmClass) => [alarmClass.id, alarmClass]))
  const badges = new Map<string, AlarmBadge>()
  for (const alarm of alarms) {
    const { tag, priority, classId, acked, active, alarmId, message, value } = alarm
    if (!isInService(alarm) || (!active && acked)) continue
    const worst = badges.get(tag)
    if (worst && worst.priority <= priority) continue
    const { color = '#ffc53d', shape = 'circle' } = byId.get(classId) ?? {}
    badges.set(tag, { priority, color, shape, acked, active, tag, alarmId, message, value })
  }
  return badges
}

const PRIMARY = ['value', 'level', 'running', 'fault']

/** The badge of an element: that of the tag bound as fault, or else of the tag which the element is mainly about. */
export function badgeOf(
  bTag: Readonly<Record<string, string | undefined>>,
  badges: AlarmBadges,
): AlarmBadge | undefined {
  const badge = bTag.fault === undefined ? undefined : badges.get(bTag.fault)
  if (badge || badges.size === 0) return badge
  const primary = PRIMARY.map((key) => bTag[key]).find((tag) => tag !== undefined)
  return primary === undefined ? undefined : badges.get(primary)
}
