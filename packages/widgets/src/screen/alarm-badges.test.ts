/*
 * Feeds a hand-made alarm list to alarmBadges and then asks badgeOf which of the resulting badges
 * an element shows.
 */
import type { ActiveAlarm } from '@zelmora/plugin-api'
import type { AlarmClass } from '@zelmora/project-schema'
import { expect, it } from 'vitest'
import { alarmBadges, badgeOf } from './alarm-badges.ts'

const alarm = (tag: string, message: string, more: Partial<ActiveAlarm> = {}) =>
  ({ tag, message, priority: 2, classId: 'gone', active: true, acked: false, ...more }) as ActiveAlarm

it('shows the worst alarm of a tag, of equal ones the first', () => {
  const trip = { id: 'trip', color: 'red', shape: 'square' } as unknown as AlarmClass
  const badges = alarmBadges(
    [
      alarm('A', 'first'),
      alarm('A', 'second'),
      alarm('A', 'shelved', { priority: 1, shelved: { until: 0, by: '', reason: '' } }),
      alarm('A', 'over', { priority: 1, active: false, acked: true }),
      alarm('B', 'returned', { active: false }),
      alarm('B', 'worse', { priority: 1, classId: 'trip' }),
    ],
    [trip],
  )
  // A lower priority number is worse. The shelved and the finished alarm have 1 and would beat
  // "first" at 2 if they were not skipped. Class "gone" is not in the list, hence the default
  // colour and shape.
  expect(badges.get('A')).toMatchObject({ message: 'first', color: '#ffc53d', shape: 'circle' })
  expect(badges.get('B')).toMatchObject({ message: 'worse', color: 'red', shape: 'square' })

  // The tag bound as fault goes first; C has no badge, so the value's tag decides.
  expect(badgeOf({ value: 'A', fault: 'B' }, badges)?.message).toBe('worse')
  expect(badgeOf({ value: 'A', fault: 'C' }, badges)?.message).toBe('first')
  // Only the tag counts that the element is mainly about.
  expect(badgeOf({ value: 'C', level: 'A' }, badges)).toBeUndefined()
})
