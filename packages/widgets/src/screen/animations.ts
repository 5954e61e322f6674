import { numberFromText } from '@zelmora/basics'
import {
  type Animation,
  type AnimationKind,
  type AnimationRange,
  type AnimationState,
  type Element,
  winningAnim,
} from '@zelmora/project-schema'
import type { Css } from '../paint/css.ts'
import { boxTransform } from '../paint/element-paint.ts'
import { cssColor } from '../paint/fills-and-effects.ts'
import type { StrokeLayer } from '../paint/strokes.ts'
import { type ExpressionValue, evalExpr, inputTags, type ReadTag } from '../values/expression.ts'
import type { WidgetCtx } from '../widget-context.ts'

/** How process values change an element's look. */

/** The values that the animations of an element give to its properties now. A property without a result is absent. */
export interface DynamicRecord {
  blink?: boolean
  visible?: boolean
  color?: string
  fill?: string
  stroke?: string
  /** A number is written in the language of the screen. */
  text?: string | number
  opacity?: number
  rotation?: number
  x?: number
  y?: number
  w?: number
  h?: number
}

type AnimatedElement = Pick<Element, 'animations' | 'bindings'>
type Result = { ok: true; value: boolean | number | string } | { ok: false }

const NO_RESULT: Result = { ok: false }

const BOOLEANS: readonly AnimationKind[] = ['blink', 'visibility']
const GEOMETRY: readonly AnimationKind[] = ['x', 'y', 'w', 'h', 'rotation', 'opacity']

/** The kinds of animation that a binding of an older project can take the place of, each with the binding's key. */
const LEGACY = [
  ['blink', 'blink'],
  ['visibility', 'visible'],
  ['color', 'color'],
] as const

export function evaluateAnimation(
  { kind, input, states, ranges }: Pick<Animation, 'kind' | 'input' | 'states' | 'ranges'>,
  read: ReadTag,
): Result {
  const current = readInput(input, read)
  if (!current.ok) return NO_RESULT
  const { value } = current
  if (states?.length) {
    const state = states.find((row) => stateMatches(row, value))
    return state ? coerced(kind, state.value) : NO_RESULT
  }
  if (ranges?.length) {
    const range = ranges.find((row) => rangeHolds(row, value))
    return range ? coerced(kind, range.value) : NO_RESULT
  }
  return coerced(kind, value)
}

function readInput(input: Animation['input'], read: ReadTag) {
  if ('expr' in input) return evalExpr(input.expr, read)
  try {
    return { ok: true as const, value: read(input.tag) }
  } catch {
    return { ok: false as const }
  }
}

/**
 * Whether two values are the same. Not-a-number equals itself, and both zeros are equal, since rounding turns -0.4 into
 * -0.
 */
export function sameValue(a: unknown, b: unknown): boolean {
  return a === b || Object.is(a, b)
}

function stateMatches({ match }: AnimationState, value: ExpressionValue): boolean {
  if (sameValue(match, value)) return true
  if (typeof match === 'boolean' && typeof value === 'number') {
    return !Number.isNaN(value) && match === (value !== 0)
  }
  return typeof match === 'number' && typeof value === 'boolean' && match === Number(value)
}

/** Whether a value lies in a range. A switch counts as 0 or 1, as it does in states. */
function rangeHolds({ min, max }: AnimationRange, value: ExpressionValue): boolean {
  const number = typeof value === 'boolean' ? Number(value) : value
  if (typeof number !== 'number' || !Number.isFinite(number)) return false
  return (min === undefined || min <= number) && (max === undefined || number <= max)
}

function coerced(kind: AnimationKind, value: unknown): Result {
  if (BOOLEANS.includes(kind)) {
    return {
      ok: true,
      value: typeof value === 'number' ? Number.isFinite(value) && value !== 0 : Boolean(value),
    }
  }
  if (GEOMETRY.includes(kind)) {
    const number = typeof value === 'string' ? numberFromText(value) : value
    if (typeof number === 'boolean') return { ok: true, value: Number(number) }
    return typeof number === 'number' && Number.isFinite(number) ? { ok: true, value: number } : NO_RESULT
  }
  if (kind === 'text' && typeof value === 'number') return { ok: true, value }
  return value === undefined || value === null ? NO_RESULT : { ok: true, value: String(value) }
}

/** Works out the animations of an element. Of several of one kind only the last counts, even when it has no result. */
export function applyAnimations(element: AnimatedElement, read: ReadTag): DynamicRecord {
  const record: DynamicRecord = {}
  for (const animation of element.animations) {
    if (winningAnim(element, animation.kind) === animation) {
      write(record, animation.kind, evaluateAnimation(animation, read))
    }
  }
  for (const [kind, key] of LEGACY) {
    const input = element.bindings[key]
    if (input && !winningAnim(element, kind)) write(record, kind, evaluateAnimation({ kind, input }, read))
  }
  return record
}

