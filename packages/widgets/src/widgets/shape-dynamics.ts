import { type ResolvedElement, solidPaint } from '@zelmora/project-schema'
import { effectiveStyle, SHAPE_PAINT } from '../paint/element-paint.ts'

const SELF_PAINTED_SHAPES: readonly string[] = Object.keys(SHAPE_PAINT)

/** Whether the widget draws its own fill and outline, so that its box has neither. */
export function isSelfPaintedShape(type: string, props: Readonly<Record<string, unknown>>): boolean {
  return type === 'core.shape' ? props.kind === 'ellipse' : SELF_PAINTED_SHAPES.includes(type)
}

/** The element as it is drawn: the animated colours of a shape take the place of its paints. */
export function withShapeDynamics(
  element: ResolvedElement,
  { fill, stroke }: { fill?: string | undefined; stroke?: string | undefined },
): ResolvedElement {
  const isShape = element.type === 'core.shape' || SELF_PAINTED_SHAPES.includes(element.type)
  if (!isShape || (!fill && !stroke)) return element
  // The effective style already contains the paint properties of older projects, which would otherwise count more than
  // the animated colours.
  const { fill: _, stroke: __, strokeWidth: ___, ...props } = element.props
  const style = {
    ...effectiveStyle(element),
    ...(fill && { fills: [solidPaint(fill)] }),
    ...(stroke && { strokes: [solidPaint(stroke)] }),
  }
  return { ...element, props, style }
}
