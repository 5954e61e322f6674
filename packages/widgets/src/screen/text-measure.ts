import { AUTO_LINE_HEIGHT, estimateText, type MeasureText, type TextStyle } from '@zelmora/project-schema'
import { fontStack, SANS_STACK } from '../paint/text-style.ts'

let canvas: CanvasRenderingContext2D | null | undefined

/** The font of the shown project, where it has one of its own. */
let projectFont: string | undefined

/** Measures with the fonts of the page. Where nothing can be drawn, the size is estimated. */
export const canvasMeasureText: MeasureText = (text, font) => {
  if (canvas === undefined) canvas = typeof document === 'undefined' ? null : canvasOfPage()
  if (!canvas) return estimateText(text, font)
  const { size, weight, family, letterSpacingPx = 0 } = font
  canvas.font = `${weight} ${size}px ${fontStack(family) ?? projectFont ?? pageFont()}`
  canvas.letterSpacing = `${letterSpacingPx}px`
  return { w: canvas.measureText(inCase(text, font.case)).width, h: size * AUTO_LINE_HEIGHT }
}

/** The text in the letter case that the style sheet gives it. */
export function inCase(text: string, style: TextStyle['case']): string {
  if (style === 'upper') return text.toUpperCase()
  if (style === 'lower') return text.toLowerCase()
  if (style !== 'title') return text
  return text.replace(/(?<![\p{L}\p{N}_'’])\p{L}/gu, (first) => first.toUpperCase())
}

/**
 * A canvas to measure on. It has to be in the page: only there are digits and hyphens drawn as in the page, all of one
 * width.
 */
function canvasOfPage(): CanvasRenderingContext2D | null {
  const canvas = document.createElement('canvas')
  canvas.hidden = true
  document.body.append(canvas)
  return canvas.getContext('2d')
}

function pageFont(): string {
  const family = getComputedStyle(document.documentElement).getPropertyValue('--font-sans').trim()
  return family || 'sans-serif'
}

/** The widths of characters and parts in bold, as a fraction of the font size. */
const widths = new Map<string, number>()
/** So many widths are remembered: texts that keep changing must not fill the memory. */
const MOST_WIDTHS = 10_000
/** Widths are measured at this size, since the letters of small text stand the furthest apart. */
const MEASURED = { size: 14, weight: 600 }
/**
 * Takes a text apart: the characters of Western languages one by one, and anything between them as a whole, since its
 * letters may join.
 */
const PARTS = /[ -ÿ]|[^ -ÿ]+/g

/** From now on, texts without a font of their own are measured in the project's. */
export function measureInFont(family: string | undefined): void {
  const stack = fontStack(family)
  projectFont = stack === SANS_STACK ? undefined : stack
  widths.clear()
}

/** How wide a line of text is drawn, in pixels. Each character is measured once, so that no drawing waits for it. */
export function textWidth(text: string, size: number): number {
  let width = 0
  for (const part of text.match(PARTS) ?? []) width += widthOnce(part)
  return width * size
}

function widthOnce(part: string): number {
  const known = widths.get(part)
  if (known !== undefined) return known
  if (widths.size >= MOST_WIDTHS) widths.clear()
  const width = canvasMeasureText(part, MEASURED).w / MEASURED.size
  widths.set(part, width)
  return width
}
