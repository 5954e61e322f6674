/*
 * Checks the order of the alarm list, where an alarm's Loop-In comes from, and the words for each
 * state. The alarms are plain objects with only the fields that these functions read.
 */
import type { ActiveAlarm } from '@zelmora/plugin-api'
import { isInService } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { alarmStatus, listedAlarms } from './alarm-listing.ts'

/**
 * By default an alarm is active, unacknowledged and of priority 2, so a test names only what
 * differs.
 */
const alarm = (key: string, fields: Partial<ActiveAlarm> = {}) =>
  ({ key, active: true, acked: false, priority: 2, activeTs: 0, ...fields }) as ActiveAlarm
const keys = (alarms: readonly ActiveAlarm[]) => alarms.map(({ key }) => key).join(' ')

test('unacknowledged alarms come first, then the worst, then the newest', () => {
  const alarms = [
    alarm('worst', { priority: 1, acked: true }),
    // Raised once the clock was set back.
    alarm('new', { activeTs: 1 }),
    alarm('old', { activeTs: 2 }),
    alarm('low', { priority: 3, activeTs: 3 }),
    alarm('away', { shelved: { until: 0, by: '', reason: '' } }),
  ]
  // 'away' is filtered out. 'new' and 'old' tie at priority 2 and keep their given order although
  // 'new' has the smaller time, 'low' follows with 3, and 'worst' is last because it is
  // acknowledged.
  expect(keys(listedAlarms(alarms, isInService, new Map()))).toBe('new old low worst')
})

test('an alarm takes the Loop-In of its definition when it brings none', () => {
  const own = { type: 'back' } as const
  const defined = { loopIn: { type: 'home' } } as never
  const definitions = new Map([
    ['a', defined],
    ['b', defined],
  ])
  const listed = listedAlarms([alarm('a'), alarm('b', { loopIn: own })], isInService, definitions)
  expect(listed.map(({ loopIn }) => loopIn?.type)).toEqual(['home', 'back'])
})

// The last two rows set two flags at once and so fix the precedence: shelved before suppressed
// before out of service.
test.each([
  [{}, 'Active · Unack'],
  [{ acked: true }, 'Active · Ack'],
  [{ active: false }, 'RTN · Unack'],
  [{ active: false, acked: true }, 'RTN · Ack'],
  [{ outOfService: true }, 'Out of service'],
  [{ suppressed: true, outOfService: true }, 'Suppressed'],
  [{ suppressed: true, shelved: { until: 0, by: '', reason: '' } }, 'Shelved'],
])('%j reads "%s"', (fields, text) => {
  expect(alarmStatus(alarm('a', fields)).text).toBe(text)
})
