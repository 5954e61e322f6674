import { isRecord, recordOf } from '@zelmora/basics'
import { rewriteElements } from './rewrite-elements.ts'
import { solidPaint } from './solid-paints.ts'
import { isFiniteNumber, type JsonRecord, withChanges } from './untyped-document.ts'

const SHAPE_KIND: ReadonlyMap<unknown, string> = new Map([
  ['core.rect', 'rectangle'],
  ['core.ellipse', 'ellipse'],
])

/** To 1.12: rectangles and ellipses are one widget, `core.shape`, painted by its `style`. */
export function migrate21to22(project: JsonRecord): JsonRecord {
  return rewriteElements(project, {
    element: convertShape,
    override: (override, masterChild) =>
      masterChild.type === 'core.ellipse' ? foldEllipsePaint(override) : override,
  })
}

function convertShape(element: JsonRecord): JsonRecord {
  const kind = SHAPE_KIND.get(element.type)
  if (!kind) return element
  const shape = element.type === 'core.ellipse' ? foldEllipsePaint(element) : element
  return withChanges(shape, { type: 'core.shape', props: withChanges(recordOf(shape.props), { kind }) })
}

/** Moves the paint from the `props` of an ellipse, or of a change to one, into the `style` beside them. */
function foldEllipsePaint(holder: JsonRecord): JsonRecord {
  const { props, style } = holder
  if (!isRecord(props)) return holder
  const { fill, stroke, strokeWidth } = props
  return withChanges(holder, {
    props: withChanges(props, { fill: undefined, stroke: undefined, strokeWidth: undefined }),
    style: withPaint(style, {
      ...(typeof fill === 'string' && fill !== '' && { fills: [solidPaint(fill)] }),
      ...(typeof stroke === 'string' && stroke !== '' && { strokes: [solidPaint(stroke)] }),
      // The schema refuses a negative width, and with it the whole project.
      ...(isFiniteNumber(strokeWidth) && { strokeWidth: Math.max(0, strokeWidth) }),
    }),
  })
}

function withPaint(style: unknown, paint: JsonRecord): unknown {
  return Object.keys(paint).length > 0 ? { ...recordOf(style), ...paint } : style
}
