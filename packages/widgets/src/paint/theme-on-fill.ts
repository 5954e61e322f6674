import type { Paint } from '@zelmora/project-schema'
import type { Css } from './css.ts'
import { cssColor, isVisible } from './fills-and-effects.ts'

/**
 * On fills that are lighter than this, the dark texts of the light theme are read more easily. White on the alarm red
 * is what people know.
 */
const LIGHT_FROM = 0.25
/** A fill that is less opaque than this does not count: the screen behind it decides. */
const LEAST_OPACITY = 0.5

let canvas: CanvasRenderingContext2D | null | undefined

/**
 * The theme whose texts, lines and fields can be seen on these fills; `undefined` where the fills have no colour of
 * their own.
 */
export function themeOn(fills: readonly Paint[] = [], variables: Css): 'light' | 'dark' | undefined {
  const top = fills.findLast(isVisible)
  if (top?.type !== 'solid') return undefined
  const color = cssColor(top.color)
  const variable = /^var\((--[^,)]+)\)$/.exec(color)?.[1] as `--${string}` | undefined
  const [red, green, blue, opacity = 1] = components(String(variable ? variables[variable] : color))
  if (blue === undefined || opacity * (top.opacity ?? 1) < LEAST_OPACITY) return undefined
  const luminance = 0.2126 * linear(red!) + 0.7152 * linear(green!) + 0.0722 * linear(blue)
  return luminance < LIGHT_FROM ? 'dark' : 'light'
}

/** The red, green and blue of a colour from 0 to 255, and its opacity. Empty for a text that is no colour. */
function components(color: string): number[] {
  canvas ??= typeof document === 'undefined' ? null : document.createElement('canvas').getContext('2d')
  if (!canvas) return []
  // A text that is no colour leaves the fill style transparent.
  canvas.fillStyle = 'transparent'
  canvas.fillStyle = color
  const text = canvas.fillStyle
  const hex = /^#(..)(..)(..)$/.exec(text)
  return hex
    ? hex.slice(1).map((part) => Number.parseInt(part, 16))
    : (text.match(/[\d.]+/g) ?? []).map(Number)
}

function linear(component: number): number {
  const part = component / 255
  return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
}
