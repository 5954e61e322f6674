/*
 * Checks that the older level widgets become `core.level` and that their `level` binding is
 * renamed to `value` only where that name is free, for elements and for overrides.
 */
import { expect, test } from 'vitest'
import { convert, convertOverride } from '../../test-support/migration-steps.ts'
import { migrate17to18 } from './level-widgets.ts'

test.each([
  [
    { type: 'core.tank', props: { max: 50, look: 'own' }, bindings: { level: { tag: 'L' } } },
    {
      type: 'core.level',
      props: { look: 'own', orientation: 'vertical', direction: 'forward', max: 50 },
      bindings: { value: { tag: 'L' } },
    },
  ],
  [
    { type: 'core.gauge', bindings: { level: { tag: 'L' }, value: { tag: 'V' } } },
    {
      type: 'core.level',
      props: { look: 'arc', opening: 'up', direction: 'forward' },
      bindings: { level: { tag: 'L' }, value: { tag: 'V' } },
    },
  ],
  [
    { type: 'core.level', bindings: { level: {} } },
    { type: 'core.level', bindings: { level: {} } },
  ],
])('%j', (before, after) => {
  // The group around each element makes sure that nested children are converted too.
  expect(convert(migrate17to18, { type: 'core.group', children: [before] })).toEqual([
    { type: 'core.group', children: [after] },
  ])
})

// The override has to use the same binding name as its converted child. A child that binds both
// names keeps `level`, so the change keeps it as well; a pump is no level widget and stays
// untouched.
test.each([
  ['core.tank', {}, { level: { tag: 'L2' } }, { value: { tag: 'L2' } }],
  [
    'core.tank',
    {},
    { level: { tag: 'L2' }, value: { tag: 'V' } },
    { level: { tag: 'L2' }, value: { tag: 'V' } },
  ],
  ['core.tank', { value: { tag: 'V' } }, { level: { tag: 'L2' } }, { level: { tag: 'L2' } }],
  ['core.pump', {}, { level: { tag: 'L2' } }, { level: { tag: 'L2' } }],
])('an instance of a master with a %s that binds %j keeps its own level %j', (type, bound, before, after) => {
  const child = { type, bindings: { level: { tag: 'L1' }, ...bound } }
  expect(convertOverride(migrate17to18, child, { bindings: before })).toEqual({ child: { bindings: after } })
})
