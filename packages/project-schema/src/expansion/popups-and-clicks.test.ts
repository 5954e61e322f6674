/*
 * Checks which click area claims a click in a flat list of drawn elements, where a popup opens on
 * its stage, and how values given to a popup are typed.
 */
import { expect, test } from 'vitest'
import { Element } from '../records/elements.ts'
import { Screen } from '../records/screens.ts'
import type { ResolvedElement } from './expand-elements.ts'
import { claimedHotspot, placePopup, popupParams } from './popups-and-clicks.ts'

function record(id: string, type: string): ResolvedElement {
  const element = Element.parse({ id: 'e', type, x: 10, y: 10, w: 100, h: 50 })
  const own = { ...element, id, root: id, depth: 0 }
  return type === 'core.hotspot' ? { ...own, hotspot: true } : own
}

/**
 * The order matters, since the last matching area wins: "p1#hit" follows "p1/valve#hit", so the
 * outer instance claims the click. "p10" guards against matching ids by bare prefix.
 */
const screen = [
  record('p1/label', 'core.text'),
  record('p1/start', 'core.button'),
  record('p1/valve/body', 'core.shape'),
  record('p1/valve#hit', 'core.hotspot'),
  record('p1#hit', 'core.hotspot'),
  record('p10/label', 'core.text'),
]

// Every area spans x 10 to 110 with both edges included, so 110 hits and 111 misses.
test.each([
  ['p1/label', 50, 'p1#hit'],
  ['p1/valve/body', 50, 'p1#hit'],
  ['p1', 50, 'p1#hit'],
  ['p1/label', 110, 'p1#hit'],
  ['p1/label', 111, undefined],
  ['p10/label', 50, undefined],
  ['p1/start', 50, undefined],
  [undefined, 50, 'p1#hit'],
])('a click on %s at x %d is claimed by %s', (target, x, claimedBy) => {
  expect(claimedHotspot(screen, x, 20, target)?.id).toBe(claimedBy)
})

const popup = (more: object) => Screen.parse({ id: 'popup', name: 'Popup', kind: 'popup', ...more })

// At stack index 2 a floating popup moves by 2 * 28 = 56, from 440, 230 to 496, 286. The width
// 2000 would give x = -360, which is raised to 0.
test.each([
  [
    { width: 400, height: 300, popup: {} },
    { x: 440, y: 230 },
  ],
  [
    { width: 400, height: 300, popup: { mode: 'floating' } },
    { x: 496, y: 286 },
  ],
  [
    { width: 2000, height: 300 },
    { x: 0, y: 230 },
  ],
])('a popup %j opens at %j', (options, place) => {
  expect(placePopup({ width: 1280, height: 800 }, popup(options), 2)).toEqual(place)
})

test('popup parameters take the types of their definitions', () => {
  const params = [
    { name: 'index', type: 'number', default: 1 },
    { name: 'on', type: 'bool' },
    { name: 'title', default: 'Pump' },
  ]
  // Only the text "true" makes a bool true, so "yes" becomes false. A name without a definition
  // keeps its text.
  const given = { index: ' 0x10 ', on: 'yes', constructor: '5' }
  expect(popupParams(popup({ params }), given)).toEqual({
    index: 16,
    on: false,
    title: 'Pump',
    constructor: '5',
  })
})
