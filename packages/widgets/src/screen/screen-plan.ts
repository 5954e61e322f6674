import type { Vqt } from '@zelmora/plugin-api'
import type { MeasureText, ParamValue, Project, ResolvedElement, Screen, Tag } from '@zelmora/project-schema'
import type { Css } from '../paint/css.ts'
import type { WidgetDef } from '../widgets/shared/definition.ts'

/**
 * A screen made ready to draw: all that depends on the project, the screen's size and its parameters, but on no value.
 * It is made once; what changes with the values is each element's state (`element-state.ts`).
 */
export interface ScreenPlan {
  project: Project
  screenId: string
  mode: 'live' | 'design'
  vars: Readonly<Record<string, ParamValue>>
  /** In drawing order, a container before what it holds. */
  elements: readonly PlannedElement[]
  byId: ReadonlyMap<string, PlannedElement>
  tree: readonly PlannedNode[]
  /** In screen coordinates, for hit tests of click areas. */
  resolved: readonly ResolvedElement[]
  /** The tags to watch: none in design mode. */
  tags: readonly string[]
  /** Which elements a changed tag can change. */
  readers: ReadonlyMap<string, readonly PlannedElement[]>
  /** The project's colour tokens in its theme. */
  colors: ReadonlyMap<string, string>
  assetUrl: (assetId: string) => string | undefined
  /** The project's text scale. */
  textScale: number
  /** Of the screen box: size, background and the project's custom properties. */
  css: Css
  tag(name: string | undefined): Tag | undefined
}

export interface PlannedElement {
  id: string
  /** With its place relative to the box of its parent. */
  el: ResolvedElement
  textScale: number
  /** Where the text scale differs from that of the enclosing box: the element's own, for `--zm-ts`. */
  changedTextScale?: number | undefined
  /** The tag of each binding that names one. */
  bTag: Readonly<Record<string, string | undefined>>
  /** The tags that can change how the element looks. */
  reads: readonly string[]
  /** The bound tags that the widget itself writes and an operator may write, in the order of the definition. */
  writes: readonly string[]
  /** Has something to do when clicked, pressed or let go. */
  acts: boolean
  /** Holds an output while pressed. */
  holds: boolean
}

/** An element with what is drawn inside its box. */
export interface PlannedNode {
  planned: PlannedElement
  children: readonly PlannedNode[]
}

export interface PlanInputs {
  /** As shown: `settings.theme` is the current theme. */
  project: Project
  screen: Screen
  mode: 'live' | 'design'
  params?: Readonly<Record<string, ParamValue>> | undefined
  /** Absent: the defaults of the project's variables. */
  vars?: Readonly<Record<string, ParamValue>> | undefined
  measureText?: MeasureText | undefined
  /** Absent: the project's own assets. */
  assetUrl?: ((assetId: string) => string | undefined) | undefined
  definitionOf: (type: string) => Pick<WidgetDef, 'binds'> | undefined
}

/** With the plan that it replaces, every element that stays equal keeps its record, and so is not drawn again. */
export function planScreen(_inputs: PlanInputs, _before?: ScreenPlan): ScreenPlan {
  throw new Error('Screens cannot be planned yet')
}

/** What the window knows of a tag now. Without a watcher a tag has no current value. */
export interface TagReader {
  value(tag: string): Vqt | undefined
  /** True until the engine has answered the subscription: no value is no sign of a fault yet. */
  isAwaited(tag: string): boolean
}
