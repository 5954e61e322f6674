/*
 * Checks which tags get a bar, and how values and limits are brought into range.
 */
import { expect, test } from 'vitest'
import { barLimits, barTags } from './bar-chart.tsx'
import { barFraction } from './shared/numbers.ts'

test('each bound and listed tag gets one bar, in this order', () => {
  // 'visible' is a skipped key and 'b' has no tag, so neither adds a bar. 'T' is bound and listed,
  // and keeps its first place.
  const bindings = { visible: { tag: 'V' }, a: { tag: 'T' }, b: { expr: '1' } }
  const el = { bindings, props: { tags: 'U,T\nW' } }
  expect(barTags({ el, bTag: { visible: 'V', a: 'T' } } as never)).toEqual(['T', 'U', 'W'])
})

test('a bar stays within its track', () => {
  expect([-60, 0, 90].map((value) => barFraction(value, -50, 50))).toEqual([0, 0.5, 1])
  // Equal limits leave no span to divide by; the bar is then half full.
  expect(barFraction(5.5, 5, 5)).toBe(0.5)
  expect(barLimits({ min: 'low', max: '20' })).toEqual({ min: 0, max: 20 })
})
