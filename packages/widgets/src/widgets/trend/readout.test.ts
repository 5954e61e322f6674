import type uPlot from 'uplot'
import { expect, test } from 'vitest'
import { oneSidedRange, valueAxis, valueScale } from './chart.ts'
import { formatTrendTick, formatTrendTime, heldIndex } from './readout.ts'

test('midnight is hour 00', () => {
  const midnight = new Date(2026, 2, 1).getTime() / 1000
  expect(formatTrendTime(midnight)).toBe('00:00:00')
  expect(formatTrendTime(midnight, { withSeconds: false })).toBe('00:00')
  expect(formatTrendTime(Number.NaN)).toBe('')
})

test('an axis over several days names them', () => {
  const day = (day: number, hour = 0) =>
    formatTrendTick(new Date(2026, 2, day, hour).getTime() / 1000, 43_200)
  expect(new Set([day(1), day(2), day(3)]).size).toBe(3)
  expect(day(1)).toMatch(/\b1\b/)
  expect(day(1, 12)).toBe('12:00')
})

test('between two times the earlier one counts, however near the later one is', () => {
  expect([9, 10, 19, 35, Number.NaN].map((time) => heldIndex([10, 20, 30], time))).toEqual([-1, 0, 0, 2, -1])
})

test.each([
  ['a lower limit', 0, undefined, [3, 47], 0, 'max'],
  ['a lower limit above all values', 50, undefined, [3, 4], 50, 'max'],
  ['an upper limit below all values', undefined, -5, [3, 4], -5, 'min'],
  ['a limit without values', 0, undefined, [null, null], 0, 'max'],
] as const)('an axis with %s keeps it and has a range', (_, low, high, [from, to], fixed, free) => {
  const [min, max] = oneSidedRange(from, to, low, high) as [number, number]
  expect(free === 'max' ? min : max).toBe(fixed)
  expect(max).toBeGreaterThan(min)
})

test('an axis whose limits are written the wrong way round still has them as its ends', () => {
  expect(valueScale({ min: 100, max: 0 })).toEqual(valueScale({ min: 0, max: 100 }))
})

test.each([
  [0.0002, [0, 0.0002, 0.0004], ['0.0000', '0.0002', '0.0004']],
  [0.25, [0.5, 0.75, 1], ['0.50', '0.75', '1.00']],
  [500, [0, 500, 1000], ['0', '500', '1,000']],
])('the numbers of an axis with steps of %d differ', (step, values, texts) => {
  const look = { textColor: '', lineColor: '', scale: 1, locale: 'en' }
  const write = valueAxis(look, 44, {}).values as uPlot.Axis.DynamicValues
  expect(write({} as uPlot, values, 1, 36, step)).toEqual(texts)
})
