import { Component, memo, type ReactNode } from 'react'
import type { WidgetCtx } from '../widget-context.ts'
import { WIDGET_MAP } from '../widgets/registry.ts'
import { renderEllipse } from '../widgets/shapes.tsx'

interface ErrorBoundaryProps {
  /** When one of these changes, the content is drawn again. */
  resetKeys: readonly unknown[]
  fallback(error: Error): ReactNode
  children: ReactNode
}

/** Shows something else in place of content that failed to draw. */
class ErrorBoundary extends Component<ErrorBoundaryProps, { error: Error | undefined }> {
  override state: { error: Error | undefined } = { error: undefined }

  static getDerivedStateFromError(thrown: unknown) {
    return { error: thrown instanceof Error ? thrown : new Error(String(thrown)) }
  }

  override componentDidUpdate({ resetKeys }: ErrorBoundaryProps): void {
    const now = this.props.resetKeys
    const isNew =
      now.length !== resetKeys.length || now.some((key, index) => !Object.is(key, resetKeys[index]))
    if (isNew && this.state.error) this.setState({ error: undefined })
  }

  override render(): ReactNode {
    const { error } = this.state
    return error ? this.props.fallback(error) : this.props.children
  }
}

type Render = (ctx: WidgetCtx) => ReactNode

/** The types of older projects, which the palette no longer offers. */
const LEGACY_RENDERS: ReadonlyMap<string, Render> = new Map<string, Render>([
  ['core.rect', () => null],
  ['core.ellipse', renderEllipse],
])

/** What an element's widget draws. Its failure stays inside its own box. */
export const WidgetContent = memo(function WidgetContent({ ctx }: { ctx: WidgetCtx }) {
  const { el, project, vars, locale, mode, b } = ctx
  const { type } = el
  const render = WIDGET_MAP.get(type)?.render ?? LEGACY_RENDERS.get(type)
  if (!render) {
    const missing = type === 'core.missing' ? String(el.props.text ?? '') : `Unknown widget ${type}`
    return <div className="hmi-missing">{missing}</div>
  }
  const values = Object.keys(b)
    .sort()
    .map((key) => b[key])
  return (
    <ErrorBoundary
      resetKeys={[el, project, vars, locale, mode, ...values]}
      fallback={(error) => <WidgetFault type={type} mode={mode} error={error} />}
    >
      {/* With other tags the widget begins anew: a value that was typed for one machine must not be written to the
          next. */}
      <Widget key={[type, ...Object.values(ctx.bTag)].join(' ')} ctx={ctx} render={render} />
    </ErrorBoundary>
  )
})

/** This is a component of its own, so that the drawing of a widget may keep state. */
function Widget({ ctx, render }: { ctx: WidgetCtx; render: Render }) {
  return render(ctx)
}

function WidgetFault({ type, mode, error }: { type: string; mode: WidgetCtx['mode']; error: Error }) {
  return (
    <div className="hmi-missing" role="alert" title={error.message}>
      {mode === 'live' ? 'Display fault' : `Cannot draw ${type}: ${error.message}`}
    </div>
  )
}
