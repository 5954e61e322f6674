/*
 * Checks how a layer tree takes two scale factors. Elements that keep their ratio need a single
 * factor from `groupScale`, while frames pass both factors on. Boxes are compared as `[x, y, w,
 * h]`, with positions relative to the parent.
 */
import { expect, test } from 'vitest'
import { Element } from '../records/elements.ts'
import { groupScale, scaleLayer } from './proportional-scaling.ts'

const make = (type: string, [x, y, w, h]: number[], children?: unknown[]) =>
  Element.parse({ id: 'e', type, x, y, w, h, ...(children && { children }) })
const boxOf = ({ x, y, w, h }: Element) => [x, y, w, h]

// A factor counts as moved only when it is more than 1e-9 away from 1, so 1.0000000001 leaves the
// result at exactly 1. With both moved, the smaller wins.
test.each([
  [2, 1, 2],
  [1, 0.5, 0.5],
  [2, 3, 2],
  [1, 1, 1],
  [1.0000000001, 1, 1],
])('the factors %d and %d become %d', (factorX, factorY, expected) => {
  expect(groupScale(factorX, factorY)).toBe(expected)
})

test('neighbours that touch still touch after snapping', () => {
  // The shared edge 11 * 1.5 = 16.5 snaps to 17. The second width is 33 - 17 = 16, because edges
  // are rounded and not widths; rounding widths would give 17 and shift the right edge to 34.
  const row = [make('core.lamp', [0, 0, 11, 10]), make('core.lamp', [11, 0, 11, 10])]
  expect(row.map((element) => boxOf(scaleLayer(element, 1.5, 1.5)))).toEqual([
    [0, 0, 17, 15],
    [17, 0, 16, 15],
  ])
})

test('plain groups and texts keep their aspect ratio, frames do not', () => {
  const child = make('core.lamp', [10, 10, 20, 20])
  const group = make('core.group', [10, 10, 100, 50], [child, make('core.group', [0, 0, 50, 50], [child])])
  // The group's position still takes each factor by itself, giving 20 and 10, but its size takes 2
  // on both axes. The children then scale by the ratios of that final size, at every depth.
  const wide = scaleLayer(group, 2, 1)
  expect(boxOf(wide)).toEqual([20, 10, 200, 100])
  expect(boxOf(wide.children![0]!)).toEqual([20, 20, 40, 40])
  expect(boxOf(wide.children![1]!.children![0]!)).toEqual([20, 20, 40, 40])
  expect(boxOf(scaleLayer(group, 2, 3))).toEqual([20, 30, 200, 100])

  const frame = scaleLayer(make('core.frame', [0, 0, 100, 50], [child]), 2, 1)
  expect(boxOf(frame.children![0]!)).toEqual([20, 10, 40, 20])
  // A text uses the single factor for its position too, so `y` becomes 20 where the group above
  // kept 10.
  expect(boxOf(scaleLayer(make('core.text', [10, 10, 20, 20]), 2, 1))).toEqual([20, 20, 40, 40])
  expect(scaleLayer(group, 1, 1)).toBe(group)
})
