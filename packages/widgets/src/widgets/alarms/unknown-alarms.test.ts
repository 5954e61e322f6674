/*
 * Pins which words `missingValues` picks for silent devices, for single tags and for an empty
 * list.
 */
import { expect, test } from 'vitest'
import { missingValues } from './unknown-alarms.ts'

const plc = (id: string) => ({
  id,
  name: `PLC ${id}`,
  driver: 'modbus-tcp' as const,
  enabled: true,
  pollMs: 500,
  params: {},
})
/**
 * Without `isHeard` the alarm makes its connection count as silent; without a `connectionId` it
 * points to no device.
 */
const unknown = (tag: string, connectionId?: string) => ({ tag, connectionId, classId: 'high', priority: 1 })

// In the second case Danger has no connection, but PLC a is silent, and a silent device is named
// before any tag.
test.each([
  [[], undefined],
  [[unknown('Gas', 'a'), unknown('Door', 'a'), unknown('Danger')], 'No values from PLC a'],
  [[unknown('Gas', 'a'), unknown('Pump', 'b')], 'No values from 2 devices'],
  [[{ ...unknown('Gas', 'a'), isHeard: true }], 'No value of Gas'],
  [[{ ...unknown('Gas', 'a'), isHeard: true }, unknown('Pump', 'b')], 'No values from PLC b'],
  [[unknown('Danger')], 'No value of Danger'],
  [[unknown('Danger'), unknown('Worse')], 'No value of 2 tags'],
])('names who lacks a value: %j', (alarms, expected) => {
  expect(missingValues(alarms, [plc('a'), plc('b')] as never)).toBe(expected)
})
