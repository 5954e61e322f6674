import { clamp, ownValue, roundDecimals } from '@zelmora/basics'
import {
  type Element,
  type ElementStyle,
  elementType,
  type ResolvedElement,
  type Size,
  solidPaint,
} from '@zelmora/project-schema'
import type { Css } from './css.ts'
import { effectsCss, fillsCss, type PaintEnv, radiusCss } from './fills-and-effects.ts'
import { type StrokeLayer, strokeLayers } from './strokes.ts'

/** The look of an element's box, with the paint properties of older projects taken into account. */

interface BoxStyle {
  /** Styles of the element's own box. */
  outer: Css
  /** The layer behind the content, when there is anything to paint. */
  bg?: Css
  strokes: StrokeLayer[]
  /** Styles of the layer around the content, when that is cut to the box. */
  clip?: Css
  radius?: string | undefined
}

const WHOLE_BOX: Css = { position: 'absolute', inset: 0 }

export function boxStyle(
  style: ElementStyle | undefined,
  element: Pick<Element, 'w' | 'h' | 'rotation' | 'flip'>,
  env: PaintEnv = {},
): BoxStyle {
  const transform = boxTransform(element, element.rotation)
  const outer: Css = transform ? { transform } : {}
  if (!style) return { outer, strokes: [] }

  const { boxShadow, filter, backdropFilter } = effectsCss(style.effects)
  if (style.opacity !== undefined && style.opacity < 1) outer.opacity = style.opacity
  if (style.blend && style.blend !== 'normal') outer.mixBlendMode = style.blend
  if (filter) outer.filter = filter

  const radius = radiusCss(style.radius)
  const fills = fillsCss(style.fills, env)
  const box: BoxStyle = { outer, strokes: strokeLayers(style, element, env), radius }
  if (Object.keys(fills).length > 0 || boxShadow || backdropFilter) {
    box.bg = {
      ...WHOLE_BOX,
      borderRadius: radius,
      ...fills,
      boxShadow,
      backdropFilter,
      pointerEvents: 'none',
    }
  }
  if (style.clip) box.clip = { ...WHOLE_BOX, overflow: 'hidden', borderRadius: radius }
  return box
}

/** The CSS transform of a box that is turned by some degrees and then mirrored; `undefined` when it is neither. */
export function boxTransform({ flip }: Pick<Element, 'flip'>, rotation: number): string | undefined {
  const parts: string[] = []
  if (rotation) parts.push(`rotate(${rotation}deg)`)
  if (flip?.h || flip?.v) parts.push(`scale(${flip.h ? -1 : 1}, ${flip.v ? -1 : 1})`)
  return parts.join(' ') || undefined
}

const CONTENT_SCALE_MIN = 0.25
const CONTENT_SCALE_MAX = 8

type ScaledElement = Pick<Element, 'type' | 'sizing' | 'contentScale'>

function canScaleContent({ type, sizing }: Pick<ScaledElement, 'type' | 'sizing'>): boolean {
  return !elementType(type).realSize && sizing?.h !== 'hug' && sizing?.v !== 'hug'
}

/** The factor by which a widget is drawn larger than the size that it was designed at. */
export function contentScaleOf(element: ScaledElement, w: number, h: number): number | undefined {
  const reference = element.contentScale
  if (!reference || !canScaleContent(element)) return undefined
  if (!(reference.w > 0 && reference.h > 0 && w > 0 && h > 0)) return undefined
  return clamp(Math.min(w / reference.w, h / reference.h), CONTENT_SCALE_MIN, CONTENT_SCALE_MAX)
}

/** The box that a scaled widget is drawn into, so that it fills `w` by `h` once it is scaled. */
export function contentScaleBox(w: number, h: number, scale: number): Size & { style: Css } {
  const size = { w: w / scale, h: h / scale }
  return {
    ...size,
    style: {
      position: 'absolute',
      left: 0,
      top: 0,
      width: size.w,
      height: size.h,
      transform: `scale(${roundDecimals(scale, 6)})`,
      transformOrigin: '0 0',
    },
  }
}

