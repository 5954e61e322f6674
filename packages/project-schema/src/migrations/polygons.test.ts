/*
 * Checks that lines and triangles become polygons with explicit points and that stored polygons
 * state their flags. Points are compared as numbers, so both the default boxes and the inset by
 * the stroke are fixed here. Overrides are checked against a master child, which supplies the box
 * and stroke that the change leaves out.
 */
import { expect, test } from 'vitest'
import { convert, convertOverride } from '../../test-support/migration-steps.ts'
import { migrate22to23 } from './polygons.ts'
import { solidPaint } from './solid-paints.ts'

const points = (...pairs: [number, number][]) => pairs.map(([x, y]) => ({ x, y }))
/**
 * The paint expected for a line that stores no stroke of its own.
 */
const grey = [solidPaint('var(--hmi-line-strong)')]

// The second line has its own stroke, so that stays in the props and no default paint is added.
// Its "diag2" runs from bottom left to top right, 0,50 to 100,0.
test('a line becomes an open polygon and keeps the paint that it had', () => {
  expect(
    convert(
      migrate22to23,
      { type: 'core.line' },
      {
        type: 'core.line',
        w: 100,
        h: 50,
        props: { orientation: 'diag2', stroke: 'red' },
        style: { strokeWidth: 5 },
      },
    ),
  ).toEqual([
    {
      type: 'core.polygon',
      props: { closed: false, regular: false, points: points([0, 12], [200, 12]) },
      style: { fills: [], strokes: grey, strokeWidth: 2 },
    },
    {
      type: 'core.polygon',
      w: 100,
      h: 50,
      props: { stroke: 'red', closed: false, regular: false, points: points([0, 50], [100, 0]) },
      style: { fills: [], strokeWidth: 5 },
    },
  ])
})

// Corners move inwards by the full stroke width. With the widths 1, 3, 2 and 0 the largest counts,
// so 100 by 60 gives 3 to 97, and a negative width counts as 0.
test.each([
  [{}, points([70, 1.5], [138.5, 118.5], [1.5, 118.5])],
  [{ props: { point: 'down' } }, points([70, 118.5], [1.5, 1.5], [138.5, 1.5])],
  [{ w: 100, h: 60, props: { point: 'left', strokeWidth: 2 } }, points([2, 30], [98, 2], [98, 58])],
  [{ w: 100, h: 60, style: { strokeWidth: [1, 3, 2, 0] } }, points([50, 3], [97, 57], [3, 57])],
  [{ w: 100, h: 60, props: { point: 'right', strokeWidth: -1 } }, points([100, 30], [0, 0], [0, 60])],
])('a triangle is set in by its stroke: %j', (triangle, corners) => {
  const [polygon] = convert(migrate22to23, { type: 'core.triangle', ...triangle })
  expect(polygon).toMatchObject({
    type: 'core.polygon',
    props: { closed: true, regular: false, points: corners },
  })
})

test('a stored polygon says whether it is closed and regular', () => {
  expect(convert(migrate22to23, { type: 'core.polygon', props: { closed: false } })).toEqual([
    { type: 'core.polygon', props: { closed: false, regular: true } },
  ])
})

test('overrides take their points from the box and the stroke of the master', () => {
  const line = { type: 'core.line', w: 300, h: 20 }
  expect(convertOverride(migrate22to23, line, { props: { orientation: 'v' } })).toEqual({
    child: { props: { closed: false, regular: false, points: points([150, 0], [150, 20]) } },
  })
  // The master's stroke of 4 sets the new corners in, which puts the tip at 96 in a box 100 wide.
  const triangle = { type: 'core.triangle', w: 100, h: 60, style: { strokeWidth: 4 } }
  expect(convertOverride(migrate22to23, triangle, { props: { point: 'right' } })).toEqual({
    child: { props: { closed: true, regular: false, points: points([96, 30], [4, 4], [4, 56]) } },
  })
  // A change of the stroke width alone passes through as it is, without points.
  const thicker = { props: { strokeWidth: 9 } }
  expect(convertOverride(migrate22to23, triangle, thicker)).toEqual({ child: thicker })
})
