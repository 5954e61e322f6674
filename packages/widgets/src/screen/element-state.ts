import type { Vqt } from '@zelmora/plugin-api'
import {
  type Binding,
  elementType,
  type Paint,
  type Permission,
  type ResolvedElement,
  solidPaint,
} from '@zelmora/project-schema'
import type { ScreenOverrides } from '../engine/override-table.ts'
import type { Css } from '../paint/css.ts'
import { boxStyle, contentScaleOf, effectiveStyle } from '../paint/element-paint.ts'
import type { StrokeLayer } from '../paint/strokes.ts'
import { textInherit } from '../paint/text-style.ts'
import { themeOn } from '../paint/theme-on-fill.ts'
import { evalExpr, inputTags, type ReadTag } from '../values/expression.ts'
import { type MarkedQuality, qualityOf, truthy, valueOn, worstMark } from '../values/value-format.ts'
import type { AlarmBadge } from '../widget-context.ts'
import { isSelfPaintedShape, withShapeDynamics } from '../widgets/shape-dynamics.ts'
import { designQualityMark } from '../widgets/shared/preview-quality.ts'
import { type AlarmBadges, badgeOf } from './alarm-badges.ts'
import {
  applyAnimations,
  colorOutline,
  type DynamicRecord,
  dynTransform,
  dynVars,
  inheritedDyn,
  listEnabled,
  retainDyn,
  strokeLayer,
} from './animations.ts'
import { getMotionPreview, isDesignHidden } from './design-mode.ts'
import { applyUiOverride, liveBox, uiBox, uiFlags } from './live-overrides.ts'
import { kept } from './same-content.ts'
import { clipsContent, type PlannedElement, type ScreenPlan, type TagReader } from './screen-plan.ts'

/** All that the drawing of one element's box depends on. An element whose state stays the same record stays as drawn. */
export type ElementState = ShownElement | HiddenElement

export interface ShownElement {
  shown: true
  planned: PlannedElement
  /** The element with its live box, relative to that of its parent. Actions use it. */
  el: ResolvedElement
  /** The element as the widget gets it: with animated text and colours, and with the size before content scaling. */
  content: ResolvedElement
  contentScale: number | undefined
  /** The present value of each binding. */
  b: Readonly<Record<string, Vqt | undefined>>
  /** The present values of a trend's pens, so that the trend is drawn again with each new one. */
  pens: readonly (Vqt | undefined)[]
  alarm: AlarmBadge | undefined
  enabled: boolean
  canOperate: boolean
  /** Whether the operator can click the element. */
  clickable: boolean
  /** Whether a click would be refused: the element is then drawn disabled. */
  blocked: boolean
  blink: boolean
  /** Whether the outline flashes. */
  flash: boolean
  quality: MarkedQuality | undefined
  box: ElementPaint
  /** The colours and pictures of the screen, with which the box was painted. */
  screenCss: ScreenPlan['css']
  assetUrl: ScreenPlan['assetUrl']
  /** The last good results of the animations. */
  dyn: DynamicRecord
}

/** Neither the element nor anything inside its box is drawn. */
interface HiddenElement {
  shown: false
  dyn: DynamicRecord
}

export interface ElementPaint {
  /** Styles of the element's own box. */
  css: Css
  /** `data-…` attributes that hand the text style down to the widget. */
  attributes: Readonly<Record<string, string>>
  /** Styles of the layer behind the content. */
  background: Css | undefined
  /** The theme in which the content can be seen on that background. */
  theme: 'light' | 'dark' | undefined
  /** Styles of the layer around the content and the child elements, when they are cut to the box. */
  clip: Css | undefined
  /** The layers over the content. */
  strokes: readonly StrokeLayer[]
}

/** All that the states of elements are made from, besides the plan. */
export interface LiveInputs extends TagReader {
  overrides: ScreenOverrides
  alarms: AlarmBadges
  /** Empty without a session. */
  permissions: ReadonlySet<Permission>
  /** Whether a click would be refused. Asked only for clickable elements. */
  isRefused(planned: PlannedElement, b: ShownElement['b']): boolean
  /** Milliseconds since 1970. */
  now(): number
}

const NOT_ANIMATED: DynamicRecord = {}
const NO_PENS: readonly never[] = []

/** Works out the state of an element. When it equals `before`, that very record is answered. */
export function elementState(
  plan: ScreenPlan,
  planned: PlannedElement,
  inputs: LiveInputs,
  before?: ElementState,
): ElementState {
  const state = plan.mode === 'live' ? liveState(plan, planned, inputs, before) : designState(plan, planned)
  return before && before.shown === state.shown ? settled(before, state) : state
}

/** Keeps those parts of the state before that have not changed. */
function settled<State extends object>(before: State, state: State): State {
  let isSame = true
  for (const key of Object.keys(state) as (keyof State)[]) {
    state[key] = kept(before[key], state[key])
    isSame &&= Object.is(before[key], state[key])
  }
  return isSame ? before : state
}

