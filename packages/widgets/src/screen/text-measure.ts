import { AUTO_LINE_HEIGHT, estimateText, type MeasureText } from '@zelmora/project-schema'
import { fontStack } from '../paint/text-style.ts'

let canvas: CanvasRenderingContext2D | null | undefined

/** Measures with the fonts of the page; where nothing can be drawn, by estimate. */
export const canvasMeasureText: MeasureText = (text, font) => {
  if (canvas === undefined) {
    canvas = typeof document === 'undefined' ? null : document.createElement('canvas').getContext('2d')
  }
  if (!canvas) return estimateText(text, font)
  const { size, weight, family, letterSpacingPx = 0 } = font
  canvas.font = `${weight} ${size}px ${fontStack(family) ?? pageFont()}`
  return { w: canvas.measureText(text).width + letterSpacingPx * text.length, h: size * AUTO_LINE_HEIGHT }
}

function pageFont(): string {
  const family = getComputedStyle(document.documentElement).getPropertyValue('--font-sans').trim()
  return family || 'sans-serif'
}
