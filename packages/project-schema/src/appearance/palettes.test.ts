/*
 * Checks that detectPalette recognises a preset from the styles that a project carries, and which
 * deviations turn it into a custom palette. The cases start from the complete styles of one
 * preset, or from styles without state colours, and change one aspect at a time.
 */
import { expect, test } from 'vitest'
import { detectPalette, isKnownPalette, paletteLinks, resolvePalette } from './palette-detection.ts'
import { PALETTE_ROLES, PALETTE_SLOTS, PALETTES } from './palettes.ts'

/**
 * Builds styles that match a preset in both ways that detection asks for: a token for each role,
 * and each state slot linked to its role. Nothing is shared between calls, so a test may change
 * the result freely.
 */
function stylesOf(id: string) {
  const { tokens } = resolvePalette(id)
  const colors = PALETTE_ROLES.map((name) => ({
    name: name as string,
    value: tokens.light[name],
    light: tokens.light[name] as string | undefined,
    dark: tokens.dark[name],
  }))
  return {
    colors,
    typography: {},
    states: {} as Record<string, string>,
    themeStates: { light: paletteLinks(), dark: paletteLinks() },
  }
}

const CUSTOM = { id: 'zelmora', source: 'custom' }

test('every preset is recognised by its own colours', () => {
  expect(PALETTES).toHaveLength(7)
  // Of the 15 roles, onAccent and info fill no state slot.
  expect(PALETTE_SLOTS).toHaveLength(13)
  for (const { id } of PALETTES) expect(detectPalette(stylesOf(id))).toEqual({ id, source: 'preset' })
})

test('styles without state colours are the default palette, whatever their tokens', () => {
  const preset = { id: 'zelmora', source: 'preset' }
  expect(detectPalette(undefined)).toEqual(preset)
  expect(detectPalette({ colors: null, states: { fault: '' }, themeStates: { light: 5 } })).toEqual(preset)
  expect(detectPalette({ colors: [{ name: 'accent', value: '#123456' }] })).toEqual(preset)
})

test('case, blanks, further tokens and a value for both themes make no difference', () => {
  const styles = stylesOf('ocean')
  styles.colors[0]!.light = ` ${styles.colors[0]!.light!.toUpperCase()} `
  // Without a light colour, detection falls back to the token's value, which stylesOf sets to the
  // same colour.
  styles.colors[1]!.light = undefined
  styles.colors.push({ name: 'own', value: '#fff', light: undefined, dark: '#000' })
  expect(detectPalette(styles)).toEqual({ id: 'ocean', source: 'preset' })
})

// Each change breaks one condition alone. Links are compared exactly, unlike colours, and
// "constructor" must count as an extra slot although plain objects inherit a property of that
// name.
test.each<[string, (styles: ReturnType<typeof stylesOf>) => void]>([
  ['a missing role', (styles) => styles.colors.pop()],
  ['another colour', (styles) => Object.assign(styles.colors[3]!, { dark: '#123456' })],
  ['a state colour of its own', (styles) => Object.assign(styles.states, { fault: 'red' })],
  [
    'a link in another case',
    (styles) => Object.assign(styles.themeStates.dark, { textMuted: 'token:textmuted' }),
  ],
  ['a slot too many', (styles) => Object.assign(styles.themeStates.light, { constructor: 'red' })],
])('%s makes the palette a custom one', (_, change) => {
  const styles = stylesOf('ocean')
  change(styles)
  expect(detectPalette(styles)).toEqual(CUSTOM)
})

test('palette ids are exact', () => {
  expect(['ocean', 'Ocean', '', undefined].map(isKnownPalette)).toEqual([true, false, false, false])
  expect(resolvePalette('nowhere').id).toBe('zelmora')
})
