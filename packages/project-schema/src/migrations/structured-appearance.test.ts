/*
 * Checks the step to structured paints and typography on single elements first, then on a whole
 * project with screens, settings and tags. Expected paints are built with `solidPaint`, and
 * expected tag ids with `tagUid`, whose own form is checked at the end.
 */
import { expect, test } from 'vitest'
import { convert, deepFreeze } from '../../test-support/migration-steps.ts'
import { solidPaint } from './solid-paints.ts'
import { migrate13to14, tagUid } from './structured-appearance.ts'

test.each([
  [
    { type: 'core.rect' },
    { type: 'core.rect', props: {}, style: { fills: [solidPaint('var(--hmi-surface)')], radius: 16 } },
  ],
  [
    { type: 'core.rect', props: { fill: 'none', stroke: '#333', radius: 0 } },
    {
      type: 'core.rect',
      props: {},
      style: { fills: [], strokes: [solidPaint('#333')], strokeWidth: 1, strokePosition: 'inside' },
    },
  ],
  [
    { type: 'core.rect', props: { fill: 'red' }, style: { fills: [] } },
    { type: 'core.rect', props: { fill: 'red' }, style: { fills: [] } },
  ],
  [
    { type: 'core.group', props: { radius: 8 }, children: [{ type: 'core.text', props: { size: '20' } }] },
    {
      type: 'core.group',
      props: {},
      style: { fills: [], radius: 8 },
      children: [{ type: 'core.text', props: {}, text: { fontSize: 20 } }],
    },
  ],
  [{ type: 'core.group' }, { type: 'core.group', props: {} }],
  [
    {
      type: 'core.text',
      props: { text: 'T', weight: 'x', letterSpacing: 2, tone: 'muted', align: 'center' },
    },
    {
      type: 'core.text',
      props: { text: 'T' },
      text: {
        fontWeight: 500,
        letterSpacing: { unit: 'px', value: 2 },
        fill: solidPaint('var(--hmi-text-dim)'),
        align: 'center',
      },
    },
  ],
  [
    { type: 'core.text', props: { tone: 'normal' } },
    { type: 'core.text', props: {} },
  ],
])('%j', (before, after) => {
  // `toEqual` ignores keys whose value is undefined, so these rows do not tell a removed property
  // from one set to undefined.
  expect(convert(migrate13to14, before)).toEqual([after])
})

test('typography that the schema would refuse is brought within its limits', () => {
  const [text] = convert(migrate13to14, {
    type: 'core.text',
    props: { size: 2, weight: 950.5, align: 'middle' },
  })
  // The size 2 rises to 4, the weight 950.5 falls to 900, and `middle` is dropped because it is
  // not a known alignment.
  expect(text).toHaveProperty('text', { fontSize: 4, fontWeight: 900 })
})

test('screens, settings and tags get their 1.4 form', () => {
  // The popup stands first, so the display can only come out right if the start screen is looked
  // up by id. That screen has no height, which brings in the default of 900.
  const project = deepFreeze({
    id: 'plant',
    minRuntime: '1.0.0-rc1',
    settings: { startScreen: 'main' },
    screens: [
      { id: 'pop', kind: 'popup', popup: { mode: 'floating' } },
      { id: 'main', width: 1280, scaleMode: 'fill', background: '#111' },
    ],
    tags: [{ name: 'A' }, { name: 'B', uid: 'own' }],
  })
  // The stored prerelease ranks below 1.0.0 and is raised to it, while the tag with a `uid` of its
  // own keeps it.
  expect(migrate13to14(project)).toEqual({
    id: 'plant',
    minRuntime: '1.0.0',
    settings: {
      startScreen: 'main',
      legacyFrame: true,
      display: { width: 1280, height: 900, scaleMode: 'fill', anchor: 'c' },
    },
    screens: [
      { id: 'pop', kind: 'popup', popup: { mode: 'floating', chrome: 'system' }, elements: [] },
      { id: 'main', width: 1280, scaleMode: 'fill', fills: [solidPaint('#111')], elements: [] },
    ],
    components: [],
    tags: [
      { name: 'A', uid: tagUid('plant', 'A') },
      { name: 'B', uid: 'own' },
    ],
  })
  expect(tagUid('plant', 'A')).toMatch(/^t-[\da-f]{16}$/)
  // The project id is hashed too, so equal tag names in two projects get different ids.
  expect(tagUid('other', 'A')).not.toBe(tagUid('plant', 'A'))
})
