import { roundDecimals } from '@zelmora/basics'
import {
  type Action,
  alarmMessage,
  EVENT_NAMES,
  elementType,
  type ResolvedElement,
} from '@zelmora/project-schema'
import { classes } from '@zelmora/ui'
import { memo, type ReactNode, useCallback, useMemo, useSyncExternalStore } from 'react'
import { contentScaleBox } from '../paint/element-paint.ts'
import type { StrokeLayer } from '../paint/strokes.ts'
import { QualityOverlay } from '../values/quality-overlay.tsx'
import type { AlarmBadge, WidgetCtx } from '../widget-context.ts'
import { AlarmShape } from '../widgets/shared/frames.tsx'
import type { ElementPaint, ElementState, ShownElement } from './element-state.ts'
import type { PlannedElement } from './screen-plan.ts'
import type { ShownScreen } from './shown-screen.ts'
import { WidgetContent } from './widget-content.tsx'

/** The parts of a view that all its elements are drawn with. A new record draws all of them again. */
export interface ScreenScene extends Pick<WidgetCtx, 'project' | 'locale' | 'vars' | 'user'> {
  shown: ShownScreen
  showHints: boolean
}

interface ElementBoxProps {
  scene: ScreenScene
  planned: PlannedElement
  /** The element may hold an output, so the browser must not take over a touch to scroll. */
  keepsTouch: boolean
  /** The boxes of child elements, which are drawn again by themselves. */
  children?: ReactNode
}

/** Draws one element, and draws it again only when its own state changes. */
export const ElementBox = memo(function ElementBox(props: ElementBoxProps) {
  return drawBox(props, useElementState(props), false)
})

/** Draws an element that can hold or pulse an output, and shows when it does. */
export const HoldingElementBox = memo(function HoldingElementBox(props: ElementBoxProps) {
  const { shown } = props.scene
  const { holds } = shown.screen
  const subscribe = useCallback(
    (changed: () => void) => (holds ? holds.subscribe(changed) : never()),
    [holds],
  )
  const key = shown.operator.keyOf(props.planned.id)
  const isHeld = useSyncExternalStore(subscribe, () => holds?.isHeld(key) ?? false)
  return drawBox(props, useElementState(props), isHeld)
})

const never = () => () => {}

export function canHold({ events }: Pick<ResolvedElement, 'events'>): boolean {
  const isHolding = ({ type }: Action) => type === 'momentary' || type === 'pulse'
  return EVENT_NAMES.some((name) => events[name]?.some(isHolding))
}

/** Whether something is painted behind the content. With only an inner shadow, the widget keeps its own surface. */
function isFilled({ background = {} }: ElementPaint): boolean {
  const { backgroundColor, backgroundImage, backdropFilter } = background
  return (backgroundColor ?? backgroundImage ?? backdropFilter) !== undefined
}

function useElementState({ scene, planned: { id } }: ElementBoxProps): ElementState {
  const { live } = scene.shown
  const subscribe = useCallback((changed: () => void) => live.subscribe(id, changed), [live, id])
  return useSyncExternalStore(subscribe, () => live.stateOf(id))
}

function drawBox(
  { scene, planned, keepsTouch, children }: ElementBoxProps,
  state: ElementState,
  isHeld: boolean,
) {
  if (!state.shown) return null
  const { box, blocked, enabled, alarm, quality } = state
  // A widget with controls of its own takes clicks and the focus through these.
  const isButton = state.clickable && (planned.acts || elementType(planned.el.type).writesOnClick)
  // A panel is not faded when its controls cannot be used, so that its readings stay readable.
  const isRefused = blocked && (isButton || !planned.isPanel)
  // The elements in a frame keep the screen's colours, which the project may have chosen for them.
  const theme = children || box.theme === scene.project.settings.theme ? undefined : box.theme
  const className = classes(
    'hmi-el',
    isButton && !blocked && 'clickable',
    (isRefused || !enabled) && 'disabled',
    state.blink && 'hmi-dyn-blink',
    state.flash && 'hmi-dyn-accent-flash',
    isHeld && 'held',
    isFilled(box) && 'filled',
    keepsTouch && 'keeps-touch',
    // A stacking context of its own would cut a blended box off from the elements that it blends with.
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
      title={alarm && alarmMessage(scene.project, alarm, scene.locale)}
      {...box.attributes}
      data-theme={theme}
      {...(isButton && {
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
      {isButton && <div className="hmi-hover" />}
      {alarm && <AlarmMark alarm={alarm} />}
      {quality && <QualityOverlay {...quality} />}
      {scene.showHints && <DesignHint planned={planned} />}
    </div>
  )
}

/** Draws the widget, which stays as it is while only its box changes. */
function Content({
  scene,
  planned,
  state,
}: Pick<ElementBoxProps, 'scene' | 'planned'> & { state: ShownElement }) {
  const { content, contentScale, b, pens, alarm, quality, canOperate } = state
  const lasting = useMemo(() => lastingContext(scene, planned), [scene, planned])
  // biome-ignore lint/correctness/useExhaustiveDependencies: new values of a trend's pens draw it again
  const ctx = useMemo(
    (): WidgetCtx => ({
      ...lasting,
      el: content,
      ...(contentScale && { contentScale }),
      b,
      alarm,
      quality,
      canOperate,
    }),
    [lasting, content, contentScale, b, pens, alarm, quality, canOperate],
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

/** The members of the widget's context that do not change with the values. */
function lastingContext(
  { shown, project, locale, vars, user }: ScreenScene,
  { el, bTag, textScale }: PlannedElement,
): Omit<WidgetCtx, 'el' | 'contentScale' | 'b' | 'alarm' | 'quality' | 'canOperate'> {
  const { screen, operator, live } = shown
  const { client, mode, screenId } = screen
  return {
    mode,
    bTag,
    tag: live.plan.tag,
    run: (actions) => operator.run(el, actions),
    write: (tag, value, choices) => operator.gate.write(el, tag, value, { choices, project }),
    history: (tag) => (tag && client ? client.history(tag) : []),
    client,
    project,
    screenId,
    vars,
    locale,
    user,
    openKeypad: (tag, limits) => operator.openKeypad(el, tag, limits),
    textScale,
  }
}

const StrokeView = memo(function StrokeView({ layer: { kind, css, svg } }: { layer: StrokeLayer }) {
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
})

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
