/*
 * Checks with one mixed case that the held order decides the places of the rows while the newest
 * data decides their content.
 */
import type { ActiveAlarm } from '@zelmora/plugin-api'
import { expect, test } from 'vitest'
import { inHeldOrder } from './held-order.ts'

const alarm = (key: string, fields: Partial<ActiveAlarm> = {}) => ({ key, ...fields }) as ActiveAlarm

test('under a finger nothing moves: what is new comes last and what has gone stays, each as it is now', () => {
  const shelved = { until: 0, by: '', reason: '' }
  const held = [alarm('a'), alarm('over', { active: false, acked: false, shelved }), alarm('b'), alarm('c')]
  const listed = [alarm('new'), alarm('c'), alarm('a', { acked: true })]
  // 'b' is not listed but still among all alarms, so its row takes the new fields; 'other' is
  // neither held nor listed and gets no row.
  const rows = inHeldOrder(held, listed, [...listed, alarm('other'), alarm('b', { shelved })])
  // toEqual ignores keys that are undefined, so the cleared `shelved` of 'over' need not be
  // written here.
  expect(rows).toEqual([
    alarm('a', { acked: true }),
    alarm('over', { state: 'NORMAL', active: false, acked: true }),
    alarm('b', { shelved }),
    alarm('c'),
    alarm('new'),
  ])
})
