import type { Vqt } from '@zelmora/plugin-api'
import {
  applyTokens,
  assetResolver,
  type Binding,
  effectiveTextScale,
  elementType,
  isOperatorWritable,
  isSystemTag,
  type MeasureText,
  type Project,
  projectTextScale,
  projectVarDefaults,
  type ResolvedElement,
  recordsByName,
  resolveScreen,
  resolveString,
  resolveStyleRefs,
  resolveTextRef,
  type Screen,
  type StyleTokens,
  type Tag,
  tokenCssVars,
  tokenMap,
  type VarValues,
  visibilityDecision,
} from '@zelmora/project-schema'
import { navButtonTarget } from '../navigation/screen-access.ts'
import type { Css } from '../paint/css.ts'
import { fillsCss, isVisible } from '../paint/fills-and-effects.ts'
import { fontStack } from '../paint/text-style.ts'
import { inputTags } from '../values/expression.ts'
import type { WidgetDef } from '../widgets/shared/definition.ts'
import { parseTagList, trendPens } from '../widgets/shared/tag-lists.ts'
import { kept } from './same-content.ts'

/**
 * A screen made ready to draw: all that depends on the project, the screen's size and its parameters, but on no value.
 * It is made once; what changes with the values is each element's state (`element-state.ts`).
 */
export interface ScreenPlan {
  project: Project
  screenId: string
  mode: 'live' | 'design'
  vars: VarValues
  /** The elements in drawing order, a container before the elements in it. */
  elements: readonly PlannedElement[]
  byId: ReadonlyMap<string, PlannedElement>
  tree: readonly PlannedNode[]
  /** The elements by id, in screen coordinates. */
  places: ReadonlyMap<string, ResolvedElement>
  /** The tags to watch: none in design mode. */
  tags: readonly string[]
  /** By tag, the elements that a change of it can change. */
  readers: ReadonlyMap<string, readonly PlannedElement[]>
  /** The project's colour tokens in its theme. */
  colors: ReadonlyMap<string, string>
  assetUrl: (assetId: string) => string | undefined
  /** The project's text scale. */
  textScale: number
  /** Styles of the screen box: its size, its background and the project's custom properties. */
  css: Css
  tag(name: string | undefined): Tag | undefined
  /** The text that people read, where a text names one of the project's strings. */
  textFor(text: string): string
}

export interface PlannedElement {
  id: string
  /** The element with its place relative to the box of its parent. */
  el: ResolvedElement
  /** The id of the element in whose box this one is drawn. */
  parent?: string | undefined
  /** So many pixels above the element can be seen. Most frames, and every screen, cut off what lies outside. */
  seenAbove: number
  textScale: number
  /** The element's own text scale, for `--zm-ts`. Absent where it is the same as that of the enclosing box. */
  changedTextScale?: number | undefined
  /** What decides whether the element shows. */
  visibility: 'animation' | 'binding' | 'none'
  /** The tag of each binding that names one. */
  bTag: Readonly<Record<string, string | undefined>>
  /** The tags that can change how the element looks. */
  reads: readonly string[]
  /** The tags that a trend draws. */
  pens: readonly string[]
  /** The bound tags that the widget itself writes and an operator may write, in the order of the definition. */
  writes: readonly string[]
  /**
   * Whether the widget has several controls beside its readings. Each control then shows by itself whether it can be
   * used.
   */
  isPanel: boolean
  /** Whether something happens when the element is clicked, pressed or let go. */
  acts: boolean
  /** Whether the element holds an output while it is pressed. */
  holds: boolean
}

/** An element with the elements that are drawn inside its box. */
export interface PlannedNode {
  planned: PlannedElement
  children: readonly PlannedNode[]
}

interface PlanInputs {
  /** The project as it is shown: in the current theme and language. */
  project: Project
  screen: Screen
  mode: 'live' | 'design'
  params?: VarValues | undefined
  /** Absent for the defaults of the project's variables. */
  vars?: VarValues | undefined
  measureText?: MeasureText | undefined
  /** Absent for the project's own assets. */
  assetUrl?: ((assetId: string) => string | undefined) | undefined
  definitionOf: (type: string) => Pick<WidgetDef, 'binds'> | undefined
}

