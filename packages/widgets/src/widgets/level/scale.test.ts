/*
 * Checks the arithmetic of a level: the ends of its scale, the share that a value fills, the tone
 * that the limits give, and what is read without a value.
 */
import { expect, test } from 'vitest'
import { levelEnds, levelFraction, levelReading, levelScale, levelTone } from './scale.ts'

const tones = (props: object, values: number[]) => {
  const scale = levelScale(props as Record<string, unknown>, { min: 0, max: 100 })
  return values.map((value) => levelTone(value, scale)).join(' ')
}

// In the second row the warning band is (80 - 20) / 10 = 6, so it reaches up to 26 and starts
// again at 74. In the third, 'low' is no number and min 0 is used: the band is 8 and starts at 72.
// The fourth has LL and HH, so no band applies and 80 is still normal.
test.each([
  [{}, [-5, 120], 'normal normal'],
  [{ loLimit: 20, hiLimit: '80' }, [19.9, 20, 26, 26.1, 74, 80.1], 'alarm warn warn normal warn alarm'],
  [{ loLimit: 'low', hiLimit: 80 }, [0, 71.9, 72, 80.1], 'normal normal warn alarm'],
  [
    { llLimit: 10, loLimit: 20, hiLimit: 80, hhLimit: 90 },
    [9, 15, 20, 50, 80, 85, 91],
    'alarm warn normal normal normal warn alarm',
  ],
])('with the limits %j the tones of %j are %s', (props, values, expected) => {
  expect(tones(props, values)).toBe(expected)
})

test('the scale is that of the widget, then of the tag', () => {
  const tag = { min: 5, max: 50 }
  expect(levelEnds({ min: null }, tag)).toEqual(tag)
  // 'low' is not null, so the tag's min is not asked and the default 0 follows.
  expect(levelEnds({ min: 'low', max: '70' }, tag)).toEqual({ min: 0, max: 70 })
  expect(levelEnds({}, undefined)).toEqual({ min: 0, max: 100 })
})

test('a value fills its part of the scale', () => {
  const fractions = [-5, 0, 25, 120].map((value) => levelFraction(value, { min: 0, max: 100 }))
  expect(fractions).toEqual([0, 0, 0.25, 1])
  // A falling scale works by its signs: (25 - 100) / (0 - 100) = 0.75.
  expect(levelFraction(25, { min: 100, max: 0 })).toBe(0.75)
  expect(levelFraction(50, { min: 50, max: 50 })).toBe(0)
  expect(levelFraction(undefined, { min: -50, max: 50 })).toBe(0)
})

test('only the editor draws something in place of a missing value', () => {
  const ends = { min: 0, max: 100 }
  expect(levelReading('live', undefined, 30, ends)).toBeUndefined()
  expect(levelReading('design', 10, undefined, ends)).toBe(50)
  expect(levelReading('design', 10, 30, ends)).toBe(30)
})
