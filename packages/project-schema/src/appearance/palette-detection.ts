import { isRecord, ownValue, recordOf } from '@zelmora/basics'
import type { PaletteRef } from '../records/station-settings.ts'
import {
  DEFAULT_PALETTE_ID,
  PALETTE_ROLES,
  PALETTE_SLOTS,
  PALETTE_THEMES,
  PALETTES,
  type Palette,
} from './palettes.ts'

export function isKnownPalette(id: string | undefined): boolean {
  return PALETTES.some((palette) => palette.id === id)
}

/** The preset with that id, else the first one. */
export function resolvePalette(id: string | undefined): Palette {
  return PALETTES.find((palette) => palette.id === id) ?? PALETTES[0]!
}

/** What a theme's state colours hold once a palette was applied: each slot linked to the token of its role. */
export function paletteLinks(): Record<string, string> {
  return Object.fromEntries(PALETTE_SLOTS.map(([slot, role]) => [slot, `token:${role}`]))
}

/**
 * Whether a project's styles carry that preset. The styles may come from an older document that was not checked yet: it
 * is asked for its palette before it is brought up to date.
 */
function paletteMatches(styles: unknown, id: string | undefined): boolean {
  if (!isKnownPalette(id)) return false
  const { states, themeStates, colors } = recordOf(styles)
  const themes = PALETTE_THEMES.map((theme) => [theme, recordOf(recordOf(themeStates)[theme])] as const)
  if (!isUnset(recordOf(states))) return false
  if (id === DEFAULT_PALETTE_ID && themes.every(([, slots]) => isUnset(slots))) return true
  return hasRoleColors(colors, resolvePalette(id)) && themes.every(([, slots]) => linksEverySlot(slots))
}

/** The palette that a project's styles carry; colours of its own count as a customised default palette. */
export function detectPalette(styles: unknown): PaletteRef {
  const preset = PALETTES.find((palette) => paletteMatches(styles, palette.id))
  return preset ? { id: preset.id, source: 'preset' } : { id: DEFAULT_PALETTE_ID, source: 'custom' }
}

function hasRoleColors(colors: unknown, palette: Palette): boolean {
  const tokens = Array.isArray(colors) ? colors.filter(isRecord) : []
  return PALETTE_ROLES.every((role) => {
    const token = tokens.find(({ name }) => name === role)
    return (
      token !== undefined &&
      PALETTE_THEMES.every((theme) => {
        const color = token[theme] ?? token.value
        return typeof color === 'string' && color.trim().toLowerCase() === palette.tokens[theme][role]
      })
    )
  })
}

function linksEverySlot(slots: Record<string, unknown>): boolean {
  const links = paletteLinks()
  const keys = new Set([...Object.keys(links), ...Object.keys(slots)])
  return [...keys].every((key) => (ownValue(slots, key) || undefined) === ownValue(links, key))
}

function isUnset(slots: Record<string, unknown>): boolean {
  return Object.values(slots).every((color) => !color)
}