interface PaintDefaults {
  fill: string
  stroke: string
}

const LEGACY_BOX: Readonly<Record<string, PaintDefaults & { radius: number }>> = {
  'core.rect': { fill: 'var(--hmi-surface)', stroke: 'transparent', radius: 16 },
  'core.group': { fill: 'transparent', stroke: 'transparent', radius: 0 },
  'core.frame': { fill: 'transparent', stroke: 'transparent', radius: 0 },
}

export type ShapeDefaults = PaintDefaults & { strokeWidth: number }

const SHAPE_DEFAULTS: ShapeDefaults = {
  fill: 'var(--hmi-surface)',
  stroke: 'var(--hmi-line-strong)',
  strokeWidth: 1.5,
}
export const SHAPE_PAINT = {
  'core.ellipse': SHAPE_DEFAULTS,
  'core.polygon': SHAPE_DEFAULTS,
} as const satisfies Record<string, ShapeDefaults>

/** The properties with which older projects paint an element of that type. */
export function legacyPaintProps(type: string): readonly string[] {
  if (Object.hasOwn(LEGACY_BOX, type)) return ['fill', 'stroke', 'radius']
  return Object.hasOwn(SHAPE_PAINT, type) ? ['fill', 'stroke', 'strokeWidth'] : []
}

type PaintedElement = Pick<ResolvedElement, 'type' | 'props' | 'style'>

export function effectiveStyle(element: PaintedElement): ElementStyle | undefined {
  const { type, props, style } = element
  if (type === 'core.shape') return shapeWidgetStyle(element)
  const shape = ownValue<ShapeDefaults>(SHAPE_PAINT, type)
  if (shape) return shapeStyle(element, shape)
  const defaults = ownValue(LEGACY_BOX, type)
  if (!defaults) return style

  const painted: ElementStyle = { ...style }
  const fill = props.fill ?? (style || isNone(defaults.fill) ? undefined : defaults.fill)
  if (fill !== undefined) painted.fills = paintsOf(fill)
  const stroke = props.stroke ?? undefined
  if (stroke !== undefined) {
    painted.strokes = paintsOf(stroke)
    painted.strokeWidth ??= 1
  }
  const radius = props.radius ?? (style || defaults.radius === 0 ? undefined : defaults.radius)
  if (radius !== undefined) painted.radius = Number(radius) || 0
  return painted
}

/** The look of an element whose type paints its own outline. */
export function shapeStyle(
  { props, style }: Pick<PaintedElement, 'props' | 'style'>,
  defaults: ShapeDefaults,
): ElementStyle {
  const painted: ElementStyle = { ...style }
  if (isColor(props.fill)) painted.fills = [solidPaint(props.fill)]
  else painted.fills ??= paintsOf(defaults.fill)
  if (isColor(props.stroke)) painted.strokes = [solidPaint(props.stroke)]
  else painted.strokes ??= paintsOf(defaults.stroke)
  if (typeof props.strokeWidth === 'number') painted.strokeWidth = props.strokeWidth
  else painted.strokeWidth ??= defaults.strokeWidth
  return painted
}

function shapeWidgetStyle({ props, style }: Pick<PaintedElement, 'props' | 'style'>): ElementStyle {
  if (props.kind === 'ellipse') return shapeStyle({ props: {}, style }, SHAPE_PAINT['core.ellipse'])
  const { fill, radius } = LEGACY_BOX['core.rect']!
  return style ?? { fills: [solidPaint(fill)], radius }
}

function isColor(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

function isNone(color: unknown): boolean {
  return !isColor(color) || color === 'transparent' || color === 'none'
}

function paintsOf(color: unknown) {
  return isNone(color) ? [] : [solidPaint(color as string)]
}
