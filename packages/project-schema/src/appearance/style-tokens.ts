import { isRecord } from '@zelmora/basics'
import { mapList, mapValues } from '../records/keep-identity.ts'
import type { ElementStyle, TextStyle } from '../records/paint-and-text-style.ts'
import { recordsByName } from '../records/project-index.ts'
import type { StateColors, StyleTokens } from '../records/styles-and-assets.ts'
import type { PaletteTheme } from './palettes.ts'

/** Wherever a colour may stand, "token:<name>" stands for the colour token of that name. */
const TOKEN_PREFIX = 'token:'

/** The token that a colour refers to, if any. */
export function tokenNameOf(color: string): string | undefined {
  return color.startsWith(TOKEN_PREFIX) ? color.slice(TOKEN_PREFIX.length) : undefined
}

/** The state colours and the properties of the window's stylesheet that they set. */
const STATE_CSS_VARS: readonly (readonly [slot: keyof StateColors, properties: readonly string[]])[] = [
  ['running', ['--hmi-equip-on']],
  ['stopped', ['--hmi-equip']],
  ['fault', ['--alarm-1']],
  ['warning', ['--alarm-3', '--warn']],
  ['background', ['--hmi-bg']],
  ['surface', ['--hmi-surface']],
  ['panel', ['--hmi-panel']],
  ['text', ['--hmi-text']],
  ['value', ['--hmi-value']],
  ['border', ['--hmi-line-strong']],
  ['textMuted', ['--hmi-text-dim']],
  ['accent', ['--accent']],
  ['ok', ['--ok']],
]

function tokenColor(token: StyleTokens['colors'][number], theme?: PaletteTheme): string {
  return (theme && token[theme]) ?? token.value
}

/** Colour token names with their colours in the theme. */
export function tokenMap(styles: StyleTokens | undefined, theme?: PaletteTheme): Map<string, string> {
  return new Map(styles?.colors.map((token) => [token.name, tokenColor(token, theme)]))
}

/** The CSS custom properties of the window that the project sets. The others keep the values of the stylesheet. */
export function tokenCssVars(styles: StyleTokens | undefined, theme?: PaletteTheme): Record<string, string> {
  if (!styles) return {}
  const colors = tokenMap(styles, theme)
  const variables: Record<string, string> = {}
  for (const [name, color] of colors) variables[`--tok-${name}`] = color

  const themeStates = theme && styles.themeStates?.[theme]
  for (const [slot, properties] of STATE_CSS_VARS) {
    const state = styles.states[slot] || themeStates?.[slot]
    const token = tokenNameOf(state ?? '')
    const color = token === undefined ? state : colors.get(token)
    if (color) for (const property of properties) variables[property] = color
  }

  const { fontFamily, monoFamily } = styles.typography
  if (fontFamily) variables['--font-sans'] = fontFamily
  if (monoFamily) variables['--font-mono'] = monoFamily
  return variables
}

/**
 * The value with each reference to a known colour token replaced by the colour, at any depth. A part without such a
 * reference stays the very same object, so that what is drawn from it need not be drawn again.
 */
export function applyTokens<Value>(value: Value, colors: ReadonlyMap<string, string>): Value {
  return colors.size === 0 ? value : (withColors(value, colors) as Value)
}

function withColors(value: unknown, colors: ReadonlyMap<string, string>): unknown {
  if (typeof value === 'string') {
    const token = tokenNameOf(value)
    return token === undefined ? value : (colors.get(token) ?? value)
  }
  if (Array.isArray(value)) return mapList(value, (item) => withColors(item, colors))
  if (isRecord(value)) return mapValues(value, (member) => withColors(member, colors))
  return value
}

/** An element style with the paints, effects and radius of the tokens that it links to. */
export function resolveStyleRefs(
  style: ElementStyle | undefined,
  styles: StyleTokens | undefined,
): ElementStyle | undefined {
  if (!style?.refs || !styles) return style
  const { fill, stroke, effects, radius } = style.refs
  const fillToken = named(styles.paints, fill)
  const strokeToken = named(styles.paints, stroke)
  const effectToken = named(styles.effects, effects)
  const numberToken = named(styles.numbers, radius)
  if (!fillToken && !strokeToken && !effectToken && !numberToken) return style
  return {
    ...style,
    ...(fillToken && { fills: fillToken.fills }),
    ...(strokeToken && { strokes: strokeToken.fills }),
    ...(effectToken && { effects: effectToken.effects }),
    ...(numberToken && { radius: Math.max(0, numberToken.value) }),
  }
}

/** A text style laid over the text-style token that it names. */
export function resolveTextRef(
  text: TextStyle | undefined,
  styles: StyleTokens | undefined,
): TextStyle | undefined {
  const token = named(styles?.text, text?.ref)
  return token ? { ...token.style, ...text } : text
}

function named<Token extends { name: string }>(
  tokens: readonly Token[] | undefined,
  name: string | undefined,
): Token | undefined {
  return tokens && name !== undefined ? recordsByName(tokens).get(name) : undefined
}