function liveState(
  plan: ScreenPlan,
  planned: PlannedElement,
  inputs: LiveInputs,
  before: ElementState | undefined,
): ElementState {
  const { id, bTag } = planned
  const { overrides, permissions } = inputs
  const { inherited, when = [], animations, permission, drivers } = planned.el
  const read: ReadTag = (tag) => inputs.value(tag)?.v

  const flags = uiFlags(id, overrides)
  const around = inheritedDyn(inherited, read)
  if (flags.hidden || around.hidden || !when.every((condition) => holds(condition, inputs, read))) {
    return { shown: false, dyn: before?.dyn ?? NOT_ANIMATED }
  }
  const b = boundValues(planned, inputs, read, before)
  const fresh = applyAnimations(planned.el, read)
  const kinds = animations.map(({ kind }) => kind)
  const dyn = kept(before?.dyn, retainDyn(before?.dyn, fresh, kinds))
  const isVisible =
    planned.visibility === 'animation'
      ? dyn.visible !== false
      : planned.visibility === 'none' || valueOn(b.visible)
  if (!isVisible) return { shown: false, dyn }

  const record = overrides.get(id)
  const base = record ? applyUiOverride(planned.el, record, plan) : planned.el
  const last = before?.shown ? before : undefined
  const box = liveBox(base, dyn, uiBox(plan.places.get(id)!, plan.places, overrides))
  const el = kept(last?.el, placed(base, box))
  // Most new values change only a text, and working out the paints takes longest.
  const looksAsBefore =
    last?.planned === planned &&
    last.el === el &&
    last.dyn === dyn &&
    last.b.color === b.color &&
    last.screenCss === plan.css &&
    last.assetUrl === plan.assetUrl
  const enabled = !flags.disabled && isEnabled(planned.el, b, read)
  const clickable = enabled && (planned.acts || planned.writes.length > 0)
  return {
    shown: true,
    planned,
    el,
    ...(looksAsBefore
      ? { content: last.content, contentScale: last.contentScale, box: last.box }
      : {
          ...contentOf(el, dyn),
          box: paintOf(plan, planned, el, dyn, colorOutline('live', planned.el, b, dyn)),
        }),
    screenCss: plan.css,
    assetUrl: plan.assetUrl,
    b,
    pens: planned.pens.length > 0 ? planned.pens.map((tag) => inputs.value(tag)) : NO_PENS,
    alarm: badgeOf(bTag, inputs.alarms),
    enabled,
    canOperate:
      enabled &&
      (permissions.has('operate') || permissions.has('setpoint')) &&
      (!permission || permissions.has(permission)),
    clickable,
    blocked: clickable && inputs.isRefused(planned, b),
    blink: around.blink || (dyn.blink ?? flags.blink ?? false),
    flash: drivers?.accent?.kind === 'flash',
    quality: qualityOfElement(planned, b, inputs),
    dyn,
  }
}

/** The state on the editor's canvas, where no engine is read and nothing can be operated. */
function designState(plan: ScreenPlan, planned: PlannedElement): ElementState {
  const preview = getMotionPreview()
  const dyn = preview?.id === planned.id ? applyAnimations(planned.el, () => preview.value) : NOT_ANIMATED
  const isHidden = planned.visibility === 'animation' && dyn.visible === false
  if (isHidden || isDesignHidden(planned.el, plan.vars)) return { shown: false, dyn }
  const el = placed(planned.el, liveBox(planned.el, dyn, {}))
  return {
    shown: true,
    planned,
    el,
    ...contentOf(el, dyn),
    b: {},
    pens: NO_PENS,
    alarm: undefined,
    enabled: true,
    canOperate: false,
    clickable: false,
    blocked: false,
    blink: dyn.blink ?? false,
    flash: false,
    quality: designQualityMark(el.props.designState),
    box: paintOf(plan, planned, el, dyn, undefined),
    screenCss: plan.css,
    assetUrl: plan.assetUrl,
    dyn,
  }
}

function holds(condition: Binding, inputs: LiveInputs, read: ReadTag): boolean {
  if ('tag' in condition) return truthy(inputs.value(condition.tag))
  const result = evalExpr(condition.expr, read)
  return result.ok && Boolean(result.value)
}

function boundValues(
  { el }: PlannedElement,
  inputs: LiveInputs,
  read: ReadTag,
  before: ElementState | undefined,
): ShownElement['b'] {
  const b: Record<string, Vqt | undefined> = {}
  for (const [key, binding] of Object.entries(el.bindings)) {
    if ('tag' in binding) {
      b[key] = inputs.value(binding.tag)
      continue
    }
    const result = evalExpr(binding.expr, read)
    const v = result.ok ? (result.value ?? null) : null
    const q = result.ok ? qualityOfInputs(binding, inputs) : 'bad'
    const last = before?.shown ? before.b[key] : undefined
    // `ts` tells when the result has changed: the same result again is nothing new to draw.
    b[key] = last && Object.is(last.v, v) && last.q === q ? last : { v, q, ts: inputs.now() }
  }
  return b
}

