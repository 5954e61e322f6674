import { numberFromText } from '@zelmora/basics'
import { AUTO_LINE_HEIGHT, type Paint, scaledPx, solidPaint, type TextStyle } from '@zelmora/project-schema'
import type { WidgetCtx } from '../widget-context.ts'
import type { Css } from './css.ts'
import { isVisible, paintImage, withAlpha } from './fills-and-effects.ts'

const DEFAULT_SIZE = 14
const DEFAULT_WEIGHT = 500

export const SANS_STACK =
  '"Inter Variable", Inter, -apple-system, BlinkMacSystemFont, "Segoe UI", system-ui, sans-serif'
/** The window has its own copy of the variable font, under a name of its own. */
const MONO_STACK =
  '"JetBrains Mono Variable", "JetBrains Mono", ui-monospace, SFMono-Regular, Menlo, Consolas, monospace'

/** Keywords of the style sheet, which are no names of fonts. */
const GENERIC_FAMILIES: readonly string[] = [
  'serif',
  'sans-serif',
  'monospace',
  'cursive',
  'fantasy',
  'system-ui',
  'ui-serif',
  'ui-sans-serif',
  'ui-monospace',
  'ui-rounded',
  'math',
  'emoji',
]

const KNOWN_STACKS = new Map([
  ['Inter', SANS_STACK],
  ['Inter Variable', SANS_STACK],
  ['JetBrains Mono', MONO_STACK],
  ['system-ui', 'system-ui, sans-serif'],
])

/** The families to try for a font name. */
export function fontStack(family: string | undefined): string | undefined {
  const name = family?.trim()
  if (!name) return undefined
  const known = KNOWN_STACKS.get(name)
  if (known) return known
  const isComplete = name.includes(',') || GENERIC_FAMILIES.includes(name)
  return isComplete ? name : `${familyName(name)}, ${SANS_STACK}`
}

function familyName(name: string): string {
  if (/^[A-Za-z_-][\w-]*$/.test(name)) return name
  return `"${name.replace(/^["']|["']$/g, '').replaceAll('"', '\\"')}"`
}

/** The letter spacing in pixels for text that sets none: large text is set a little tighter. */
export function autoTracking(size: number): number {
  if (size > 18) return -0.022 * size
  return size >= 14 ? -0.15 : 0
}

const CASE = { none: undefined, title: 'capitalize', upper: 'uppercase', lower: 'lowercase' } as const
const DECORATION = { none: undefined, underline: 'underline', strike: 'line-through' } as const

interface TextFallback {
  fontSize?: number
  fontWeight?: number
  color?: string
}

export function textCss(text: TextStyle = {}, fallback: TextFallback = {}): Css {
  const size = text.fontSize ?? fallback.fontSize ?? DEFAULT_SIZE
  const css: Css = {
    fontSize: size,
    fontWeight: text.fontWeight ?? fallback.fontWeight ?? DEFAULT_WEIGHT,
    letterSpacing: tracking(text.letterSpacing, size),
    lineHeight: lineHeight(text.lineHeight),
  }
  const family = fontStack(text.fontFamily)
  if (family) css.fontFamily = family
  if (text.fontStyle === 'italic') css.fontStyle = 'italic'
  const transform = CASE[text.case ?? 'none']
  if (transform) css.textTransform = transform
  const decoration = DECORATION[text.decoration ?? 'none']
  if (decoration) css.textDecoration = decoration
  return { ...css, ...colorCss(text.fill, fallback.color) }
}

function tracking(spacing: TextStyle['letterSpacing'], size: number): number | string {
  if (!spacing) return autoTracking(size)
  return spacing.unit === 'px' ? spacing.value : `${spacing.value / 100}em`
}

function lineHeight(height: TextStyle['lineHeight']): number | string {
  if (!height || height === 'auto') return AUTO_LINE_HEIGHT
  return height.unit === 'px' ? `${height.value}px` : height.value / 100
}

