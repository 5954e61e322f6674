/*
 * Checks how style tokens turn into CSS variables, colours and element styles. One parsed set of
 * tokens serves all the tests, and none of them changes it. Its entries are mostly edge cases: a
 * missing token, an empty colour, a negative radius and names that plain objects inherit.
 */
import { expect, test } from 'vitest'
import { StyleTokens } from '../records/styles-and-assets.ts'
import { applyTokens, resolveStyleRefs, resolveTextRef, tokenCssVars, tokenMap } from './style-tokens.ts'

const solid = (color: string) => ({ type: 'solid' as const, color, opacity: 1, visible: true })

const styles = StyleTokens.parse({
  colors: [
    { name: 'brand', value: '#111111', dark: '#eeeeee' },
    { name: 'constructor', value: '#222222' },
  ],
  states: { fault: '#ff0000', warning: 'token:missing', ok: '', running: 'token:brand' },
  themeStates: { light: { fault: 'token:brand', ok: 'token:brand' } },
  typography: { fontFamily: 'Inter', monoFamily: '' },
  paints: [{ name: 'metal', fills: [solid('#333333')] }],
  numbers: [{ name: 'corner', value: -4 }],
  text: [{ name: 'title', style: { fontSize: 30, fontWeight: 700 } }],
})

test('a project sets only the CSS variables that it has a colour for', () => {
  // The project's own fault colour wins over the light theme's. An empty "ok" falls through to the
  // theme's token:brand, and "warning" sets nothing because its token does not exist.
  expect(tokenCssVars(styles, 'light')).toEqual({
    '--tok-brand': '#111111',
    '--tok-constructor': '#222222',
    '--hmi-equip-on': '#111111',
    '--alarm-1': '#ff0000',
    '--ok': '#111111',
    '--font-sans': 'Inter',
  })
  expect(tokenCssVars(styles, 'dark')).toMatchObject({
    '--tok-brand': '#eeeeee',
    '--hmi-equip-on': '#eeeeee',
  })
  // Without a theme no theme states are read, so the empty "ok" has nothing to fall back on.
  expect(tokenCssVars(styles)).not.toHaveProperty('--ok')
  expect(tokenCssVars(undefined, 'light')).toEqual({})
})

test('references to known colours are replaced at any depth, and untouched parts stay the same objects', () => {
  const colors = tokenMap(styles, 'dark')
  // None of these is replaced: the prefix must begin the text, and the names "" and "toString" are
  // not in the map.
  const still = { note: 'a token:brand', other: 'token:', gone: 'token:toString' }
  const drawn = applyTokens({ list: [1, null, { color: 'token:brand' }], still }, colors)
  expect(drawn).toEqual({ list: [1, null, { color: '#eeeeee' }], still })
  expect(drawn.still).toBe(still)
  expect(applyTokens(still, colors)).toBe(still)
})

test('linked tokens replace what they name, and missing ones change nothing', () => {
  const fills = [solid('#444444')]
  const linked = { fills, refs: { fill: 'gone', stroke: 'metal', radius: 'corner' } }
  // The missing fill keeps the style's own fills, and the radius of -4 is raised to 0.
  expect(resolveStyleRefs(linked, styles)).toEqual({ ...linked, strokes: [solid('#333333')], radius: 0 })
  const unknown = { fills, refs: { fill: 'gone' } }
  expect(resolveStyleRefs(unknown, styles)).toBe(unknown)
  // The text's own size of 12 beats the token's 30, while the weight comes from the token.
  expect(resolveTextRef({ ref: 'title', fontSize: 12 }, styles)).toEqual({
    ref: 'title',
    fontSize: 12,
    fontWeight: 700,
  })
})
