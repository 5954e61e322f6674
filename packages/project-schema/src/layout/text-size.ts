import { clamp, finiteNumber, roundDecimals, roundHalfUp } from '@zelmora/basics'
import type { Element, ElementOverride } from '../records/elements.ts'
import { withFields } from '../records/keep-identity.ts'
import type { TextStyle } from '../records/paint-and-text-style.ts'
import { assetById } from '../records/project-index.ts'
import type { Asset, StyleTokens } from '../records/styles-and-assets.ts'
import { clampSize, isFrameLike, type Size } from './box.ts'

/** How large texts are drawn, and how large elements are that take their size from their content. */

interface Range {
  min: number
  max: number
}

const ELEMENT_TEXT_SCALE: Range = { min: 0.5, max: 4 }
const PROJECT_TEXT_SCALE: Range = { min: 0.5, max: 3 }
const EFFECTIVE_TEXT_SCALE: Range = { min: 0.5, max: 4 }

/** The line height of text that sets none, as a multiple of its font size. */
export const AUTO_LINE_HEIGHT = 1.2

const DEFAULT_FONT_SIZE = 14
const DEFAULT_FONT_WEIGHT = 500

/** The scale if it is a usable one, else `undefined`. */
function setScale(scale: number | undefined): number | undefined {
  return scale !== undefined && Number.isFinite(scale) && scale > 0 ? scale : undefined
}

function elementTextScale(element: Pick<Element, 'textScale'> | undefined): number {
  return clamp(setScale(element?.textScale) ?? 1, ELEMENT_TEXT_SCALE.min, ELEMENT_TEXT_SCALE.max)
}

export function projectTextScale(project: { styles?: StyleTokens | undefined } | undefined): number {
  const scale = setScale(project?.styles?.typography?.scale) ?? 1
  return clamp(scale, PROJECT_TEXT_SCALE.min, PROJECT_TEXT_SCALE.max)
}

/** `projectScale` comes from `projectTextScale`. */
export function effectiveTextScale(
  projectScale: number,
  element: Pick<Element, 'textScale'> | undefined,
): number {
  const scale = roundDecimals(projectScale * elementTextScale(element), 4)
  return clamp(scale, EFFECTIVE_TEXT_SCALE.min, EFFECTIVE_TEXT_SCALE.max)
}

export function overrideTextScale(override: ElementOverride | undefined): number | undefined {
  return setScale(override?.textScale)
}

export function scaledPx(pixels: number, scale: number): number {
  return scale === 1 ? pixels : roundDecimals(pixels * scale, 2)
}

interface TextFont {
  /** In pixels, text scale applied. */
  size: number
  weight: number
  /** Absent: the project's font. */
  family?: string | undefined
  /** Extra space after every character, text scale applied. */
  letterSpacingPx?: number | undefined
  /** Needed since capital letters are wider. */
  case?: TextStyle['case']
}

/** Measures one line of text, in pixels; only the width is used. */
export type MeasureText = (line: string, font: TextFont) => Size

/** The font of a text element. The properties of older elements win over the text style. */
export function textFont(element: Pick<Element, 'props' | 'text'>, scale = 1): TextFont {
  const { props, text } = element
  const size = (finiteNumber(props.size ?? text?.fontSize) || DEFAULT_FONT_SIZE) * scale
  const font: TextFont = {
    size,
    weight: finiteNumber(props.weight ?? text?.fontWeight) || DEFAULT_FONT_WEIGHT,
  }
  if (text?.fontFamily) font.family = text.fontFamily
  if (text?.case) font.case = text.case
  const spacing = text?.letterSpacing
  if (typeof props.letterSpacing === 'number') font.letterSpacingPx = props.letterSpacing * scale
  else if (spacing)
    font.letterSpacingPx = spacing.unit === 'px' ? spacing.value * scale : (spacing.value / 100) * size
  return font
}

/** The size of a line where no real font can be measured: the average width of a character, wider for bold text. */
export function estimateText(line: string, { size, weight, letterSpacingPx = 0 }: TextFont): Size {
  return {
    w: line.length * (size * (0.53 + (weight - 400) / 5000) + letterSpacingPx),
    h: size * AUTO_LINE_HEIGHT,
  }
}

/** Remembers the sizes by text and font, since an expansion measures each text before and after its layout. */
export function measuredOnce(measureText: MeasureText): MeasureText {
  const sizes = new Map<string, Size>()
  return (line, font) => {
    const key = JSON.stringify([line, font])
    const size = sizes.get(key) ?? measureText(line, font)
    sizes.set(key, size)
    return size
  }
}

export interface HugOptions {
  measureText?: MeasureText | undefined
  assets?: Asset[] | undefined
  /** The project's text scale. */
  textScale?: number | undefined
}

/** The size of the content of a text, or of an element filled with a single image. */
function intrinsicSize(element: Element, options: HugOptions = {}): Size | undefined {
  return element.type === 'core.text' ? textSize(element, options) : imageSize(element, options.assets)
}

function textSize(element: Element, { measureText = estimateText, textScale = 1 }: HugOptions): Size {
  const scale = effectiveTextScale(textScale, element)
  const font = textFont(element, scale)
  const lines = shownText(element.props.text).split('\n')
  const width = lines.reduce((widest, line) => Math.max(widest, measureText(line, font).w), 0)
  return { w: Math.ceil(width), h: Math.ceil(lineHeight(element, font.size, scale) * lines.length) }
}

/** The text by which an element is measured. For a reference that is its fallback, which its author had in view. */
function shownText(text: unknown): string {
  if (text === undefined || text === null) return 'Label'
  if (typeof text !== 'object') return String(text)
  const { fallback, key } = text as { fallback?: unknown; key?: unknown }
  return String(fallback ?? key ?? '')
}

function lineHeight(element: Element, fontSize: number, scale: number): number {
  const height = element.text?.lineHeight
  if (!height || height === 'auto') return fontSize * AUTO_LINE_HEIGHT
  return height.unit === 'px' ? height.value * scale : (height.value / 100) * fontSize
}

function imageSize(element: Element, assets: Asset[] = []): Size | undefined {
  const [fill, ...others] = element.style?.fills ?? []
  if (fill?.type !== 'image' || others.length > 0) return undefined
  const asset = assetById(assets, fill.assetId)
  if (!asset?.width || !asset.height) return undefined
  const { scale = 1 } = fill
  return { w: asset.width * scale, h: asset.height * scale }
}

/** The element with its hugging sides set from its content. Containers hug through their auto layout instead. */
export function applyHug(element: Element, options: HugOptions = {}): Element {
  const { sizing } = element
  if ((sizing?.h !== 'hug' && sizing?.v !== 'hug') || isFrameLike(element)) return element
  const content = intrinsicSize(element, options)
  if (!content) return element
  return withFields(element, {
    w: sizing.h === 'hug' ? roundHalfUp(clampSize(content.w, sizing.minW, sizing.maxW)) : element.w,
    h: sizing.v === 'hug' ? roundHalfUp(clampSize(content.h, sizing.minH, sizing.maxH)) : element.h,
  })
}
