import {
  applyScriptValues,
  applyTokens,
  type Box,
  type ResolvedElement,
  scriptableDef,
  translatedProps,
} from '@zelmora/project-schema'
import type { ScreenOverrides } from '../engine/override-table.ts'
import { legacyPaintProps } from '../paint/element-paint.ts'
import type { DynamicRecord } from './animations.ts'
import { sameContent } from './same-content.ts'
import type { ScreenPlan } from './screen-plan.ts'

/** What project scripts have set on the elements of a screen, as it is drawn. */

type OverrideRecord = NonNullable<ReturnType<ScreenOverrides['get']>>

interface OverrideFlags {
  hidden: boolean
  disabled: boolean
  /** Absent where no script has set it. */
  blink?: boolean
}

const NO_FLAGS: OverrideFlags = { hidden: false, disabled: false }

/** These keys change the drawn box, and leave the element as it is. */
const UI_RENDER_KEYS: readonly string[] = ['visible', 'enabled', 'blink', 'x', 'y', 'w', 'h']

/** The properties of older projects that would be painted over a style or text that a script sets. */
const STYLE_LEGACY = new Map([
  ['style.fill', 'fill'],
  ['style.stroke', 'stroke'],
  ['style.strokeWidth', 'strokeWidth'],
  ['style.radius', 'radius'],
])
const TEXT_LEGACY = new Map([
  ['text.fontSize', ['size']],
  ['text.weight', ['weight']],
  ['text.align', ['align']],
  ['text.color', ['color', 'tone']],
])

export function applyUiOverride(
  element: ResolvedElement,
  record: OverrideRecord,
  { colors, textFor }: Pick<ScreenPlan, 'colors' | 'textFor'>,
): ResolvedElement {
  const { type } = element
  const values = Object.entries(record).filter(
    ([key]) => !UI_RENDER_KEYS.includes(key) && scriptableDef(type, key),
  )
  if (values.length === 0) return element
  const shown = translatedProps(applyTokens(Object.fromEntries(values), colors), textFor)
  const drawn = applyScriptValues(element, shown) as ResolvedElement

  const paintProps = legacyPaintProps(type)
  const replaced = values.flatMap(([key]) => {
    const paint = STYLE_LEGACY.get(key)
    const text = type === 'core.text' ? TEXT_LEGACY.get(key) : undefined
    return [...(text ?? []), ...(paint && paintProps.includes(paint) ? [paint] : [])]
  })
  if (!replaced.some((key) => Object.hasOwn(drawn.props, key))) return drawn
  const props = Object.entries(drawn.props).filter(([key]) => !replaced.includes(key))
  return { ...drawn, props: Object.fromEntries(props) }
}

/** The ids of everything around an element: "a" and "a/b" for "a/b/c". */
function enclosingIds(id: string): string[] {
  const names = id.split('/')
  return names.slice(1).map((_, index) => names.slice(0, index + 1).join('/'))
}

/**
 * The flags that scripts have set for an element. A hidden container hides all elements in it. Enabling and blinking
 * hold only for the element itself.
 */
export function uiFlags(id: string, overrides: ScreenOverrides): OverrideFlags {
  if (overrides.size === 0) return NO_FLAGS
  const own = overrides.get(id)
  const hidden =
    own?.visible === false || enclosingIds(id).some((outer) => overrides.get(outer)?.visible === false)
  const disabled = own?.enabled === false
  const blink = typeof own?.blink === 'boolean' ? own.blink : undefined
  if (!hidden && !disabled && blink === undefined) return NO_FLAGS
  return { hidden, disabled, ...(blink !== undefined && { blink }) }
}

/** Elements in screen coordinates, by id. */
type Places = ReadonlyMap<string, Pick<Box, 'x' | 'y'>>

/** The place and size that scripts give an element, in the coordinates of its parent. */
export function uiBox(
  element: Pick<ResolvedElement, 'id' | 'x' | 'y' | 'parent' | 'hotspot'>,
  places: Places,
  overrides: ScreenOverrides,
): Partial<Box> {
  if (overrides.size === 0) return {}
  const record = overrides.get(element.id)
  const box: Partial<Box> = {}
  for (const side of ['x', 'y', 'w', 'h'] as const) {
    const value = record?.[side]
    if (typeof value === 'number' && Number.isFinite(value)) box[side] = value
  }
  if (element.hotspot) {
    const { x, y } = carried(element.id, places, overrides)
    if (x !== 0) box.x = (box.x ?? element.x) + x
    if (y !== 0) box.y = (box.y ?? element.y) + y
  }
  const parent = element.parent === undefined ? undefined : places.get(element.parent)
  if (parent && box.x !== undefined) box.x -= parent.x
  if (parent && box.y !== undefined) box.y -= parent.y
  return box
}

/**
 * How far a click area moves with the elements around it. It is drawn outside of all containers, and so does not follow
 * them by itself.
 */
export function carried(id: string, places: Places, overrides: ScreenOverrides): Pick<Box, 'x' | 'y'> {
  const offset = { x: 0, y: 0 }
  for (const outer of enclosingIds(id)) {
    const place = places.get(outer)
    const record = overrides.get(outer)
    if (!place || !record) continue
    for (const axis of ['x', 'y'] as const) {
      const moved = record[axis]
      if (typeof moved === 'number' && Number.isFinite(moved)) offset[axis] += moved - place[axis]
    }
  }
  return offset
}

/** The box of an element. Where both have set something, animations count more than scripts. */
export function liveBox(element: Box, animated: DynamicRecord, set: Partial<Box>): Box {
  return {
    x: animated.x ?? set.x ?? element.x,
    y: animated.y ?? set.y ?? element.y,
    w: animated.w ?? set.w ?? element.w,
    h: animated.h ?? set.h ?? element.h,
  }
}

/**
 * Answers whether an element may look different, because its own overrides or those of an element around it have
 * changed.
 */
export function overrideChanges(before: ScreenOverrides, now: ScreenOverrides): (id: string) => boolean {
  const changed = new Set<string>()
  for (const id of new Set([...before.keys(), ...now.keys()])) {
    if (!sameContent(before.get(id), now.get(id))) changed.add(id)
  }
  if (changed.size === 0) return () => false
  return (id) => changed.has(id) || enclosingIds(id).some((outer) => changed.has(outer))
}
