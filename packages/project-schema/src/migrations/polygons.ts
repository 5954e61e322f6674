/*
 * Turns lines and triangles into `core.polygon` elements whose points are worked out from the
 * element's box, and gives stored polygons explicit `closed` and `regular` flags.
 * `rewriteElements` walks the project, calling `convertPoly` for elements and `polyOverride` for
 * the changes that instances and variants make to a master's children. Both go through `lineProps`
 * or `triangleProps`, which replace the old direction property by points. The box comes from the
 * element or the master's child, never from the override.
 */
import { isRecord, recordOf } from '@zelmora/basics'
import { rewriteElements } from './rewrite-elements.ts'
import { solidPaint } from './solid-paints.ts'
import { boxSize, isFiniteNumber, type JsonRecord, type Size, withChanges } from './untyped-document.ts'

const LINE_SIZE: Size = { w: 200, h: 24 }
const TRIANGLE_SIZE: Size = { w: 140, h: 120 }
/**
 * Used only where neither the properties nor the style of a triangle hold a finite stroke width.
 */
const TRIANGLE_STROKE = 1.5

/** To 1.13: lines and triangles are polygons with explicit points. */
export function migrate22to23(project: JsonRecord): JsonRecord {
  return rewriteElements(project, { element: convertPoly, override: polyOverride })
}

function convertPoly(element: JsonRecord): JsonRecord {
  const props = recordOf(element.props)
  switch (element.type) {
    case 'core.line':
      return withChanges(element, {
        type: 'core.polygon',
        props: lineProps(element, props),
        style: linePaint(element.style, props),
      })
    case 'core.triangle':
      return withChanges(element, {
        type: 'core.polygon',
        props: triangleProps(element, props, bakedStroke(element)),
      })
    case 'core.polygon':
      // Only a missing or non-boolean flag becomes true; a stored false stays.
      return withChanges(element, {
        props: withChanges(props, {
          closed: typeof props.closed === 'boolean' ? props.closed : true,
          regular: typeof props.regular === 'boolean' ? props.regular : true,
        }),
      })
    default:
      return element
  }
}

/**
 * Converts a change to a master's child. Its points follow from the master's box, since an instance scales them with
 * everything else.
 */
function polyOverride(override: JsonRecord, masterChild: JsonRecord): JsonRecord {
  const { props } = override
  if (!isRecord(props)) return override
  // Points are written only when the override itself holds an orientation, and they use the box of
  // the master's child.
  if (masterChild.type === 'core.line' && Object.hasOwn(props, 'orientation')) {
    return withChanges(override, { props: lineProps(masterChild, props) })
  }
  if (masterChild.type === 'core.triangle' && Object.hasOwn(props, 'point')) {
    // The override's own stroke width goes first, then the one that the master's child was drawn
    // with.
    const stroke = isFiniteNumber(props.strokeWidth) ? props.strokeWidth : bakedStroke(masterChild)
    return withChanges(override, { props: triangleProps(masterChild, props, stroke) })
  }
  return override
}

function lineProps(box: JsonRecord, props: JsonRecord): JsonRecord {
  const points = linePoints(boxSize(box, LINE_SIZE), props.orientation)
  return withChanges(props, { orientation: undefined, closed: false, regular: false, points })
}

function triangleProps(box: JsonRecord, props: JsonRecord, strokeWidth: number): JsonRecord {
  const points = triPoints(boxSize(box, TRIANGLE_SIZE), props.point, strokeWidth)
  return withChanges(props, { point: undefined, closed: true, regular: false, points })
}

function linePoints({ w, h }: Size, orientation: unknown) {
  switch (orientation) {
    case 'v':
      return toPoints([w / 2, 0], [w / 2, h])
    case 'diag':
      return toPoints([0, 0], [w, h])
    case 'diag2':
      return toPoints([0, h], [w, 0])
    default:
      // Every other orientation, a missing one included, is horizontal: a box of 200 by 24 gives
      // (0, 12) and (200, 12).
      return toPoints([0, h / 2], [w, h / 2])
  }
}

/** The tip first. The corners are set in from the box by the stroke width. */
function triPoints({ w, h }: Size, tip: unknown, strokeWidth: number) {
  // A negative width counts as 0, so the corners never move outwards. A box of 140 by 120 with a
  // stroke of 1.5 has its right at 138.5 and its bottom at 118.5; the default tip is then (70,
  // 1.5).
  const inset = Math.max(0, strokeWidth)
  const right = w - inset
  const bottom = h - inset
  switch (tip) {
    case 'down':
      return toPoints([w / 2, bottom], [inset, inset], [right, inset])
    case 'left':
      return toPoints([inset, h / 2], [right, inset], [right, bottom])
    case 'right':
      return toPoints([right, h / 2], [inset, inset], [inset, bottom])
    default:
      return toPoints([w / 2, inset], [right, bottom], [inset, bottom])
  }
}

function toPoints(...pairs: [x: number, y: number][]) {
  return pairs.map(([x, y]) => ({ x, y }))
}

/** The stroke width that a triangle was drawn with; of four per-side widths the largest. */
function bakedStroke({ props, style }: JsonRecord): number {
  const own = recordOf(props).strokeWidth
  if (isFiniteNumber(own)) return own
  const styled = recordOf(style).strokeWidth
  // A single width is wrapped in a list so that both forms take one path: [1, 3, 2, 1] gives 3.
  // The length check matters because `Math.max` of nothing is -Infinity.
  const widths = (Array.isArray(styled) ? styled : [styled]).filter(isFiniteNumber)
  return widths.length > 0 ? Math.max(...widths) : TRIANGLE_STROKE
}

/** The look that a line had where neither its properties nor its style said otherwise. */
function linePaint(stored: unknown, props: JsonRecord): unknown {
  const style = recordOf(stored)
  const defaults = {
    ...(!Object.hasOwn(props, 'fill') && { fills: [] }),
    ...(!Object.hasOwn(props, 'stroke') && { strokes: [solidPaint('var(--hmi-line-strong)')] }),
    ...(typeof props.strokeWidth !== 'number' && { strokeWidth: 2 }),
  }
  // Stored style keys win over the defaults. When the style has them all, or there are none to
  // add, the stored value itself is returned, even if it is undefined. With only `stroke` in the
  // properties and no style, the result is empty `fills` and a `strokeWidth` of 2.
  return Object.keys(defaults).every((key) => Object.hasOwn(style, key)) ? stored : { ...defaults, ...style }
}
