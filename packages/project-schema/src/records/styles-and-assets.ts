import * as z from 'zod'
import { Effect, Paint, TextStyle } from './paint-and-text-style.ts'
import { id, ident, limitedText, wholeNumber } from './vocabulary.ts'

/** The colour slots that widgets draw with. An unset or empty slot leaves the theme's own colour. */
export const StateColors = z.object({
  running: z.string().optional(),
  stopped: z.string().optional(),
  fault: z.string().optional(),
  warning: z.string().optional(),
  background: z.string().optional(),
  surface: z.string().optional(),
  panel: z.string().optional(),
  text: z.string().optional(),
  value: z.string().optional(),
  border: z.string().optional(),
  textMuted: z.string().optional(),
  accent: z.string().optional(),
  ok: z.string().optional(),
})
export type StateColors = z.infer<typeof StateColors>

const description = z.string().optional()

/** `light` and `dark` replace `value` in that theme. */
export const ColorToken = z.object({
  name: ident,
  value: z.string().min(1),
  light: z.string().min(1).optional(),
  dark: z.string().min(1).optional(),
  description,
})
export type ColorToken = z.infer<typeof ColorToken>

/** The project's look: named values that elements link to. */
export const StyleTokens = z.object({
  colors: z.array(ColorToken).default([]),
  typography: z
    .object({
      fontFamily: z.string().optional(),
      monoFamily: z.string().optional(),
      /** Multiplies every text of the project; absent: 1. */
      scale: z.number().min(0.5).max(3).optional(),
    })
    .prefault({}),
  /** Wins over the same slot of `themeStates`. */
  states: StateColors.prefault({}),
  themeStates: z.object({ light: StateColors.optional(), dark: StateColors.optional() }).optional(),
  text: z.array(z.object({ name: ident, style: TextStyle, description })).optional(),
  effects: z.array(z.object({ name: ident, effects: z.array(Effect), description })).optional(),
  paints: z.array(z.object({ name: ident, fills: z.array(Paint), description })).optional(),
  numbers: z.array(z.object({ name: ident, value: z.number(), description })).optional(),
})
export type StyleTokens = z.infer<typeof StyleTokens>

export const AssetMime = z.enum(['image/png', 'image/jpeg', 'image/webp', 'image/svg+xml', 'font/woff2'])
export type AssetMime = z.infer<typeof AssetMime>

/** The types that are accepted for images. */
export const ASSET_MIMES_P2 = [
  'image/png',
  'image/jpeg',
  'image/webp',
  'image/svg+xml',
] as const satisfies readonly AssetMime[]

/** The largest asset: 8 MiB. */
export const ASSET_MAX_BYTES = 8_388_608

export const Asset = z.object({
  id,
  name: limitedText(1, 200),
  mime: AssetMime,
  /** Of the asset's bytes. */
  sha256: z.string().regex(/^[0-9a-f]{64}$/, 'sha256 hex'),
  width: wholeNumber.min(1).optional(),
  height: wholeNumber.min(1).optional(),
  bytes: wholeNumber.min(0),
  /** The bytes as base64, in memory only: folders and packages keep them in a file of their own. */
  data: z.string().optional(),
})
export type Asset = z.infer<typeof Asset>

const EXTENSIONS: Record<AssetMime, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/svg+xml': 'svg',
  'font/woff2': 'woff2',
}

/** The file of an asset's bytes in a project folder or package. */
export function assetPath(asset: Pick<Asset, 'id' | 'mime'>): string {
  return `assets/${asset.id}.${EXTENSIONS[asset.mime]}`
}
