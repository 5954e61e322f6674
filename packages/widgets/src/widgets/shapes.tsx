/*
 * Defines the shape and polygon widgets and draws ellipses and polygons as SVG. Both drawings
 * first reduce the element's layered paints and four-sided outline to one fill, one stroke and one
 * width. That width then shrinks ellipses and regular polygons, so that their outline stays in the
 * box. Polygons from a list of points are drawn where the points lie.
 */
import { clamp, finiteNumber, roundHalfUp } from '@zelmora/basics'
import { type Paint, sides4 } from '@zelmora/project-schema'
import { HexagonIcon, SquareIcon } from 'lucide-react'
import { SHAPE_PAINT, type ShapeDefaults, shapeStyle } from '../paint/element-paint.ts'
import { isVisible, withAlpha } from '../paint/fills-and-effects.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { P, VISIBLE, type WidgetDef } from './shared/definition.ts'
import { type Point, parsePoints } from './shared/points.ts'

export const shape: WidgetDef = {
  type: 'core.shape',
  name: 'Shape',
  category: 'Basic',
  icon: SquareIcon,
  size: [200, 120],
  accent: 'outline',
  description: 'Rectangle or ellipse. Fill, stroke and radius come from element.style.',
  props: [
    {
      key: 'kind',
      label: 'Kind',
      kind: 'select',
      default: 'rectangle',
      options: [
        { value: 'rectangle', label: 'Rectangle' },
        { value: 'ellipse', label: 'Ellipse' },
      ],
    },
  ],
  binds: [VISIBLE],
  // Nothing is drawn for a rectangle, which is the element's own box.
  render: (ctx) => (ctx.el.props.kind === 'ellipse' ? renderEllipse(ctx) : null),
}

export const polygon: WidgetDef = {
  type: 'core.polygon',
  name: 'Polygon',
  category: 'Basic',
  icon: HexagonIcon,
  size: [140, 140],
  description:
    'Open or closed polygon. Points, or a regular polygon from a side count. Fill and stroke via Appearance.',
  props: [
    { key: 'closed', label: 'Closed', kind: 'bool', default: true },
    {
      key: 'points',
      label: 'Points',
      kind: 'points',
      default: [],
      help: 'Corners in the element box. Used when Regular is off.',
    },
    {
      key: 'regular',
      label: 'Regular',
      kind: 'bool',
      default: true,
      help: 'A regular polygon uses Sides. Off uses Points.',
    },
    { key: 'sides', label: 'Sides', kind: 'number', default: 6 },
  ],
  binds: [VISIBLE],
  render: renderPolygon,
}

interface ShapePaint {
  fill: string
  stroke: string
  strokeWidth: number
}

/**
 * SVG has one stroke width for the whole outline, so the widest of the four sides is used: 1, 4,
 * 2, 1 gives 4. The leading 0 rules out a negative width.
 */
export function shapePaint(
  el: Pick<WidgetCtx['el'], 'props' | 'style'>,
  defaults: ShapeDefaults,
): ShapePaint {
  const { fills, strokes, strokeWidth } = shapeStyle(el, defaults)
  return {
    fill: paintColor(fills, defaults.fill),
    stroke: paintColor(strokes, defaults.stroke),
    strokeWidth: Math.max(0, ...sides4(strokeWidth)),
  }
}

/** One colour for a list of paints, of which the last lies on top. */
export function paintColor(paints: readonly Paint[] | undefined, fallback: string): string {
  // After the reversal the topmost paint comes first. Filter has already made a new array, so the
  // element's own list keeps its order.
  const visible = paints?.filter(isVisible).reverse() ?? []
  // No visible paint means no colour at all. The fallback is only for paints that are visible but
  // have no colour to give.
  if (visible.length === 0) return 'transparent'
  // A solid paint is preferred even when a gradient lies above it.
  const solid = visible.find((paint) => paint.type === 'solid')
  if (solid) return withAlpha(solid.color, solid.opacity ?? 1)
  // Without a solid, the topmost paint that has a colour stop gives its first one.
  for (const paint of visible) {
    const first = 'stops' in paint ? paint.stops[0] : undefined
    if (first) return withAlpha(first.color, paint.opacity ?? 1)
  }
  return fallback
}

export function renderEllipse({ el }: WidgetCtx) {
  const { w, h, type, props, style } = el
  // A shape has no paint properties, but an ellipse of an older project may have some.
  const own = type === 'core.shape' ? {} : props
  const paint = shapePaint({ props: own, style }, SHAPE_PAINT['core.ellipse'])
  // SVG centres a stroke on its outline, so half of it would stick out. In a box 200 wide with a
  // stroke of 4, the horizontal radius is 98.
  const inset = paint.strokeWidth / 2
  return (
    <svg className="hmi-drawing" width={w} height={h} aria-hidden>
      <ellipse
        cx={w / 2}
        cy={h / 2}
        rx={Math.max(0, w / 2 - inset)}
        ry={Math.max(0, h / 2 - inset)}
        {...paint}
      />
    </svg>
  )
}

function renderPolygon(ctx: WidgetCtx) {
  const { w, h, props } = ctx.el
  const { fill, stroke, strokeWidth } = shapePaint(ctx.el, SHAPE_PAINT['core.polygon'])
  // Only an explicit false turns this off; other values count as closed. The same holds for the
  // regular flag.
  const isClosed = P<unknown>(ctx, 'closed', true) !== false
  const isRegular = P<unknown>(ctx, 'regular', true) !== false
  const corners = isRegular ? regularPolygonPoints(w, h, props.sides, strokeWidth) : parsePoints(props.points)
  // A closed outline needs three corners and an open line two. With fewer, nothing is drawn.
  if (corners.length < (isClosed ? 3 : 2)) return null
  const line = {
    points: corners.map(({ x, y }) => `${x},${y}`).join(' '),
    stroke,
    strokeLinejoin: 'round',
  } as const
  // An open line has no fill and is at least 0.5 wide, so it does not vanish when the outline
  // width is 0. A closed polygon may have no outline.
  return (
    <svg className="hmi-drawing" width={w} height={h} aria-hidden>
      {isClosed ? (
        <polygon {...line} fill={fill} strokeWidth={strokeWidth} />
      ) : (
        <polyline {...line} fill="none" strokeWidth={Math.max(0.5, strokeWidth)} strokeLinecap="round" />
      )}
    </svg>
  )
}

/** The corners of a regular polygon, clockwise from the middle of the box's top, stretched to the box. */
export function regularPolygonPoints(w: number, h: number, sides: unknown, strokeWidth: number): Point[] {
  // Zero and non-numbers become 6 before the rounding, and the result is kept between 3 and 24.
  const count = clamp(roundHalfUp(finiteNumber(sides) || 6), 3, 24)
  // The stroke takes half its width on either side, and a stroke wider than the box leaves a
  // radius of 0.
  const rx = Math.max(0, (w - strokeWidth) / 2)
  const ry = Math.max(0, (h - strokeWidth) / 2)
  return Array.from({ length: count }, (_, index) => {
    // Index 0 gives minus a quarter turn, which is the top because y grows downwards. With four
    // corners the next angle is 0, the right-hand side, so the corners run clockwise.
    const angle = ((2 * index) / count - 0.5) * Math.PI
    return { x: w / 2 + Math.cos(angle) * rx, y: h / 2 + Math.sin(angle) * ry }
  })
}