function write(record: DynamicRecord, kind: AnimationKind, result: Result): void {
  if (!result.ok) return
  const { value } = result
  if (typeof value === 'string') {
    if (value !== '' || kind === 'text') Object.assign(record, { [kind]: value })
  } else {
    Object.assign(record, { [fieldOf(kind)]: value })
  }
}

function fieldOf(kind: AnimationKind): keyof DynamicRecord {
  return kind === 'visibility' ? 'visible' : kind
}

/** Keeps the last results of animations that have none now. A binding without a result keeps nothing. */
export function retainDyn(
  last: DynamicRecord | undefined,
  fresh: DynamicRecord,
  kinds: Iterable<AnimationKind>,
): DynamicRecord {
  if (!last) return fresh
  const kept: DynamicRecord = { ...fresh }
  for (const kind of kinds) {
    const field = fieldOf(kind)
    if (fresh[field] === undefined && last[field] !== undefined) Object.assign(kept, { [field]: last[field] })
  }
  return kept
}

/** The results of the enclosing component instances' animations for an element. */
export function inheritedDyn(
  animations: readonly Animation[] | undefined,
  read: ReadTag,
): { blink: boolean; hidden: boolean } {
  const yields = (kind: AnimationKind, wanted: boolean) =>
    animations?.some((animation) => {
      const result = animation.kind === kind ? evaluateAnimation(animation, read) : NO_RESULT
      return result.ok && result.value === wanted
    }) ?? false
  return { blink: yields('blink', true), hidden: yields('visibility', false) }
}

/** Whether the list that drives the element's "enabled" channel allows it; no result disables. */
export function listEnabled({ drivers }: Pick<Element, 'drivers'>, read: ReadTag): boolean {
  const driver = drivers?.enabled
  if (driver?.kind !== 'list') return true
  const ranges = driver.rows.filter(({ min, max }) => min !== undefined || max !== undefined)
  const states = driver.rows.filter((row) => row.match !== undefined && !ranges.includes(row))
  const result = evaluateAnimation({ kind: 'visibility', input: driver.input, states, ranges }, read)
  return result.ok && result.value === true
}

export function colorOutline(
  mode: WidgetCtx['mode'],
  element: AnimatedElement,
  b: Readonly<WidgetCtx['b']>,
  dyn: DynamicRecord,
): Css | undefined {
  if (mode !== 'live' || !dyn.color) return undefined
  const color = winningAnim(element, 'color') ? dyn.color : b.color?.v
  if (typeof color !== 'string' || color === '') return undefined
  return { outline: `2px solid ${cssColor(color)}`, outlineOffset: 1 }
}

export function dynTransform(
  element: Pick<Element, 'rotation' | 'flip'>,
  rotation: number,
): string | undefined {
  return boxTransform(element, element.rotation + rotation)
}

/** Passes the animated colours to the widget, whose drawing uses them before its own. */
export function dynVars({ fill, stroke, color }: DynamicRecord): Css {
  const vars: Css = {}
  if (fill) vars['--zm-dyn-fill'] = cssColor(fill)
  if (stroke) vars['--zm-dyn-stroke'] = cssColor(stroke)
  if (color) vars['--zm-dyn-color'] = cssColor(color)
  return vars
}

/** The layer with the animated colour, if it has only one colour. */
export function strokeLayer(layer: StrokeLayer, color: string | undefined): StrokeLayer {
  if (!color || layer.kind === 'mask') return layer
  if (layer.svg) return { ...layer, svg: { ...layer.svg, color: cssColor(color) } }
  return { ...layer, css: { ...layer.css, borderColor: cssColor(color) } }
}

type WatchedElement = AnimatedElement & Pick<Element, 'id' | 'events'>

/** The tags whose changes run an element's "valueChange" actions. */
export function readTags({ bindings, animations }: AnimatedElement): string[] {
  const inputs = [...Object.values(bindings), ...animations.map(({ input }) => input)]
  return [...new Set(inputs.flatMap(inputTags))]
}

export type ValueSamples = ReadonlyMap<string, ExpressionValue>
export const NO_SAMPLES: ValueSamples = new Map()

/**
 * The elements whose watched values have changed since the last samples, and the new samples. The first value of a tag
 * is no change, and neither is a value that is unknown for a while, as after a deploy.
 */
export function valueChangeTargets(
  elements: readonly WatchedElement[],
  samples: ValueSamples,
  read: ReadTag,
): { fire: string[]; next: ValueSamples } {
  const next = new Map<string, ExpressionValue>()
  const fire: string[] = []
  for (const element of elements) {
    if (!element.events.valueChange?.length) continue
    let isChanged = false
    for (const tag of readTags(element)) {
      const last = samples.get(tag)
      const value = read(tag) ?? last
      if (value === undefined) continue
      next.set(tag, value)
      if (last !== undefined && !sameValue(last, value)) isChanged = true
    }
    if (isChanged) fire.push(element.id)
  }
  return { fire, next }
}
