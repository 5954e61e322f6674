/*
 * Checks how shapes reduce their paints and outlines to plain SVG values, and how their corners
 * are calculated or read.
 */
import type { Paint } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { SHAPE_PAINT } from '../paint/element-paint.ts'
import { paintColor, regularPolygonPoints, shapePaint } from './shapes.tsx'
import { parsePoints } from './shared/points.ts'

const solid = { type: 'solid', color: 'red', opacity: 0.5 }
const gradient = (color: string) => ({ type: 'linear', stops: [{ color, pos: 0 }] })
const image = { type: 'image', assetId: 'a', fit: 'fill' }

// The last paint lies on top, yet in the third case the solid below the gradient wins. Hidden
// paints leave the shape transparent, while an image, which has no colour to offer, gives the
// fallback.
test.each([
  [[], 'transparent'],
  [[{ ...solid, visible: false }], 'transparent'],
  [[solid, gradient('blue')], 'color-mix(in srgb, red 50%, transparent)'],
  [[gradient('blue'), gradient('green')], 'green'],
  [[image], 'grey'],
])('the layers %j are drawn in one colour', (paints, color) => {
  expect(paintColor(paints as Paint[], 'grey')).toBe(color)
})

test('an outline is as wide as its widest side', () => {
  const style = { strokeWidth: [1, 4, 2, 1] }
  expect(shapePaint({ props: {}, style } as never, SHAPE_PAINT['core.polygon']).strokeWidth).toBe(4)
})

test('a regular polygon begins at the top and fills its box', () => {
  // Rounding removes the tiny errors of sine and cosine. The order of the corners is top, right,
  // bottom, left.
  const corners = regularPolygonPoints(100, 100, 4, 0).flatMap(({ x, y }) => [Math.round(x), Math.round(y)])
  expect(corners).toEqual([50, 0, 100, 50, 50, 100, 0, 50])
  // 0 and "many" give the default of 6, 2 is raised to 3, 4.5 rounds up to 5 and 30 is cut to 24.
  const sides = [0, 'many', 2, 4.5, 30]
  expect(sides.map((count) => regularPolygonPoints(9, 9, count, 0).length)).toEqual([6, 6, 3, 5, 24])
})

test('points that name no place are left out', () => {
  // A numeric string is read as a number, but an empty one is not taken for 0.
  expect(parsePoints([{ x: 1, y: '2' }, { x: 1 }, null, { x: '', y: 0 }])).toEqual([{ x: 1, y: 2 }])
})