/** What the window knows of a tag now. Without a watcher a tag has no current value. */
export interface TagReader {
  value(tag: string): Vqt | undefined
  /** False until the engine has answered for the tag: that it has no value is then no sign of a fault. */
  answered(tag: string): boolean
}

/**
 * Makes the plan of a screen. Elements that are the same in the plan `before` keep their records, and so are not drawn
 * again.
 */
export function planScreen(inputs: PlanInputs, before?: ScreenPlan): ScreenPlan {
  const { project, screen, mode, params, measureText, definitionOf } = inputs
  const vars = inputs.vars ?? projectVarDefaults(project)
  const assetUrl = inputs.assetUrl ?? assetResolver(project)
  const colors = tokenMap(project.styles, project.settings.theme)
  const textScale = projectTextScale(project)
  const projectTags = recordsByName(project.tags)
  const textFor = (text: string) => resolveString(project, text)

  const places = new Map<string, ResolvedElement>()
  const nodes = new Map<string, PlannedNode & { children: PlannedNode[] }>()
  const tree: PlannedNode[] = []
  for (const resolved of resolveScreen(project, screen, { params, vars, textFor, measureText })) {
    const { id } = resolved
    const element = kept(before?.places.get(id), withTokens(resolved, project.styles, colors))
    places.set(id, element)
    // A container comes before the elements in it, so that it is known here. Elements without a container stand on the
    // screen itself.
    const outer = element.parent === undefined ? undefined : nodes.get(element.parent)
    const el = relativeTo(outer && places.get(outer.planned.id), element)
    const planned: PlannedElement = {
      id,
      el,
      parent: outer?.planned.id,
      seenAbove: el.y + (outer && !clipsContent(outer.planned.el) ? outer.planned.seenAbove : 0),
      ...textScales(element, outer?.planned.textScale ?? textScale, textScale),
      ...tagsOf(element, definitionOf(element.type), projectTags),
      ...operationOf(element, project),
      visibility: visibilityDecision(element).source,
    }
    const node = { planned: kept(before?.byId.get(id), planned), children: [] }
    nodes.set(id, node)
    const siblings = outer?.children ?? tree
    siblings.push(node)
  }

  const elements = Array.from(nodes.values(), ({ planned }) => planned)
  return {
    project,
    screenId: screen.id,
    mode,
    vars,
    elements,
    byId: new Map(elements.map((planned) => [planned.id, planned])),
    tree,
    places,
    tags: mode === 'live' ? bindingTags([...places.values()]) : [],
    readers: readersOf(elements),
    colors,
    assetUrl,
    textScale,
    css: kept(before?.css, screenCss(project, screen, colors, assetUrl)),
    tag: (name) => (name ? projectTags.get(name) : undefined),
    textFor,
  }
}

/** Whether what lies outside of the element's box is cut off. */
export function clipsContent({ type, style }: ResolvedElement): boolean {
  return style?.clip ?? type === 'core.frame'
}

/** The element with the values of the project's style tokens; the very same record when it uses none. */
function withTokens(
  element: ResolvedElement,
  styles: StyleTokens | undefined,
  colors: ReadonlyMap<string, string>,
): ResolvedElement {
  const props = applyTokens(element.props, colors)
  const style = applyTokens(resolveStyleRefs(element.style, styles), colors)
  const text = applyTokens(resolveTextRef(element.text, styles), colors)
  if (props === element.props && style === element.style && text === element.text) return element
  return { ...element, props, style, text }
}

function relativeTo(outer: ResolvedElement | undefined, element: ResolvedElement): ResolvedElement {
  return outer ? { ...element, x: element.x - outer.x, y: element.y - outer.y } : element
}

