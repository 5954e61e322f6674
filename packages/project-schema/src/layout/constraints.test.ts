/*
 * Checks how one box reacts when its parent changes size, and how a container passes its own
 * change down to its children. The first table calls `applyConstraints` on both axes at once; the
 * second test drives `resizeElement` through a nested tree.
 */
import { expect, test } from 'vitest'
import { Element } from '../records/elements.ts'
import { applyConstraints, resizeElement } from './constraints.ts'

// The parent shrinks by 320 and 100. `right` gives 1500 - 320 = 1180, `center` moves by half of
// that, and `stretch` would give 80 - 320 = -240, so the size stops at 1. The last row leaves `v`
// out and gets `top`.
test.each([
  ['right', 'bottom', { x: 1180, y: 700, w: 80, h: 60 }],
  ['center', 'center', { x: 1340, y: 750, w: 80, h: 60 }],
  ['stretch', 'stretch', { x: 1500, y: 800, w: 1, h: 1 }],
  ['scale', 'scale', { x: 1200, y: 711, w: 64, h: 53 }],
  ['left', undefined, { x: 1500, y: 800, w: 80, h: 60 }],
] as const)('constraints %s and %s in a smaller parent', (h, v, expected) => {
  const box = { x: 1500, y: 800, w: 80, h: 60 }
  const constraints = v ? { h, v } : { h }
  expect(applyConstraints(box, constraints, { w: 1600, h: 900 }, { w: 1280, h: 800 })).toEqual(expected)
})

test('the children of a resized container follow at every level, those of an auto layout stay', () => {
  const box = { x: 0, y: 0, w: 100, h: 100 }
  const child = { ...box, id: 'child', type: 'core.lamp', constraints: { h: 'stretch' } }
  const inner = { ...box, id: 'inner', type: 'core.frame', constraints: { h: 'stretch' }, children: [child] }
  // Having a `layout`, even an empty one, ends the recursion here: this container grows to 150 but
  // its child keeps 100.
  const placed = { ...inner, id: 'placed', layout: {} }
  const group = Element.parse({ ...box, id: 'group', type: 'core.group', children: [inner, placed] })

  const resized = resizeElement(group, { x: 7, y: 0, w: 150, h: 100 })
  expect(resized.children?.map(({ w, children }) => [w, children?.[0]?.w])).toEqual([
    [150, 150],
    [150, 100],
  ])
  // Only `x` differs, so the children must come back as the same array, not an equal copy.
  const moved = resizeElement(group, { x: 7, y: 0, w: 100, h: 100 })
  expect(moved.children).toBe(group.children)
  expect(resizeElement(group, box)).toBe(group)
})
