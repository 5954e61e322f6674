import * as z from 'zod'
import { Action } from './actions.ts'
import { Animation, DriverConflictRecord, DriversSchema } from './animations.ts'
import { ElementStyle, Sides4, TextStyle } from './paint-and-text-style.ts'
import { Binding, ConfirmOverride } from './tags.ts'
import { id, limitedText, ParamDef, ParamValue, Permission, wholeNumber } from './vocabulary.ts'

/** The events of an element, each with the actions that it runs in order. */
export const ElementEvents = z.object({
  /** Clicked, tapped or activated by the keyboard. "momentary" actions here act on press and release instead. */
  click: z.array(Action).default([]),
  press: z.array(Action).optional(),
  release: z.array(Action).optional(),
  screenOpen: z.array(Action).optional(),
  screenClose: z.array(Action).optional(),
  /** A tag that the bindings or animation inputs read changes; the first value after opening does not count. */
  valueChange: z.array(Action).optional(),
})
export type ElementEvents = z.infer<typeof ElementEvents>

/** The event lists that an element may lack. */
export const EXTRA_EVENTS = ['press', 'release', 'screenOpen', 'screenClose', 'valueChange'] as const
export const EVENT_NAMES = ['click', ...EXTRA_EVENTS] as const

/** How an element follows when its parent's size changes. */
export const Constraints = z.object({
  h: z.enum(['left', 'right', 'center', 'stretch', 'scale']).default('left'),
  v: z.enum(['top', 'bottom', 'center', 'stretch', 'scale']).default('top'),
})
export type Constraints = z.infer<typeof Constraints>

export const AutoLayout = z.object({
  mode: z.enum(['row', 'column', 'grid']).default('row'),
  gap: z.number().min(0).default(8),
  /** Between grid rows and wrapped lines; absent: `gap`. */
  rowGap: z.number().min(0).optional(),
  padding: z.number().min(0).default(0),
  /** Replaces `padding`. */
  paddingSides: Sides4.optional(),
  wrap: z.boolean().default(false),
  columns: wholeNumber.min(1).max(24).default(2),
  /** Absent: "start". */
  justify: z.enum(['start', 'center', 'end', 'space-between']).optional(),
  align: z.enum(['start', 'center', 'end', 'stretch', 'baseline']).default('start'),
  /** Places the children in reverse order; the drawing order stays. */
  reverse: z.boolean().optional(),
})
export type AutoLayout = z.infer<typeof AutoLayout>

export const SizeMode = z.enum(['fixed', 'hug', 'fill'])
export type SizeMode = z.infer<typeof SizeMode>

/** Where the size comes from: the record (absent or "fixed"), the content, or the parent's free space. */
export const Sizing = z.object({
  h: SizeMode.optional(),
  v: SizeMode.optional(),
  minW: z.number().min(0).optional(),
  maxW: z.number().min(0).optional(),
  minH: z.number().min(0).optional(),
  maxH: z.number().min(0).optional(),
})
export type Sizing = z.infer<typeof Sizing>

const textScale = z.number().min(0.5).max(4).optional()

/** What an instance or a variant changes in one child of the master. */
export const ElementOverride = z.object({
  props: z.record(z.string(), z.unknown()).optional(),
  bindings: z.record(z.string(), Binding).optional(),
  hidden: z.boolean().optional(),
  style: ElementStyle.optional(),
  textScale,
})
export type ElementOverride = z.infer<typeof ElementOverride>

