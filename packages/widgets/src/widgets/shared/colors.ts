import type { WidgetCtx } from '../../widget-context.ts'

/** A colour property of the element; `undefined` where the widget's own colour is used. */
export function ownColor({ el }: Pick<WidgetCtx, 'el'>, key: string): string | undefined {
  const color = el.props[key]
  return typeof color === 'string' && color !== '' ? color : undefined
}

/** The widget's colour, unless the element has an animated one, which counts more. */
export function dynFill(color: string): string {
  return `var(--zm-dyn-fill, ${color})`
}

export function dynStroke(color: string): string {
  return `var(--zm-dyn-stroke, ${color})`
}
