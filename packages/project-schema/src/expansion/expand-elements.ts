import { roundHalfUp } from '@zelmora/basics'
import { winningAnim } from '../elements/channel-drivers.ts'
import { autoLayout, autoLayoutContentSize } from '../layout/auto-layout.ts'
import { isFrameLike, type Size } from '../layout/box.ts'
import { scaleLayer } from '../layout/proportional-scaling.ts'
import {
  applyHug,
  type HugOptions,
  type MeasureText,
  measuredOnce,
  projectTextScale,
} from '../layout/text-size.ts'
import type { Animation } from '../records/animations.ts'
import type { AutoLayout, Component, Element } from '../records/elements.ts'
import { mapList, withFields } from '../records/keep-identity.ts'
import type { Project } from '../records/project.ts'
import { componentById } from '../records/project-index.ts'
import type { Screen } from '../records/screens.ts'
import type { Binding } from '../records/tags.ts'
import { applyOverrides, instanceParams, mergeOverrides, variantOverrides } from './instance-inputs.ts'
import { type FillContext, fillElement, fillEvents, fillProps } from './templates.ts'

/**
 * Turns a tree of elements into the flat list that is drawn and verified. Engine and window each make their own list
 * and name elements to each other by id, so an id depends only on the tree and the component masters: never on values,
 * sizes or measured texts.
 */

export interface ResolveContext extends FillContext {
  /** Measures the texts of elements that take their size from them. Where it is absent, sizes are estimated. */
  measureText?: MeasureText | undefined
  /** How many instances may nest. */
  maxDepth?: number | undefined
}

/** One element as it is drawn: filled, in screen coordinates, without children. */
export interface ResolvedElement extends Element {
  /**
   * The path of ids from the screen, joined by "/". A click area has the path of its instance with "#hit" at the end.
   */
  id: string
  /** The id of the screen's own element that this one comes from. */
  root: string
  /** How many instances enclose the element. */
  depth: number
  /** The element is shown only while all of these, from its instances and containers, are true. */
  when?: Binding[]
  /** Blink and visibility animations of the enclosing instances. */
  inherited?: Animation[]
  /** The frame or group in whose record this one is drawn. */
  parent?: string
  /** Marks the click area of a clickable instance. */
  hotspot?: true
}

interface Point {
  x: number
  y: number
}

/** What encloses a list of elements: an instance, a frame or a group. */
interface ExpansionScope {
  /** The id of the screen's own element; absent at screen level. */
  root?: string
  /** The path id of the enclosing element; absent at screen level. */
  prefix?: string
  depth: number
  when: Binding[]
  /** The path id of the nearest frame or group. */
  group?: string | undefined
  /** Animations that instances hand down to the elements drawn directly in them. */
  inherit: Animation[]
  /**
   * The visibility animations of everything around. Click areas need them, since they are drawn outside of all
   * containers.
   */
  hides: Animation[]
}

const DEFAULT_MAX_DEPTH = 6

/**
 * So many characters of masters one expansion may copy, and as many again may be added to texts by filling them. A
 * drawn element has some 500, and a screen some thousands of elements. Masters that hold each other several times would
 * multiply to billions within the nesting limit. Such a screen has an error, and a project with an error is not
 * deployed.
 */
export const EXPANSION_MAX = 10_000_000

const SCREEN_LEVEL: ExpansionScope = { depth: 0, when: [], inherit: [], hides: [] }

export function resolveScreen(
  project: Project,
  screen: Screen,
  context: ResolveContext = {},
): ResolvedElement[] {
  return expandElements(project, screen.elements, context)
}

export function expandElements(
  project: Project,
  elements: Element[],
  context: ResolveContext = {},
  origin: Point = { x: 0, y: 0 },
  scope = SCREEN_LEVEL,
): ResolvedElement[] {
  const expansion = new Expansion(project, context)
  const { budget = { characters: EXPANSION_MAX } } = context
  expansion.expand(elements, { ...context, budget }, origin, scope)
  return expansion.records
}

/**
 * Makes the list of elements in document order, in which later ones are drawn on top. A container comes before the
 * elements within it.
 */
class Expansion {
  readonly records: ResolvedElement[] = []
  readonly #project: Project
  readonly #maxDepth: number
  readonly #hugOptions: HugOptions
  #left = EXPANSION_MAX

