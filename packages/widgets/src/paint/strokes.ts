import { roundDecimals } from '@zelmora/basics'
import { type ElementStyle, type Paint, type Sides4, type Size, sides4 } from '@zelmora/project-schema'
import type { Css } from './css.ts'
import { isVisible, layersCss, type PaintEnv, radiusCss, withAlpha } from './fills-and-effects.ts'

/** One ring around an element. */
export interface StrokeLayer {
  /** "border": one colour; "mask": a gradient or image cut to the ring; "svg": a dashed outline. */
  kind: 'border' | 'mask' | 'svg'
  /** Places the layer. */
  css: Css
  svg?: StrokeOutline
}

interface StrokeOutline {
  x: number
  y: number
  w: number
  h: number
  rx: number
  /** The path of the outline, used in place of the rectangle where the corners differ. */
  d?: string
  width: number
  dash: readonly number[]
  color: string
  cap: 'butt' | 'round' | 'square'
  join: 'miter' | 'round' | 'bevel'
}

/** How far the ring lies outside the box, as a part of its width. */
const OUTSIDE = { inside: 0, center: 0.5, outside: 1 }

export function strokeLayers(style: ElementStyle, box: Size, env: PaintEnv = {}): StrokeLayer[] {
  const strokes = style.strokes?.filter(isVisible) ?? []
  const widths = sides4(style.strokeWidth, 1)
  const widest = Math.max(...widths)
  if (strokes.length === 0 || widest <= 0) return []

  const outside = OUTSIDE[style.strokePosition ?? 'inside']
  const grow = widest * outside
  if (style.strokeDash?.some((length) => length > 0)) {
    const outline = dashedOutline(style, box, widest, grow)
    return strokes.map((paint) => ({ ...outline, svg: { ...outline.svg, color: lineColor(paint) } }))
  }

  const [top, right, bottom, left] = widths.map((width) => px(-width * outside))
  const frame: Css = {
    position: 'absolute',
    top,
    right,
    bottom,
    left,
    boxSizing: 'border-box',
    borderRadius: radiusCss(style.radius, grow),
    pointerEvents: 'none',
  }
  const sides = widths.map(px).join(' ')
  return strokes.map((paint) =>
    paint.type === 'solid'
      ? {
          kind: 'border',
          css: {
            ...frame,
            borderStyle: 'solid',
            borderColor: withAlpha(paint.color, paint.opacity ?? 1),
            borderWidth: sides,
          },
        }
      : { kind: 'mask', css: { ...frame, padding: sides, ...layersCss([paint], env), ...RING } },
  )
}

/** A mask that leaves only the ring between a box's edge and its content. */
const RING: Css = {
  maskImage: 'linear-gradient(#000, #000), linear-gradient(#000, #000)',
  maskClip: 'content-box, border-box',
  maskComposite: 'exclude',
}

function dashedOutline(style: ElementStyle, box: Size, width: number, grow: number) {
  const area = { w: box.w + 2 * grow, h: box.h + 2 * grow }
  const corners = sides4(style.radius).map((corner) => Math.max(0, corner + grow - width / 2)) as Sides4
  const [x, y] = [width / 2, width / 2]
  const [w, h] = [Math.max(0, area.w - width), Math.max(0, area.h - width)]
  const isEven = corners.every((corner) => corner === corners[0])
  return {
    kind: 'svg' as const,
    css: {
      position: 'absolute',
      left: -grow,
      top: -grow,
      width: area.w,
      height: area.h,
      overflow: 'visible',
      pointerEvents: 'none',
    } satisfies Css,
    svg: {
      x,
      y,
      w,
      h,
      rx: corners[0],
      ...(!isEven && { d: roundedRectPath(x, y, w, h, corners) }),
      width,
      dash: style.strokeDash ?? [],
      cap: style.strokeCap ?? 'butt',
      join: style.strokeJoin ?? 'miter',
    },
  }
}

/** The colour of a dashed line, which can have only one: of a gradient the first. */
function lineColor(paint: Paint): string {
  const { opacity = 1 } = paint
  if (paint.type === 'solid') return withAlpha(paint.color, opacity)
  const first = paint.type === 'image' ? undefined : paint.stops[0]
  return first ? withAlpha(first.color, opacity) : 'transparent'
}

function px(pixels: number): string {
  return `${pixels + 0}px`
}

/** A rectangle with rounded corners as a path. Corners that would overlap shrink together. */
export function roundedRectPath(x: number, y: number, w: number, h: number, radii: Sides4): string {
  const corners = radii.map((radius) => Math.max(0, radius)) as Sides4
  const [topLeft, topRight, bottomRight, bottomLeft] = corners
  const fit = Math.min(
    1,
    w / (topLeft + topRight || 1),
    w / (bottomLeft + bottomRight || 1),
    h / (topLeft + bottomLeft || 1),
    h / (topRight + bottomRight || 1),
  )
  const [tl, tr, br, bl] = corners.map((corner) => corner * fit) as Sides4
  const at = (value: number) => roundDecimals(value, 2)
  const arc = (radius: number, toX: number, toY: number) =>
    radius > 0 ? ` A${at(radius)},${at(radius)} 0 0 1 ${at(toX)},${at(toY)}` : ''
  return [
    `M${at(x + tl)},${at(y)}`,
    ` H${at(x + w - tr)}`,
    arc(tr, x + w, y + tr),
    ` V${at(y + h - br)}`,
    arc(br, x + w - br, y + h),
    ` H${at(x + bl)}`,
    arc(bl, x, y + h - bl),
    ` V${at(y + tl)}`,
    arc(tl, x + tl, y),
    ' Z',
  ].join('')
}
