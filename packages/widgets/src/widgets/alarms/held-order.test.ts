import type { ActiveAlarm } from '@zelmora/plugin-api'
import { expect, test } from 'vitest'
import { inHeldOrder } from './held-order.ts'

const alarm = (key: string, fields: Partial<ActiveAlarm> = {}) => ({ key, ...fields }) as ActiveAlarm

test('under a finger nothing moves: what is new comes last and what has gone stays', () => {
  const held = [alarm('a'), alarm('b'), alarm('c')]
  const now = [alarm('new'), alarm('c'), alarm('a', { acked: true })]
  const rows = inHeldOrder(held, now)
  expect([rows.map(({ key }) => key).join(' '), rows[0]!.acked]).toEqual(['a b c new', true])
})
