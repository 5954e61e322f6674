/*
 * Checks that a menu stays on the screen and opens on the side of its button that has room.
 */
import { expect, test } from 'vitest'
import { menuPlace } from './screen-menu.tsx'

const menu = { w: 220, h: 172 }
const panel = { w: 1280, h: 800 }

// Near the bottom, 800 - 700 - 40 - 4 leaves 56 below, too little for 172, so the menu goes above.
test.each([
  ['at the top left', { x: 0, y: 0 }, panel, { left: 0, top: 44, maxHeight: 756 }],
  ['at the right', { x: 1060, y: 0 }, panel, { left: 1040, top: 44, maxHeight: 756 }],
  ['near the bottom', { x: 400, y: 700 }, panel, { left: 380, bottom: 104, maxHeight: 696 }],
  ['on a screen with little room', { x: 0, y: 40 }, { w: 200, h: 160 }, { left: 0, top: 84, maxHeight: 76 }],
])('the menu of a button %s stays on the screen', (_, at, screen, place) => {
  expect(menuPlace({ ...at, w: 200, h: 40 }, menu, screen, 'end')).toEqual(place)
})

test('a menu that begins with its button moves only as far as it must', () => {
  const at = (x: number) => menuPlace({ x, y: 0, w: 80, h: 40 }, menu, panel, 'start').left
  // At 1200 the menu would end at 1420, so it moves left to 1280 - 220.
  expect([at(300), at(1200)]).toEqual([300, 1060])
})
