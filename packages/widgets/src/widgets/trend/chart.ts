import { decimalsOf, formatNumber } from '@zelmora/project-schema'
import uPlot from 'uplot'
import 'uplot/dist/uPlot.min.css'
import { formatTrendTick } from './readout.ts'

/** How charts over time are drawn, on screens and on pages alike. */

export interface AxisBounds {
  min?: number | undefined
  max?: number | undefined
}

/** The scale of a value axis. An end that is not fixed follows the data. */
export function valueScale({ min, max }: AxisBounds): uPlot.Scale {
  if (min === undefined && max === undefined) return {}
  if (min !== undefined && max !== undefined && min !== max) {
    return { auto: false, range: [Math.min(min, max), Math.max(min, max)] }
  }
  return { range: (_, dataMin, dataMax) => oneSidedRange(dataMin, dataMax, min, max) }
}

export function oneSidedRange(
  dataMin: number | null,
  dataMax: number | null,
  low: number | undefined,
  high: number | undefined,
): uPlot.Range.MinMax {
  const fixed = low ?? high ?? 0
  const [from, to] = uPlot.rangeNum(
    Math.min(dataMin ?? fixed, fixed),
    Math.max(dataMax ?? fixed, fixed),
    0.1,
    true,
  ) as [number, number]
  const least = Math.abs(fixed) * 0.1 || 1
  if (low !== undefined) return [low, to > low ? to : low + least]
  return [from < fixed ? from : fixed - least, fixed]
}

/** A colour in the form that a canvas takes, which knows neither the theme nor its variables. */
export function canvasColor({ root }: uPlot, color: string): string {
  root.style.color = color
  const resolved = getComputedStyle(root).color
  root.style.color = ''
  return resolved
}

export interface AxisLook {
  textColor: string
  lineColor: string
  /** The factor by which all measures in pixels grow. */
  scale: number
  /** The language of the numbers. */
  locale: string | undefined
}

function axisBase({ textColor, lineColor, scale }: AxisLook): uPlot.Axis {
  return {
    stroke: (chart) => canvasColor(chart, textColor),
    gap: 6 * scale,
    grid: { stroke: (chart) => canvasColor(chart, lineColor), width: scale },
    ticks: { show: false },
    border: { show: false },
  }
}

export function timeAxis(look: AxisLook, height: number): uPlot.Axis {
  return {
    ...axisBase(look),
    size: height * look.scale,
    space: 60 * look.scale,
    values: (_chart, times, _axis, _space, step) => times.map((time) => formatTrendTick(time, step)),
  }
}

/**
 * A value axis that is as wide as its longest number, since a number that is cut off would look like another one. The
 * steps are at most twice as high as the space that is asked for. So with a quarter of the height, even a low axis has
 * two numbers, without which it would be no scale.
 */
export function valueAxis(look: AxisLook, width: number, axis: uPlot.Axis): uPlot.Axis {
  return {
    ...axisBase(look),
    size: ({ ctx, axes }, labels, index) => {
      ctx.font = fontOf(axes[index]!)[0]
      const longest = Math.max(0, ...(labels ?? []).map((label) => ctx.measureText(label).width))
      return Math.max(width * look.scale, longest / devicePixelRatio + 10 * look.scale)
    },
    space: (_chart, _axis, _min, _max, height) =>
      Math.max(12 * look.scale, Math.min(36 * look.scale, height / 4)),
    values: (_chart, values, _axis, _space, step) => {
      const decimals = decimalsOf(step, 0)
      return values.map((value) => formatNumber(look.locale, value, { decimals }))
    },
    ...axis,
  }
}

/** The chart keeps a font as its text for the canvas, its size in device pixels and its size in pixels. */
type AxisFont = [text: string, deviceSize: number, size: number]

const fontOf = (axis: uPlot.Axis) => axis.font as unknown as AxisFont

/**
 * Sets the font size of the axes, before the first drawing. As an option, the chart would read whole pixels only:
 * "10.5px" would become 5.
 */
export function setAxisFonts({ axes, root }: uPlot, size: number): void {
  const { fontFamily } = getComputedStyle(root)
  const deviceSize = Math.round(size * devicePixelRatio * 100) / 100
  for (const axis of axes) fontOf(axis).splice(0, 3, `${deviceSize}px ${fontFamily}`, deviceSize, size)
}

/** In pixels. The pointer moves less when somebody only clicks. */
export const SELECTED_PX = 10

/** Selects a time, and leaves clicks alone. */
export const TIME_SELECTION: uPlot.Cursor.Drag = {
  ...{ x: true, y: false, setScale: true, dist: SELECTED_PX },
  click: () => {},
}

/** Lets fingers zoom a chart, which by itself follows only the mouse. */
export function zoomByTouch(chart: uPlot): void {
  const { over } = chart
  const play = (event: PointerEvent, ...types: string[]) => {
    if (event.pointerType === 'mouse' || !event.isPrimary) return
    const { clientX, clientY } = event
    for (const type of types) {
      over.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX, clientY, movementX: 1 }))
    }
  }
  over.style.touchAction = 'none'
  over.addEventListener('pointerdown', (event) => {
    // Otherwise the browser sends mouse events of its own, after the finger has gone.
    if (event.pointerType !== 'mouse') event.preventDefault()
    play(event, 'mouseenter', 'mousemove', 'mousedown')
  })
  over.addEventListener('pointermove', (event) => play(event, 'mousemove'))
  over.addEventListener('pointerup', (event) => play(event, 'mouseup'))
  over.addEventListener('pointercancel', (event) => {
    chart.setSelect({ left: 0, top: 0, width: 0, height: 0 }, false)
    play(event, 'mouseup')
  })
}

/**
 * How much larger an element is seen than it is laid out. The chart is drawn at the seen size: a canvas that is only
 * stretched blurs, and the chart would look for the pointer in the wrong place. The factor comes from the areas, since
 * the element may be turned.
 */
export function seenScale(element: HTMLElement): number {
  const { width, height } = element.getBoundingClientRect()
  const area = element.offsetWidth * element.offsetHeight
  return area > 0 && width > 0 ? Math.round(Math.sqrt((width * height) / area) * 100) / 100 : 1
}
