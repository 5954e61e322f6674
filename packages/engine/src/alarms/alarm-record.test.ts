/*
 * Checks how condition turns a value and its quality into true, false or undefined, the last
 * meaning that the alarm stays as it was. The table feeds sequences of values, because a deadband
 * counts only while the condition holds; the second test asks about single values of differing
 * quality.
 */
import type { Quality, TagValue } from '@zelmora/plugin-api'
import { AlarmDef } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { condition } from './alarm-record.ts'

const definition = (fields: Partial<AlarmDef>) =>
  AlarmDef.parse({ id: 'A', type: 'HI', classId: 'c', message: 'm', ...fields })

// In the first row 96 still holds, being above 100 - 5, while 95 ends the condition; 99.9 then
// does not bring it back, since a new start needs the full limit. Without a deadband, a condition
// that holds ends at the limit itself, so LOLO gives true and then false for the same 10.
test.each<[string, Partial<AlarmDef>, TagValue[], boolean[]]>([
  [
    'a high limit returns a deadband below it',
    { type: 'HI', limit: 100, deadband: 5 },
    [99, 100, 96, 95, 99.9, 100],
    [false, true, true, false, false, true],
  ],
  ['HIHI compares like HI', { type: 'HIHI', limit: 100 }, [100.1, 100], [true, false]],
  [
    'a low limit returns a deadband above it',
    { type: 'LO', limit: 10, deadband: 2 },
    [10.1, 10, 11.9, 12],
    [false, true, true, false],
  ],
  ['LOLO compares like LO', { type: 'LOLO', limit: 10 }, [10, 10], [true, false]],
  ['an absent limit is 0', { type: 'HI' }, [-1, 0], [false, true]],
  [
    'a value that is no number says nothing',
    { type: 'HI', limit: 5 },
    [6, Number.NaN, 'x', 4],
    [true, true, true, false],
  ],
  ['digital without a state', { type: 'digital' }, [0, 1, '', 'x', false], [false, true, false, true, false]],
  ['digital on false', { type: 'digital', alarmState: false }, [false, true], [true, false]],
])('%s', (_, fields, values, expected) => {
  const alarm = { def: definition(fields), active: false, cond: false }
  const seen = values.map((v) => {
    // Each result is the starting point for the next value, and undefined keeps the previous one.
    alarm.cond = condition(alarm, { v, q: 'good', ts: 0 }) ?? alarm.cond
    return alarm.cond
  })
  expect(seen).toEqual(expected)
})

test('only quality alarms look at the quality', () => {
  const of = (fields: Partial<AlarmDef>, q: Quality, v: TagValue, active = true) =>
    condition({ def: definition(fields), active, cond: true }, { v, q, ts: 0 })
  expect(of({ type: 'quality' }, 'bad', 1)).toBe(true)
  expect(of({ type: 'quality' }, 'uncertain', 0)).toBe(false)
  // The device was not asked yet. A loss that was about to raise an alarm then begins anew.
  expect(of({ type: 'quality' }, 'uncertain', null)).toBeUndefined()
  expect(of({ type: 'quality' }, 'uncertain', null, false)).toBe(false)
  // The 0 would end this alarm, but a bad value says nothing about a limit.
  expect(of({ type: 'HI', limit: 5 }, 'bad', 0)).toBeUndefined()
  expect(of({ type: 'digital' }, 'uncertain', null)).toBeUndefined()
  expect(of({ type: 'HI', limit: 5 }, 'uncertain', 0)).toBe(false)
})
