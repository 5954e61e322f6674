/*
 * Checks that the menu lines up with the right edge of its badge, opens below it or above it near
 * the bottom, and stays on the screen.
 */
import { expect, test } from 'vitest'
import { badgeMenuPlace } from './user-badge.tsx'

const panel = { w: 1280, h: 800 }

test.each([
  ['at the top left', { x: 0, y: 0 }, panel, { side: 'below', left: 0, width: 220, maxHeight: 756 }],
  ['at the right', { x: 1060, y: 0 }, panel, { side: 'below', left: 1040, width: 220, maxHeight: 756 }],
  ['near the bottom', { x: 400, y: 700 }, panel, { side: 'above', left: 380, width: 220, maxHeight: 696 }],
  ['on a narrow screen', { x: 0, y: 0 }, { w: 200, h: 800 }, { side: 'below', left: 0, width: 200 }],
])('the menu of a badge %s stays on the screen', (_, at, screen, place) => {
  expect(badgeMenuPlace({ ...at, w: 200, h: 40 }, screen, 4)).toMatchObject(place)
})

test('a scaled badge has a scaled menu', () => {
  const badge = { x: 400, y: 0, w: 400, h: 80 }
  // Width is 220 * 2 * 1.5 = 660, so left is 400 + 400 - 660 = 140. The gap doubles to 8, which
  // leaves 800 - 80 - 8 = 712.
  expect(badgeMenuPlace(badge, panel, 4, { contentScale: 2, textScale: 1.5 })).toMatchObject({
    left: 140,
    width: 660,
    maxHeight: 712,
  })
})
