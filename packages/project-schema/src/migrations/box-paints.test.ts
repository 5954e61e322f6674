/*
 * Checks migrate20to21 through the two test helpers: the table pairs a stored element with the
 * exact element expected back, and the later tests pair a master's child with a change to it. The
 * expected paints come from solidPaint, which the migration also calls, so a failure points to
 * where paint ends up rather than to how one paint is written.
 */
import { expect, test } from 'vitest'
import { convert, convertOverride } from '../../test-support/migration-steps.ts'
import { migrate20to21 } from './box-paints.ts'
import { solidPaint } from './solid-paints.ts'

const surface = solidPaint('var(--hmi-surface)')
const red = solidPaint('#e5484d')

// Rows with no stored style receive the box's defaults: a lone stroke on a rect also yields the
// surface fill, width 1 and radius 16. Rows with a style receive only what their properties give,
// so radius -4 is clamped to 0 and the unusable fill 5 leaves the red fill alone. A group stays a
// group while its paints are hidden or none.
test.each([
  [
    { type: 'core.rect', props: { fill: '#e5484d' } },
    { type: 'core.rect', props: {}, style: { fills: [red], radius: 16 } },
  ],
  [
    { type: 'core.rect', props: { stroke: '#e5484d', text: 'x' } },
    {
      type: 'core.rect',
      props: { text: 'x' },
      style: { fills: [surface], strokes: [red], strokeWidth: 1, radius: 16 },
    },
  ],
  [
    { type: 'core.rect', props: { radius: '8' }, style: { fills: [red] } },
    { type: 'core.rect', props: {}, style: { fills: [red], radius: 8 } },
  ],
  [
    { type: 'core.rect', props: { fill: 5, radius: -4 }, style: { fills: [red] } },
    { type: 'core.rect', props: {}, style: { fills: [red], radius: 0 } },
  ],
  [
    { type: 'core.rect', props: { fill: 5 } },
    { type: 'core.rect', props: {}, style: { fills: [surface], radius: 16 } },
  ],
  [
    { type: 'core.frame', props: { stroke: 'none' }, style: { strokeWidth: 3 } },
    { type: 'core.frame', props: {}, style: { strokes: [], strokeWidth: 3 } },
  ],
  [
    { type: 'core.group', props: { fill: 'transparent' } },
    { type: 'core.group', props: {}, style: { fills: [] } },
  ],
  [
    { type: 'core.group', props: { fill: '#e5484d' } },
    { type: 'core.frame', props: {}, style: { fills: [red] } },
  ],
  [
    { type: 'core.group', style: { fills: [{ ...red, visible: false }, solidPaint('none')] } },
    { type: 'core.group', style: { fills: [{ ...red, visible: false }, solidPaint('none')] } },
  ],
  [
    { type: 'core.group', style: { strokes: [{ type: 'linear' }] } },
    { type: 'core.frame', style: { strokes: [{ type: 'linear' }] } },
  ],
  [
    { type: 'core.level', props: { fillColor: '#30a46c', normalColor: '' } },
    { type: 'core.level', props: { normalColor: '#30a46c' } },
  ],
  [
    { type: 'core.level', props: { fillColor: '#30a46c', normalColor: 'red' } },
    { type: 'core.level', props: { normalColor: 'red' } },
  ],
])('%j', (before, after) => {
  expect(convert(migrate20to21, before)).toEqual([after])
})

test('an override without a style is filled up like a fresh element, and has no type', () => {
  // Neither the child nor the change has a style, so the change itself must carry the default fill
  // and radius.
  expect(convertOverride(migrate20to21, { type: 'core.rect' }, { props: { stroke: '#e5484d' } })).toEqual({
    child: { props: {}, style: { fills: [surface], strokes: [red], strokeWidth: 1, radius: 16 } },
  })
  // The same fill turns a group element into a frame, but an override takes over only props and
  // style from that conversion.
  expect(convertOverride(migrate20to21, { type: 'core.group' }, { props: { fill: '#e5484d' } })).toEqual({
    child: { props: {}, style: { fills: [red] } },
  })
})

// The child's converted style decides about the width. The first box already has strokeWidth 3, so
// the change adds strokes alone; the second has none after conversion, so the change brings width
// 1 with it.
test.each([
  [{ style: { fills: [red], strokeWidth: 3 } }, { strokes: [surface] }],
  [{ props: { fill: '#e5484d', radius: 0 } }, { strokes: [surface], strokeWidth: 1 }],
])('an instance that changes the outline of a box %j keeps the rest of its paint', (box, style) => {
  const change = { props: { stroke: 'var(--hmi-surface)' } }
  expect(convertOverride(migrate20to21, { type: 'core.rect', ...box }, change)).toEqual({
    child: { props: {}, style },
  })
})