function colorCss(fill: Paint | undefined, fallback: string | undefined): Css {
  if (!fill || !isVisible(fill)) return fallback === undefined ? {} : { color: fallback }
  if (fill.type === 'image') return {}
  if (fill.type === 'solid') return { color: withAlpha(fill.color, fill.opacity ?? 1) }
  return { backgroundImage: paintImage(fill), backgroundClip: 'text', color: 'transparent' }
}

/** What the style sheet needs to apply a text style inside a widget. */
export function textInherit(text: TextStyle = {}): { vars: Css; attrs: Record<string, string> } {
  const vars: Css = {}
  const attrs: Record<string, string> = {}
  if (text.fontFamily) {
    vars['--zm-tx-ff'] = fontStack(text.fontFamily) ?? text.fontFamily
    attrs['data-tx-ff'] = ''
  }
  if (text.fontWeight !== undefined) {
    vars['--zm-tx-fw'] = text.fontWeight
    attrs['data-tx-fw'] = ''
  }
  if (text.fill?.type === 'solid' && isVisible(text.fill)) {
    vars['--zm-tx-c'] = withAlpha(text.fill.color, text.fill.opacity ?? 1)
    attrs['data-tx-c'] = ''
  }
  return { vars, attrs }
}

export function scaleTextStyle(text: TextStyle, scale: number): TextStyle {
  if (scale === 1) return text
  const { letterSpacing, lineHeight } = text
  const scaled: TextStyle = { ...text, fontSize: scaledPx(text.fontSize ?? DEFAULT_SIZE, scale) }
  if (letterSpacing?.unit === 'px') {
    scaled.letterSpacing = { unit: 'px', value: scaledPx(letterSpacing.value, scale) }
  }
  if (typeof lineHeight === 'object' && lineHeight.unit === 'px') {
    scaled.lineHeight = { unit: 'px', value: scaledPx(lineHeight.value, scale) }
  }
  return scaled
}

function textScaleOf(context: Partial<Pick<WidgetCtx, 'textScale'>>): number {
  return context.textScale ?? 1
}

/**
 * A size in pixels, multiplied by the widget's text scale. To be used for every text and every gap that belongs to a
 * text.
 */
export function fs(context: Partial<Pick<WidgetCtx, 'textScale'>>, pixels: number): number {
  return scaledPx(pixels, textScaleOf(context))
}

/**
 * Whether the element is narrower than so many times the size of its text. The style sheet could ask that as well
 * ("@container" in "em"), but the browser may keep an old answer when only the text has grown.
 */
export function isNarrow(
  context: Pick<WidgetCtx, 'el' | 'textScale'>,
  times: number,
  pixels: number,
): boolean {
  return context.el.w < times * fs(context, pixels)
}

/** The element's text style with the text properties of older projects laid over it. */
export function effectiveText(element: {
  props: Readonly<Record<string, unknown>>
  text?: TextStyle | undefined
}): TextStyle {
  const { size, weight, align, letterSpacing, color, tone } = element.props
  const text: TextStyle = { ...element.text }
  if (isSet(size)) text.fontSize = numberOf(size) || DEFAULT_SIZE
  if (isSet(weight)) text.fontWeight = numberOf(weight) || DEFAULT_WEIGHT
  if (isSet(align)) text.align = align as NonNullable<TextStyle['align']>
  if (typeof letterSpacing === 'number') text.letterSpacing = { unit: 'px', value: letterSpacing }
  if (typeof color === 'string' && color !== '') text.fill = solidPaint(color)
  else if (tone === 'muted') text.fill = solidPaint('var(--hmi-text-dim)')
  return text
}

function isSet(value: unknown): boolean {
  return value !== undefined && value !== null
}

function numberOf(value: unknown): number | undefined {
  return typeof value === 'string' ? numberFromText(value) : Number(value)
}