function qualityOfInputs(binding: Binding, inputs: LiveInputs): Vqt['q'] {
  const qualities = inputTags(binding).map((tag) => qualityOf(inputs.value(tag)))
  if (qualities.includes('bad')) return 'bad'
  return qualities.every((quality) => quality === 'good') ? 'good' : 'uncertain'
}

const UNKNOWN: Pick<Vqt, 'q' | 'sub'> = { q: 'uncertain' }

/** Bindings that show no value. */
const NOT_VALUE: readonly string[] = ['visible', 'enabled']

/**
 * The worst mark of all that the element shows: its bindings, and the inputs of its animations, since a colour tells a
 * state as well as a number does. A tag without a value counts once the engine has answered for it.
 */
function qualityOfElement(
  { el }: PlannedElement,
  b: ShownElement['b'],
  inputs: LiveInputs,
): MarkedQuality | undefined {
  const ofTag = (tag: string) => inputs.value(tag) ?? (inputs.answered(tag) ? UNKNOWN : undefined)
  const shown = Object.entries(el.bindings).filter(([key]) => !NOT_VALUE.includes(key))
  return worstMark([
    ...shown.map(([key, binding]) => {
      if ('tag' in binding) return ofTag(binding.tag)
      return inputTags(binding).every(ofTag) ? b[key] : undefined
    }),
    ...el.animations
      .filter(({ kind }) => kind !== 'visibility')
      .flatMap(({ input }) => inputTags(input).map(ofTag)),
  ])
}

function isEnabled(element: ResolvedElement, b: ShownElement['b'], read: ReadTag): boolean {
  if (element.drivers?.enabled?.kind === 'list') return listEnabled(element, read)
  return !element.bindings.enabled || truthy(b.enabled)
}

function placed(element: ResolvedElement, box: ReturnType<typeof liveBox>): ResolvedElement {
  const { x, y, w, h } = element
  return box.x === x && box.y === y && box.w === w && box.h === h ? element : { ...element, ...box }
}

function contentOf(el: ResolvedElement, dyn: DynamicRecord): Pick<ShownElement, 'content' | 'contentScale'> {
  const painted =
    el.type === 'core.text' && dyn.text !== undefined
      ? { ...el, props: { ...el.props, text: dyn.text } }
      : withShapeDynamics(el, dyn)
  const contentScale = contentScaleOf(el, el.w, el.h)
  return {
    content: contentScale ? { ...painted, w: el.w / contentScale, h: el.h / contentScale } : painted,
    contentScale,
  }
}

/** The height of the marks for alarms and bad values, which stand on the upper edge of an element. */
const MARK_HEIGHT = 12

/**
 * The paint of a box with an animated fill. A widget that draws in that colour itself would vanish in a box of the same
 * strength.
 */
function animatedFill(type: string, color: string): Paint {
  return { ...solidPaint(color), opacity: elementType(type).drawsFill ? 0.35 : 1 }
}

function paintOf(
  plan: ScreenPlan,
  { changedTextScale, seenAbove }: PlannedElement,
  el: ResolvedElement,
  dyn: DynamicRecord,
  outline: Css | undefined,
): ElementPaint {
  const { type } = el
  const isSelfPainted = isSelfPaintedShape(type, el.props)
  let style = effectiveStyle(withShapeDynamics(el, dyn))
  // The animated fill takes the place of the box's own fills, which would cover it, and has the same corners.
  if (dyn.fill) style = { ...style, fills: [animatedFill(type, dyn.fill)] }
  if (clipsContent(el)) style = { ...style, clip: true }
  const { outer, bg, clip, strokes } = boxStyle(style, el, plan)
  const inherit = el.text && elementType(type).inheritsText ? textInherit(el.text) : undefined

  const css: Css = { left: el.x, top: el.y, width: el.w, height: el.h, ...outer }
  if (el.hotspot) css.pointerEvents = 'none'
  if (dyn.rotation !== undefined) css.transform = dynTransform(el, dyn.rotation)
  if (dyn.opacity !== undefined) css.opacity = dyn.opacity
  Object.assign(css, inherit?.vars, outline, dynVars(dyn))
  if (changedTextScale !== undefined) css['--zm-ts'] = changedTextScale
  if (seenAbove < MARK_HEIGHT) css['--seen-above'] = `${Math.max(0, seenAbove)}px`
  return {
    css,
    attributes: inherit?.attrs ?? {},
    background: isSelfPainted ? undefined : bg,
    theme: isSelfPainted ? undefined : themeOn(style?.fills, plan.css),
    clip,
    strokes: isSelfPainted ? [] : strokes.map((layer) => strokeLayer(layer, dyn.stroke)),
  }
}
