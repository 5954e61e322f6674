/*
 * Checks that `migrate21to22` turns rectangles and ellipses into `core.shape`, and that it moves
 * paint into `style` for ellipses only.
 */
import { expect, test } from 'vitest'
import { convert, convertOverride } from '../../test-support/migration-steps.ts'
import { migrate21to22 } from './shapes.ts'
import { solidPaint } from './solid-paints.ts'

// In the ellipse row the paint from the properties replaces the stored `fills`, the empty stroke
// adds nothing, and the old `kind` is overwritten.
test.each([
  [{ type: 'core.rect' }, { type: 'core.shape', props: { kind: 'rectangle' } }],
  [
    {
      type: 'core.ellipse',
      props: { fill: 'transparent', stroke: '', strokeWidth: 2, kind: 'x' },
      style: { fills: [], radius: 1 },
    },
    {
      type: 'core.shape',
      props: { kind: 'ellipse' },
      style: { fills: [solidPaint('transparent')], strokeWidth: 2, radius: 1 },
    },
  ],
])('%j', (before, after) => {
  expect(convert(migrate21to22, before)).toEqual([after])
})

test('only changes to an ellipse carry paint', () => {
  const override = { props: { stroke: 'red' } }
  expect(convertOverride(migrate21to22, { type: 'core.ellipse' }, override)).toEqual({
    child: { props: {}, style: { strokes: [solidPaint('red')] } },
  })
  // A rectangle's override keeps its `stroke` in `props`.
  expect(convertOverride(migrate21to22, { type: 'core.rect' }, override)).toEqual({ child: override })
})
