import type { WidgetCtx } from '../../widget-context.ts'

/** A colour property of the element; `undefined` where the widget's own colour holds. */
export function ownColor({ el }: Pick<WidgetCtx, 'el'>, key: string): string | undefined {
  const color = el.props[key]
  return typeof color === 'string' && color !== '' ? color : undefined
}

/** An animated colour of the element wins over the one that the widget would take. */
export function dynFill(color: string): string {
  return `var(--zm-dyn-fill, ${color})`
}

export function dynStroke(color: string): string {
  return `var(--zm-dyn-stroke, ${color})`
}
