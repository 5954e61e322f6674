/*
 * Covers the path from stored text settings to a hugged element: scales are limited first, then
 * the font is resolved, and its size feeds the estimated width and height. No `measureText` is
 * passed, so the expected numbers depend on `estimateText`.
 */
import { expect, test } from 'vitest'
import { Element } from '../records/elements.ts'
import { Asset } from '../records/styles-and-assets.ts'
import { applyHug, effectiveTextScale, projectTextScale, scaledPx, textFont } from './text-size.ts'

const text = (more: object = {}) =>
  Element.parse({ id: 't', type: 'core.text', x: 0, y: 0, w: 200, h: 100, props: { text: 'Hello' }, ...more })

test('text scales are held to their ranges, alone and as a product', () => {
  expect(effectiveTextScale(1.5, { textScale: 1.2 })).toBe(1.8)
  expect(effectiveTextScale(3, { textScale: 4 })).toBe(4)
  expect(effectiveTextScale(0.5, { textScale: 0.5 })).toBe(0.5)
  expect(effectiveTextScale(1, undefined)).toBe(1)
  const scaled = (scale?: number) =>
    projectTextScale({ styles: { typography: { scale }, colors: [], states: {} } })
  // Zero and negative scales count as unset and give 1; they are not raised to the minimum of 0.5.
  expect([5, 0, -1, undefined].map(scaled)).toEqual([3, 1, 1, 1])
  expect(scaledPx(13, 1.15)).toBe(14.95)
})

test('the props of older texts win over the text style', () => {
  expect(textFont(text())).toEqual({ size: 14, weight: 500 })
  // A prop that is present blocks the text style even when its value is unusable, so the size is
  // the default 14 and not 30.
  expect(textFont(text({ props: { size: 'Infinity', weight: '700' }, text: { fontSize: 30 } }))).toEqual({
    size: 14,
    weight: 700,
  })
  const spaced = text({ props: { size: '10' }, text: { letterSpacing: { unit: '%', value: 10 } } })
  // The percentage applies to the scaled size, 10% of 20 = 2, and must not be scaled again.
  expect(textFont(spaced, 2)).toEqual({ size: 20, weight: 500, letterSpacingPx: 2 })
})

// "Hello" is 5 * 14 * 0.55 = 38.5 wide and 14 * 1.2 = 16.8 high, both rounded up. When the bounds
// contradict each other, the minimum wins.
test.each([
  [{ h: 'hug', v: 'hug' }, 39, 17],
  [{ h: 'hug' }, 39, 100],
  [{ h: 'hug', minW: 50 }, 50, 100],
  [{ h: 'hug', maxW: 30 }, 30, 100],
  [{ h: 'hug', minW: 60, maxW: 40 }, 60, 100],
])('a text sized %j', (sizing, w, h) => {
  expect(applyHug(text({ sizing }))).toMatchObject({ w, h })
})

test('an element with a single image fill takes the size of the image', () => {
  const assets = [
    Asset.parse({
      id: 'logo',
      name: 'Logo',
      mime: 'image/png',
      sha256: '0'.repeat(64),
      bytes: 1,
      width: 64,
      height: 32,
    }),
  ]
  const image = { type: 'image', assetId: 'logo', scale: 2 }
  const picture = (fills: object[]) =>
    text({ type: 'core.shape', sizing: { h: 'hug', v: 'hug' }, style: { fills } })
  expect(applyHug(picture([image]), { assets })).toMatchObject({ w: 128, h: 64 })
  // Two fills give no content size, so the element stays as it is although both sides hug.
  const layered = picture([image, image])
  expect(applyHug(layered, { assets })).toBe(layered)
})
