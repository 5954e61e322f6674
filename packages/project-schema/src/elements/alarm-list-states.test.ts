/*
 * Checks that an alarm list's filter yields known states without repeats, from plain texts or
 * records, and null when nothing remains.
 */
import { expect, test } from 'vitest'
import { selectedAlarmListStates } from './alarm-list-states.ts'

test('an alarm list selects known states once each', () => {
  const filter = ['NORMAL', { state: 'shelved' }, 'NORMAL', 'unack_active', 3, null, ['NORMAL']]
  expect(selectedAlarmListStates(filter)).toEqual(['NORMAL', 'shelved'])
  expect([[], 'NORMAL', ['nothing']].map(selectedAlarmListStates)).toEqual([null, null, null])
})