function textScales(element: ResolvedElement, around: number, projectScale: number) {
  const rule = elementType(element.type).textScale
  const own = rule === 'none' ? 1 : effectiveTextScale(projectScale, element)
  const textScale = rule === 'around' ? around : own
  return { textScale, changedTextScale: textScale === around ? undefined : textScale }
}

function tagsOf(
  element: ResolvedElement,
  definition: Pick<WidgetDef, 'binds'> | undefined,
  projectTags: ReadonlyMap<string, Tag>,
) {
  const bTag: Record<string, string | undefined> = {}
  for (const [key, binding] of Object.entries(element.bindings)) if ('tag' in binding) bTag[key] = binding.tag
  const pens = element.type === 'core.trend' ? trendPens(element.props) : []
  const writes: string[] = []
  // Most lamps only show their tag, and must not fade for users who may not write it.
  const isOperated = element.type !== 'core.multistate' || element.props.mode === 'button'
  const written = isOperated ? (definition?.binds.filter((bind) => bind.writes) ?? []) : []
  for (const { key } of written) {
    const tag = projectTags.get(bTag[key] ?? '')
    if (tag && !isSystemTag(tag.name) && isOperatorWritable(tag)) writes.push(tag.name)
  }
  const reads = [...new Set([...inputsOf(element).flatMap(inputTags), ...pens])]
  return { bTag, pens, writes, isPanel: written.length > 1, reads }
}

function operationOf(
  { type, props, events: { click, press, release } }: ResolvedElement,
  { screens }: Pick<Project, 'screens'>,
) {
  // Such a button is drawn as a mere label, so that it must not act either.
  const isDead = type === 'core.navButton' && !navButtonTarget(screens, props.screenId).clickable
  if (isDead) return { acts: false, holds: false }
  return {
    acts: type === 'core.navButton' || [click, press, release].some((actions) => actions?.length),
    holds: click.some((action) => action.type === 'momentary'),
  }
}

/** The bindings that can change the look of an element. */
function inputsOf({ bindings, when = [], animations, inherited = [], drivers }: ResolvedElement): Binding[] {
  const enabled = drivers?.enabled?.kind === 'list' ? [drivers.enabled.input] : []
  const animated = [...animations, ...inherited].map(({ input }) => input)
  return [...Object.values(bindings), ...when, ...animated, ...enabled]
}

/** The tags that a screen has to watch, in the order in which its elements name them. */
function bindingTags(
  screen: readonly ResolvedElement[] | { elements: readonly ResolvedElement[] },
): string[] {
  const elements = 'elements' in screen ? screen.elements : screen
  const tags = elements.flatMap((element) => {
    const { type, props } = element
    const listed =
      type === 'core.trend' ? trendPens(props) : type === 'core.barChart' ? parseTagList(props.tags) : []
    return [...inputsOf(element).flatMap(inputTags), ...listed]
  })
  return [...new Set(tags)]
}

function readersOf(elements: readonly PlannedElement[]): Map<string, PlannedElement[]> {
  const readers = new Map<string, PlannedElement[]>()
  for (const planned of elements) {
    for (const tag of planned.reads) {
      const others = readers.get(tag)
      if (others) others.push(planned)
      else readers.set(tag, [planned])
    }
  }
  return readers
}

function screenCss(
  project: Project,
  { width, height, fills, background }: Screen,
  colors: ReadonlyMap<string, string>,
  assetUrl: ScreenPlan['assetUrl'],
): Css {
  const variables = tokenCssVars(project.styles, project.settings.theme)
  const css: Css = { ...variables, width, height }
  const font = fontStack(project.styles?.typography?.fontFamily)
  if (font) css.fontFamily = font
  const textScale = projectTextScale(project)
  if (textScale !== 1) css['--zm-ts'] = textScale
  if (fills?.some(isVisible)) return { ...css, ...fillsCss(applyTokens(fills, colors), { assetUrl }) }
  const color = background ? applyTokens(background, colors) : variables['--hmi-bg']
  return color ? { ...css, background: color } : css
}
