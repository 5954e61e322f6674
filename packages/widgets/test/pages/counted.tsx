import type { WidgetCtx } from '../../src/widget-context.ts'
import { WIDGET_MAP } from '../../src/widgets/registry.ts'
import type { WidgetDef } from '../../src/widgets/shared/definition.ts'

declare global {
  interface Window {
    /** The elements whose widgets were drawn, in order. */
    drawn: string[]
  }
}

window.drawn = []

/** A widget that notes when it is drawn, and fails at one value. */
function render({ el, b }: WidgetCtx): string {
  window.drawn.push(el.id)
  if (b.value?.v === 13) throw new Error('Unlucky')
  return String(b.value?.v)
}

const widgets = WIDGET_MAP as Map<string, WidgetDef>
widgets.set('test.counted', { binds: [], render } as unknown as WidgetDef)

await import('./screens.tsx')
