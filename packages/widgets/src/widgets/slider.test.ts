import { expect, test } from 'vitest'
import { sliderLimits, sliderStep } from './slider.tsx'

test.each([
  [0.2, 'ArrowUp', 0.1, 0.3],
  [99.5, 'ArrowRight', 1, 100],
  [3.3, 'ArrowDown', 1, 2.3],
  [-5, 'ArrowUp', 1, 0],
  [5, 'Home', 1, undefined],
])('from %d %s steps by %d to %s', (current, key, step, next) => {
  expect(sliderStep(current, key, { min: 0, max: 100, step })).toBe(next)
})

test('a range has both ends and a step forward', () => {
  expect(sliderLimits({ step: 0 }, undefined)).toEqual({ min: 0, max: 100, step: 1 })
  expect(sliderLimits({ min: -5, max: 150, step: -2 }, { min: -10, max: 120 })).toEqual({
    min: -5,
    max: 120,
    step: 1,
  })
})
