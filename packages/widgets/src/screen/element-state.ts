import type { Vqt } from '@zelmora/plugin-api'
import type { Permission, ResolvedElement } from '@zelmora/project-schema'
import type { Css } from '../paint/css.ts'
import type { AlarmBadge } from '../widget-context.ts'
import type { PlannedElement, ScreenPlan, TagReader } from './screen-plan.ts'

/** All that the drawing of one element's box depends on. An element whose state stays the same record stays as drawn. */
export interface ElementState {
  /** False: neither the element nor anything inside its box is drawn. */
  shown: boolean
  /** With its live box, relative to its parent's: for actions and hit tests. */
  el: ResolvedElement
  /** What the widget is given: animated text and colours put in, and the size before content scaling. */
  content: ResolvedElement
  contentScale?: number | undefined
  /** The present value of each binding. */
  b: Readonly<Record<string, Vqt | undefined>>
  alarm?: AlarmBadge | undefined
  enabled: boolean
  canOperate: boolean
  /** A button for the operator. */
  clickable: boolean
  /** Clickable, but the operator would be refused: drawn disabled. */
  blocked: boolean
  blink: boolean
  /** The outline flashes. */
  flash: boolean
  /** "?", "BAD" or "COMM" with the status detail. */
  quality?: { mark: string; title?: string | undefined } | undefined
  box: ElementPaint
}

export interface ElementPaint {
  /** Of the element's own box. */
  css: Css
  /** `data-…` attributes that hand the text style down to the widget. */
  attributes?: Readonly<Record<string, string>> | undefined
  background?: Css | undefined
  /** Present when the content is cut to the box. */
  clip?: Css | undefined
}

/** What the states of all elements are worked out from, besides the plan. */
export interface LiveInputs extends TagReader {
  /** What project scripts have set on the screen's elements: by element id, then by key. */
  overrides: ReadonlyMap<string, Readonly<Record<string, unknown>>>
  /** By tag. */
  alarms: ReadonlyMap<string, AlarmBadge>
  /** Empty without a session. */
  permissions: ReadonlySet<Permission>
  /** Whether a click would be refused. Asked only for clickable elements. */
  isRefused(planned: PlannedElement, b: ElementState['b']): boolean
  /** Milliseconds since 1970. */
  now(): number
}

/** A pure function: the same inputs give an equal state, and a state equal to `before` is `before` itself. */
export function elementState(
  _plan: ScreenPlan,
  _planned: PlannedElement,
  _inputs: LiveInputs,
  _before?: ElementState,
): ElementState {
  throw new Error('Element states cannot be worked out yet')
}