  constructor(project: Project, { measureText, maxDepth = DEFAULT_MAX_DEPTH }: ResolveContext) {
    this.#project = project
    this.#maxDepth = maxDepth
    this.#hugOptions = {
      measureText: measureText && measuredOnce(measureText),
      assets: project.assets,
      textScale: projectTextScale(project),
    }
  }

  expand(elements: Element[], context: FillContext, origin: Point, scope: ExpansionScope): void {
    for (const stored of elements) {
      if (stored.hidden) continue
      const element = this.#hugged(stored, context)
      if (element.type === 'core.component') this.#expandInstance(element, context, origin, scope)
      else if (isFrameLike(element)) this.#expandContainer(element, context, origin, scope)
      else this.records.push(drawn(fillElement(element, context), origin, scope))
    }
  }

  #hugged(element: Element, context: FillContext): Element {
    if (!element.sizing) return element
    if (element.type !== 'core.text') return applyHug(element, this.#hugOptions)
    return applyHug(withFields(element, { props: fillProps(element.props, context) }), this.#hugOptions)
  }

  #expandInstance(instance: Element, context: FillContext, origin: Point, scope: ExpansionScope): void {
    const filled = fillElement(instance, context)
    const record = resolved(filled, origin, scope)
    const master = componentById(this.#project.components, instance.component)
    const missing = (text: string) => this.records.push({ ...record, type: 'core.missing', props: { text } })
    if (!master) return void missing(`Missing component "${instance.component ?? ''}"`)
    if (scope.depth >= this.#maxDepth) return void missing('Component nesting too deep')
    this.#left -= sizeOf(master)
    if (this.#left < 0) return void missing('Components draw too much')

    const params = instanceParams(master.params, instance.params, context)
    const inside: ExpansionScope = {
      root: record.root,
      prefix: record.id,
      depth: scope.depth + 1,
      when: withVisible(scope.when, filled),
      group: scope.group,
      inherit: [...scope.inherit, ...instanceChannels(filled)],
      hides: [...scope.hides, ...ownHide(filled)],
    }
    this.expand(instanceChildren(master, instance), { ...context, params }, record, inside)

    if (filled.events.click.length === 0) return
    // The actions may use the inputs of the instance as well as those of the scope in which it stands.
    const events = fillEvents(instance.events, { ...context, params: { ...context.params, ...params } })
    const clickArea = resolved(
      { ...filled, type: 'core.hotspot', bindings: {}, animations: [], events },
      origin,
      { ...scope, when: inside.when, inherit: inside.hides },
    )
    this.records.push({ ...clickArea, id: `${record.id}#hit`, hotspot: true })
  }

  #expandContainer(container: Element, context: FillContext, origin: Point, scope: ExpansionScope): void {
    const { children = [], ...filled } = fillElement(container, context)
    const { layout } = filled
    const hugged = layout ? mapList(children, (child) => this.#hugged(child, context)) : children
    const size = layout && huggedSize(filled, layout, hugged)
    const record = drawn({ ...filled, ...size }, origin, scope)
    this.records.push(record)
    this.expand(layout ? autoLayout(hugged, layout, record.w, record.h) : children, context, record, {
      root: record.root,
      prefix: record.id,
      depth: record.depth,
      when: withVisible(scope.when, filled),
      group: record.id,
      inherit: [],
      hides: [...scope.hides, ...ownHide(filled)],
    })
  }
}

function resolved(element: Element, origin: Point, scope: ExpansionScope): ResolvedElement {
  // The added fields come first: V8 takes twice as long for a copy that starts with the spread.
  const record: ResolvedElement = {
    root: scope.root ?? element.id,
    depth: scope.depth,
    ...element,
    id: scope.prefix === undefined ? element.id : `${scope.prefix}/${element.id}`,
    x: origin.x + element.x,
    y: origin.y + element.y,
  }
  if (scope.when.length > 0) record.when = scope.when
  if (scope.inherit.length > 0) record.inherited = scope.inherit
  return record
}

/** The record of an element that is drawn inside the enclosing container, if there is one. */
function drawn(element: Element, origin: Point, scope: ExpansionScope): ResolvedElement {
  const record = resolved(element, origin, scope)
  if (scope.group !== undefined) record.parent = scope.group
  return record
}

function withVisible(when: Binding[], element: Pick<Element, 'bindings'>): Binding[] {
  const { visible } = element.bindings
  return visible ? [...when, visible] : when
}

/** The master's elements with the instance's changes, scaled to the instance's size. */
function instanceChildren(master: Component, instance: Element): Element[] {
  const overrides = mergeOverrides(variantOverrides(master, instance.variant), instance.overrides)
  const factorX = master.width === 0 ? 1 : instance.w / master.width
  const factorY = master.height === 0 ? 1 : instance.h / master.height
  // Not snapped to whole pixels: nested instances would add up their rounding errors.
  return mapList(applyOverrides(master.elements, overrides), (child) =>
    scaleLayer(child, factorX, factorY, false),
  )
}

const sizes = new WeakMap<Component, number>()

/** Characters of the master's JSON. */
function sizeOf(master: Component): number {
  const size = sizes.get(master) ?? JSON.stringify(master).length
  sizes.set(master, size)
  return size
}

/** The animations that an instance hands down to its children: for blinking, then for visibility. */
function instanceChannels(instance: Pick<Element, 'animations' | 'bindings'>): Animation[] {
  const { blink } = instance.bindings
  const blinking =
    winningAnim(instance, 'blink') ?? (blink && { id: 'legacy-blink', kind: 'blink' as const, input: blink })
  return blinking ? [blinking, ...ownHide(instance)] : ownHide(instance)
}

function ownHide(element: Pick<Element, 'animations'>): Animation[] {
  const visibility = winningAnim(element, 'visibility')
  return visibility ? [visibility] : []
}

/** The size of a container on the sides that follow its content. */
function huggedSize(
  { w, h, sizing }: Pick<Element, 'w' | 'h' | 'sizing'>,
  layout: AutoLayout,
  children: Element[],
): Size {
  const hugsWidth = sizing?.h === 'hug'
  const hugsHeight = sizing?.v === 'hug'
  if (!hugsWidth && !hugsHeight) return { w, h }
  const content = autoLayoutContentSize(children, layout, {
    w: hugsWidth ? undefined : w,
    h: hugsHeight ? undefined : h,
  })
  return {
    w: hugsWidth ? Math.max(1, roundHalfUp(content.w)) : w,
    h: hugsHeight ? Math.max(1, roundHalfUp(content.h)) : h,
  }
}
