/*
 * Follows a screen from the choice of a layout variant, through the scale and offset in the
 * window, to the placed elements. The base design is 1600 by 900 and the display mostly 1280 by
 * 800, which differs in both width and shape. Several cases demand the very same screen object
 * back when nothing changes.
 */
import { expect, test } from 'vitest'
import { Screen } from '../records/screens.ts'
import { layoutScreen, pickLayout, screenForLookup, stageFit } from './screen-fit.ts'

const variant = (id: string, width: number, height: number, more: object = {}) => ({
  id,
  name: id,
  width,
  height,
  ...more,
})
const screenWith = (layouts: object[], elements: object[] = []) =>
  Screen.parse({ id: 's', name: 'S', width: 1600, height: 900, layouts, elements })

const small = variant('small', 1024, 600)
const exact = variant('exact', 1280, 800)
const large = variant('large', 1920, 1080)

// Lower misfit wins, and the base design competes with priority 0. Against 1280 by 800 the base
// scores about 0.64, `small` 0.48, `large` 0.83 and `exact` 0. Priority is compared before the
// score, so -1 loses to the base even with a perfect fit.
test.each([
  ['the closest size', [small, exact, large], 'exact'],
  ['a better shape and width than the base', [small], 'small'],
  ['the base before a worse size', [large], undefined],
  ['a higher priority before a better size', [exact, { ...large, match: { priority: 1 } }], 'large'],
  ['never a negative priority', [{ ...exact, match: { priority: -1 } }], undefined],
  ['an aspect ratio on its bound', [{ ...exact, match: { minAspect: 1.6 } }], 'exact'],
  ['not a portrait layout', [{ ...exact, match: { orientation: 'portrait' } }], undefined],
])('a display of 1280 by 800 gets %s', (_, layouts, expected) => {
  expect(pickLayout(screenWith(layouts), { w: 1280, h: 800 })?.id).toBe(expected)
})

// The ratios are 0.8 across and 0.89 down. `fit` takes 0.8, so 720 of 800 pixels are used and the
// spare 80 is halved by the centre anchor or put wholly before the screen by `br`. `fill` takes
// 0.89 and crops 142.22 pixels, half on each side. With `both`, scrolling keeps scale 1 and holds
// negative offsets at 0.
test.each([
  ['fit', {}, { scaleX: 0.8, offsetX: 0, offsetY: 40 }],
  ['fit', { anchor: 'br' }, { scaleX: 0.8, offsetX: 0, offsetY: 80 }],
  ['fill', {}, { scaleX: 800 / 900, offsetX: -71.11, offsetY: 0 }],
  ['stretch', {}, { scaleX: 0.8, scaleY: 800 / 900, offsetX: 0, offsetY: 0 }],
  ['scroll', {}, { scaleX: 0.8, offsetY: 40, scroll: { x: false, y: false } }],
  [
    'scroll',
    { scroll: { axis: 'both' } },
    { scaleX: 1, offsetX: 0, offsetY: 0, scroll: { x: true, y: true } },
  ],
  ['none', {}, { scaleX: 1, width: 1280, height: 800, frame: { w: 1280, h: 800 } }],
] as const)('the mode %s with %j in 1280 by 800', (mode, options, expected) => {
  const fit = stageFit(mode, { w: 1600, h: 900 }, { w: 1280, h: 800 }, options)
  const rounded = { ...fit, offsetX: Math.round(fit.offsetX * 100) / 100 }
  expect(rounded).toMatchObject(expected)
})

// "constructor" is a legal id.
const button = {
  id: 'constructor',
  type: 'core.button',
  x: 1500,
  y: 800,
  w: 80,
  h: 60,
  constraints: { h: 'right' },
}
const alarm = { id: 'alarm', type: 'core.button', x: 0, y: 0, w: 10, h: 10, hidden: true }
/**
 * The frames have no entry for the button, yet a plain read of `constructor` on an ordinary object
 * finds an inherited function. The lookup must accept own keys only, so that the button falls back
 * to its constraints.
 */
const shown = variant('exact', 1280, 800, { frames: { alarm: { x: 5, y: 6, w: 70, h: 80, hidden: false } } })

test('a variant places elements by frame or constraint, and the window size places them once more', () => {
  const screen = screenWith([shown], [button, alarm])
  expect(layoutScreen(screen, { variant: screen.layouts[0] })).toMatchObject({
    width: 1280,
    height: 800,
    elements: [
      { x: 1180, y: 800, hidden: false },
      { x: 5, y: 6, w: 70, h: 80, hidden: false },
    ],
  })
  // Without a variant the window size is compared with the base design after rounding: 950.4
  // becomes 950 and lays the elements out again, while 900.4 becomes 900 and changes nothing.
  const taller = layoutScreen(screen, { frame: { w: 1600, h: 950.4 } })
  expect(taller.height).toBe(950)
  expect(layoutScreen(screen, { frame: { w: 1600, h: 900.4 } })).toBe(screen)
})

test('elements that only a variant shows can be looked up', () => {
  // One variant that sets `hidden: false` is enough, even though `small` has no frame for the
  // alarm.
  const screen = screenWith([small, shown], [button, alarm])
  expect(screenForLookup(screen).elements.map(({ hidden }) => hidden)).toEqual([false, false])
  const without = screenWith([small], [button, alarm])
  expect(screenForLookup(without)).toBe(without)
})
