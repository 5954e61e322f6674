/*
 * Draws a pipe as one stroked SVG path, with moving dashes on top while something flows. The
 * thickness is settled first, because half of it decides how far the points must keep from the
 * edges, and the path is built from the moved points. The drawing itself is a memoized component
 * that gets only plain values, and the dashes move without a React render.
 */
import { clamp, finiteNumber, roundDecimals } from '@zelmora/basics'
import { SplineIcon } from 'lucide-react'
import { memo } from 'react'
import { num } from '../values/value-format.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { dynStroke, ownColor } from './shared/colors.ts'
import { DESIGN_PREVIEW, PIPE_COLOR_PROPS, type WidgetDef } from './shared/definition.ts'
import { useMovingPart } from './shared/moving-parts.ts'
import { type Point, parsePoints } from './shared/points.ts'
import { dnum } from './shared/preview.ts'

/**
 * Serves as the property's default and as the fallback when the stored value is no number.
 */
const THICKNESS = 16

export const pipeRun: WidgetDef = {
  type: 'core.pipeRun',
  name: 'Pipe run',
  category: 'Process',
  icon: SplineIcon,
  size: [140, 96],
  description: 'One pipe through points, with the stroke inside the box. Flow dashes when Flow is on.',
  props: [
    {
      key: 'points',
      label: 'Points',
      kind: 'points',
      default: [
        { x: 8, y: 8 },
        { x: 120, y: 8 },
        { x: 120, y: 80 },
      ],
      help: 'Corners of the pipe, in the element box. The stroke stays inside the box.',
    },
    { key: 'thickness', label: 'Thickness', kind: 'number', default: THICKNESS },
    DESIGN_PREVIEW,
    ...PIPE_COLOR_PROPS,
  ],
  binds: [{ key: 'flow', label: 'Flow (bool/number)', types: ['bool', 'number'] }],
  render: PipeRun,
}

/** The thickness of a pipe, which is never more than its box allows. */
export function pipeDrawnThickness(w: number, h: number, thickness: number): number {
  // The minimum of 2 comes before the limits of the box, so a very small box can still make the
  // pipe thinner, down to 1. A 140 by 10 box turns 16 into 10, and a thickness of 1 becomes 2.
  const wanted = Math.max(2, thickness)
  return Math.min(wanted, Math.max(1, w), Math.max(1, h))
}

/** The points moved away from the edges, so that the whole stroke lies in the box. */
export function insetPipePoints(points: readonly Point[], w: number, h: number, thickness: number): Point[] {
  const r = thickness / 2
  // The upper bound is never below the lower one, even in a box narrower than the stroke. With a
  // thickness of 16 in a 140 px wide box, x stays between 8 and 132.
  return points.map(({ x, y }) => ({
    x: clamp(x, r, Math.max(r, w - r)),
    y: clamp(y, r, Math.max(r, h - r)),
  }))
}

/** The path through the points; empty when there are fewer than two. */
export function pipeRunPath(points: readonly Point[]): string {
  if (points.length < 2) return ''
  return points.map(({ x, y }, index) => `${index ? ' L' : 'M'}${coord(x)},${coord(y)}`).join('')
}

/**
 * Keeps two decimals, and writes 0 for a value that is not finite, which would make the path
 * invalid.
 */
function coord(value: number): string {
  return Number.isFinite(value) ? String(roundDecimals(value, 2)) : '0'
}

function PipeRun(ctx: WidgetCtx) {
  const { w, h, props } = ctx.el
  const thickness = pipeDrawnThickness(w, h, finiteNumber(props.thickness) ?? THICKNESS)
  const path = pipeRunPath(insetPipePoints(parsePoints(props.points), w, h, thickness))
  // Fewer than two usable points give an empty path, and the widget draws nothing.
  if (!path) return null
  // The binding counts only in live mode. Elsewhere the preview value decides whether the dashes
  // are shown.
  const flow = ctx.mode === 'live' ? num(ctx.b.flow) : dnum(ctx, 'flow')
  return (
    <Pipe
      w={w}
      h={h}
      path={path}
      thickness={thickness}
      color={ownColor(ctx, 'pipeColor') ?? 'var(--hmi-pipe)'}
      flowColor={ownColor(ctx, 'flowColor') ?? 'var(--hmi-pipe-flow)'}
      isFlowing={(flow ?? 0) > 0.5}
    />
  )
}

interface PipeProps {
  w: number
  h: number
  path: string
  thickness: number
  color: string
  flowColor: string
  isFlowing: boolean
}

/** A dash of the flow and its gap, in pixels. */
const DASHES = [6, 14]
/**
 * Must equal the sum of the dash and its gap, 6 + 14, or the dashes would jump at each restart.
 */
const PERIOD = 20
const PERIOD_MS = 1200

/**
 * All props are strings, numbers or booleans, so memo skips the drawing when a new value leaves
 * the pipe as it was.
 */
const Pipe = memo(function Pipe({ w, h, path, thickness, color, flowColor, isFlowing }: PipeProps) {
  const flow = useMovingPart<SVGPathElement>(isFlowing, (part, ms) => {
    // After 300 ms the offset is -20 * 300 / 1200 = -5. A negative offset moves the dashes towards
    // the end of the path, and the return from almost -20 to 0 shows the same picture.
    part.setAttribute('stroke-dashoffset', String((-PERIOD * (ms % PERIOD_MS)) / PERIOD_MS))
  })
  return (
    <svg width={w} height={h} fill="none" strokeLinecap="round" strokeLinejoin="round" aria-hidden>
      <path d={path} stroke={dynStroke(color)} strokeWidth={thickness} />
      {isFlowing && (
        <path
          ref={flow}
          d={path}
          stroke={dynStroke(flowColor)}
          strokeWidth={Math.max(1.5, 0.34 * thickness)}
          strokeDasharray={DASHES.join(' ')}
        />
      )}
    </svg>
  )
})
