import { join } from 'node:path'
import { canSetTimeZone, inTimeZones } from '@zelmora/basics/test-support'
import { expect, test } from 'vitest'
import { inTimeWindow } from './time-window.ts'

test.each([
  ['22:00-02:00', '23:30', true],
  ['22:00-02:00', '01:59', true],
  ['22:00-02:00', '02:00', false],
  ['22:00-02:00', '21:59', false],
  ['02:00-04:00', '02:00', true],
  ['02:00-04:00', '04:00', false],
  [' 2:00 – 4:00 ', '03:00', true],
  ['02:00-02:00', '02:00', false],
  ['', '00:00', false],
  ['2-4', '03:00', false],
])('in the window %j, %s is inside: %s', (window, time, inside) => {
  expect(inTimeWindow(window, new Date(`2026-10-11T${time}:00`), undefined)).toBe(inside)
})

test('a clock that stands before what is to be installed was made opens no window', () => {
  const isOpen = (date: string) => inTimeWindow('22:00-02:00', new Date(date), '2026-10-11T12:00:00Z')
  expect([isOpen('1970-01-01T23:00:00'), isOpen('2026-10-12T23:00:00')]).toEqual([false, true])
})

test.skipIf(!canSetTimeZone)('the window keeps to a time zone that is set while the station runs', () => {
  const isOpen = "tested.inTimeWindow('03:00-05:00', new Date(0), undefined)"
  const zones = ['Asia/Tokyo', 'Asia/Dubai', 'Asia/Tokyo']
  expect(inTimeZones(zones, join(import.meta.dirname, 'time-window.ts'), isOpen)).toEqual([
    false,
    true,
    false,
  ])
})
