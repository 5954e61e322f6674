import { roundDecimals } from '@zelmora/project-schema'
import { classes } from '@zelmora/ui'
import { memo, type ReactNode, useCallback, useMemo, useSyncExternalStore } from 'react'
import { contentScaleBox } from '../paint/element-paint.ts'
import type { StrokeLayer } from '../paint/strokes.ts'
import { QualityOverlay } from '../values/quality-overlay.tsx'
import type { AlarmBadge, WidgetCtx } from '../widget-context.ts'
import { AlarmShape } from '../widgets/shared/frames.tsx'
import type { ShownElement } from './element-state.ts'
import type { PlannedElement } from './screen-plan.ts'
import type { ShownScreen } from './shown-screen.ts'
import { WidgetContent } from './widget-content.tsx'

/** What all elements of a view are drawn with. A new record draws them all again. */
export interface ScreenScene extends Pick<WidgetCtx, 'project' | 'locale'> {
  shown: ShownScreen
  showHints: boolean
}

interface ElementBoxProps {
  scene: ScreenScene
  planned: PlannedElement
  /** The boxes inside this one, which are drawn again by themselves. */
  children?: ReactNode
}

/** One element: drawn again only when its own state changes. */
export const ElementBox = memo(function ElementBox({ scene, planned, children }: ElementBoxProps) {
  const { live } = scene.shown
  const { id } = planned
  const subscribe = useCallback((changed: () => void) => live.subscribe(id, changed), [live, id])
  const state = useSyncExternalStore(subscribe, () => live.stateOf(id))
  const isHeld = useHeld(scene.shown, planned)
  return state.shown && drawBox(scene, planned, state, isHeld, children)
})

function drawBox(
  scene: ScreenScene,
  planned: PlannedElement,
  state: ShownElement,
  isHeld: boolean,
  children: ReactNode,
) {
  const { box, clickable, blocked, enabled, alarm, quality } = state
  const className = classes(
    'hmi-el',
    clickable && !blocked && 'clickable',
    (blocked || (!clickable && !enabled)) && 'disabled',
    state.blink && 'hmi-dyn-blink',
    state.flash && 'hmi-dyn-accent-flash',
    isHeld && 'held',
    // A stacking context of its own would cut a blended box off from what it blends with.
    !children && !box.css.mixBlendMode && 'alone',
  )
  const content = (
    <>
      <Content scene={scene} planned={planned} state={state} />
      {children}
    </>
  )
  return (
    <div
      data-el={planned.id}
      className={className}
      style={box.css}
      title={alarm?.message}
      {...box.attributes}
      {...(clickable && {
        role: 'button',
        tabIndex: 0,
        'aria-disabled': blocked || undefined,
        'aria-pressed': planned.holds ? isHeld : undefined,
        'data-held': isHeld ? 'true' : undefined,
      })}
    >
      {box.background && <div className="zm-bg" style={box.background} />}
      {box.clip ? (
        <div className="zm-content" style={box.clip}>
          {content}
        </div>
      ) : (
        content
      )}
      {box.strokes.map((layer, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the layers of a style have no other name than their place
        <StrokeView key={index} layer={layer} />
      ))}
      {clickable && <div className="hmi-hover" />}
      {alarm && <AlarmMark alarm={alarm} />}
      <QualityOverlay {...quality} />
      {scene.showHints && <DesignHint planned={planned} />}
    </div>
  )
}

/** The widget itself stays as drawn while only its box changes. */
function Content({
  scene,
  planned,
  state,
}: Pick<ElementBoxProps, 'scene' | 'planned'> & { state: ShownElement }) {
  const { content, contentScale, b, pens, alarm, canOperate } = state
  // biome-ignore lint/correctness/useExhaustiveDependencies: new values of a trend's pens draw it again
  const ctx = useMemo(
    () => widgetContext(scene, planned, { content, contentScale, b, alarm, canOperate }),
    [scene, planned, content, contentScale, b, pens, alarm, canOperate],
  )
  const widget = <WidgetContent ctx={ctx} />
  if (!contentScale) return widget
  return (
    <div
      className="zm-cs"
      data-content-scale={roundDecimals(contentScale, 4)}
      style={contentScaleBox(state.el.w, state.el.h, contentScale).style}
    >
      {widget}
    </div>
  )
}

function widgetContext(
  { shown, project, locale }: ScreenScene,
  { id, bTag, textScale }: PlannedElement,
  {
    content,
    contentScale,
    b,
    alarm,
    canOperate,
  }: Pick<ShownElement, 'content' | 'contentScale' | 'b' | 'alarm' | 'canOperate'>,
): WidgetCtx {
  const { screen, operator, live } = shown
  const { client, mode } = screen
  // What acts is the element in its place on the screen, as the engine knows it.
  const element = () => live.plan.byId.get(id)?.el ?? content
  return {
    mode,
    el: content,
    ...(contentScale && { contentScale }),
    b: b as WidgetCtx['b'],
    bTag: bTag as WidgetCtx['bTag'],
    tag: live.plan.tag,
    alarm,
    run: (actions) => operator.run(element(), actions),
    write: (tag, value) => operator.gate.write(element(), tag, value),
    canOperate,
    history: (tag) => (tag && client ? client.history(tag) : []),
    client,
    project,
    screenId: screen.screenId,
    vars: live.plan.vars,
    locale,
    openKeypad: (tag, limits) => operator.openKeypad(element(), tag, limits),
    textScale,
  }
}

const never = () => () => {}

/** Only what can hold an output asks whether it does. */
function useHeld(shown: ShownScreen, { id, holds, el }: PlannedElement): boolean {
  const registry =
    holds || Object.values(el.events).some((actions) => actions?.some(({ type }) => type === 'pulse'))
      ? shown.screen.holds
      : null
  const subscribe = useCallback(
    (changed: () => void) => (registry ? registry.subscribe(changed) : never()),
    [registry],
  )
  return useSyncExternalStore(subscribe, () => registry?.isHeld(shown.operator.keyOf(id)) ?? false)
}

export function StrokeView({ layer: { kind, css, svg } }: { layer: StrokeLayer }) {
  if (kind !== 'svg' || !svg) return <div className="zm-stroke" style={css} />
  const { x, y, w, h, rx, d, width, dash, color, cap, join } = svg
  const line = {
    fill: 'none',
    stroke: color,
    strokeWidth: width,
    strokeDasharray: dash.join(' '),
    strokeLinecap: cap,
    strokeLinejoin: join,
  }
  return (
    <svg className="zm-stroke" style={css} width={css.width} height={css.height} aria-hidden>
      {d ? <path d={d} {...line} /> : <rect x={x} y={y} width={w} height={h} rx={rx} {...line} />}
    </svg>
  )
}

function AlarmMark({ alarm: { acked, ...shape } }: { alarm: AlarmBadge }) {
  return (
    <div className={classes('hmi-alarm', !acked && 'unack')}>
      <AlarmShape {...shape} size={20} />
    </div>
  )
}

function DesignHint({ planned }: { planned: PlannedElement }) {
  const sources = Object.values(planned.el.bindings).map((binding) =>
    'tag' in binding ? binding.tag : `ƒ ${binding.expr}`,
  )
  return sources.length > 0 && <div className="hmi-design-hint">{sources.join(', ')}</div>
}