/** One widget, a container of further elements, or an instance of a component master. */
export interface Element {
  /** Unique within the screen or the master, nested children included. */
  id: string
  /** The widget type, "core.<name>". */
  type: string
  name?: string | undefined
  /** Pixels from the parent's top-left corner. */
  x: number
  y: number
  w: number
  h: number
  /** Degrees, clockwise, about the centre of the box. */
  rotation: number
  /** For the editor. */
  locked: boolean
  /** Left out, together with everything below it. */
  hidden: boolean
  props: Record<string, unknown>
  bindings: Record<string, Binding>
  drivers?: DriversSchema | undefined
  driverConflicts?: DriverConflictRecord[] | undefined
  animations: Animation[]
  events: ElementEvents
  /** What a user needs to operate the element, beyond the rights of each write. */
  permission?: Permission | undefined
  confirmOverride?: ConfirmOverride | undefined
  /** Of "core.group" and "core.frame", the last on top. */
  children?: Element[] | undefined
  /** The master of a "core.component". */
  component?: string | undefined
  /** Values of the master's inputs. */
  params?: Record<string, ParamValue> | undefined
  /** Changes to the master's children, by the child's id. */
  overrides?: Record<string, ElementOverride> | undefined
  /** The chosen value of each variant axis; an axis not named takes its first value. */
  variant?: Record<string, string> | undefined
  constraints?: Constraints | undefined
  layout?: AutoLayout | undefined
  style?: ElementStyle | undefined
  text?: TextStyle | undefined
  sizing?: Sizing | undefined
  flip?: { h?: boolean | undefined; v?: boolean | undefined } | undefined
  /** The size at which the content is laid out before it is scaled to the box; absent: no scaling. */
  contentScale?: { w: number; h: number } | undefined
  /** Multiplies every text of the widget, on top of the project's text scale. */
  textScale?: number | undefined
}

export const Element: z.ZodType<Element> = z.object({
  id,
  type: z.string().min(1),
  name: z.string().optional(),
  x: z.number(),
  y: z.number(),
  w: z.number().min(1),
  h: z.number().min(1),
  rotation: z.number().default(0),
  locked: z.boolean().default(false),
  hidden: z.boolean().default(false),
  props: z.record(z.string(), z.unknown()).default({}),
  bindings: z.record(z.string(), Binding).default({}),
  drivers: DriversSchema.optional(),
  driverConflicts: z.array(DriverConflictRecord).optional(),
  animations: z.array(Animation).default([]),
  events: ElementEvents.prefault({}),
  permission: Permission.optional(),
  confirmOverride: ConfirmOverride.optional(),
  get children() {
    return z.array(Element).optional()
  },
  component: id.optional(),
  params: z.record(z.string(), ParamValue).optional(),
  overrides: z.record(z.string(), ElementOverride).optional(),
  variant: z.record(z.string(), z.string()).optional(),
  constraints: Constraints.optional(),
  layout: AutoLayout.optional(),
  style: ElementStyle.optional(),
  text: TextStyle.optional(),
  sizing: Sizing.optional(),
  flip: z.object({ h: z.boolean().optional(), v: z.boolean().optional() }).optional(),
  contentScale: z.object({ w: z.number().positive(), h: z.number().positive() }).optional(),
  textScale,
})

const axisText = limitedText(1, 64)

/** A choice that a master offers, for example a state or a size. The first value is the default. */
export const ComponentVariantAxis = z.object({ name: axisText, values: z.array(axisText).min(1).max(32) })
export type ComponentVariantAxis = z.infer<typeof ComponentVariantAxis>

/** What changes for one combination of axis values; no values: the base look, which always applies. */
export const ComponentVariant = z.object({
  values: z.record(z.string(), z.string()).default({}),
  /** By the id of the master's child. */
  overrides: z.record(z.string(), ElementOverride).default({}),
})
export type ComponentVariant = z.infer<typeof ComponentVariant>

/** A component master. Instances scale its elements by their own size divided by its `width` and `height`. */
export const Component = z.object({
  id,
  name: z.string().min(1),
  description: z.string().optional(),
  /** The library folder in the editor. */
  folder: limitedText(1, 64).optional(),
  width: z.number().min(1),
  height: z.number().min(1),
  params: z.array(ParamDef).default([]),
  variantAxes: z.array(ComponentVariantAxis).optional(),
  variants: z.array(ComponentVariant).optional(),
  elements: z.array(Element).default([]),
})
export type Component = z.infer<typeof Component>
