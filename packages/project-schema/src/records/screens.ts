import * as z from 'zod'
import { Element } from './elements.ts'
import { ColorValue, Paint } from './paint-and-text-style.ts'
import { id, ParamDef, Permission, wholeNumber } from './vocabulary.ts'

/** Pixels. */
export const ScreenSize = wholeNumber.min(16).max(16_384)

/**
 * How a screen meets its window: "fit" whole inside it, "fill" covering it, "stretch" to both sides, "scroll" along an
 * axis, "none" taking the window's size while the elements follow their constraints.
 */
export const ScaleMode = z.enum(['fit', 'fill', 'stretch', 'scroll', 'none'])
export type ScaleMode = z.infer<typeof ScaleMode>

/** From top-left to bottom-right; "c" is the centre. */
export const Anchor = z.enum(['tl', 't', 'tr', 'l', 'c', 'r', 'bl', 'b', 'br'])
export type Anchor = z.infer<typeof Anchor>

export const ScrollOptions = z.object({
  axis: z.enum(['both', 'vertical', 'horizontal']).default('vertical'),
  /** With a single axis, the screen fills the window across it. */
  fitCross: z.boolean().default(true),
})
export type ScrollOptions = z.infer<typeof ScrollOptions>

export const PopupOptions = z.object({
  /** "modal" blocks the screen behind, "floating" leaves it usable. */
  mode: z.enum(['modal', 'floating']).default('modal'),
  /** Absent: the screen's name. */
  title: z.string().optional(),
  closeOnBackdrop: z.boolean().default(true),
  /** "system" draws the runtime's own title bar. */
  chrome: z.enum(['system', 'none']).default('none'),
  size: z.enum(['content', 'screen']).optional(),
})
export type PopupOptions = z.infer<typeof PopupOptions>

export function popupChrome(popup: Partial<PopupOptions> | undefined): PopupOptions['chrome'] {
  return popup?.chrome ?? 'none'
}

export const LayoutFrame = z.object({
  x: z.number(),
  y: z.number(),
  w: z.number().min(1),
  h: z.number().min(1),
  /** Replaces the element's own. */
  hidden: z.boolean().optional(),
})
export type LayoutFrame = z.infer<typeof LayoutFrame>

/** The displays that a layout variant is for. */
export const LayoutMatch = z.object({
  minW: z.number().min(0).optional(),
  maxW: z.number().min(0).optional(),
  minH: z.number().min(0).optional(),
  maxH: z.number().min(0).optional(),
  /** Width divided by height. */
  minAspect: z.number().positive().optional(),
  maxAspect: z.number().positive().optional(),
  orientation: z.enum(['landscape', 'portrait']).optional(),
  /** A higher one wins over a better match of size; absent: 0. */
  priority: wholeNumber.optional(),
})
export type LayoutMatch = z.infer<typeof LayoutMatch>

/** The layout of a screen for other displays. */
export const LayoutVariant = z.object({
  id,
  name: z.string().min(1),
  width: ScreenSize,
  height: ScreenSize,
  /** New boxes of top-level elements, by element id; the others follow their constraints. */
  frames: z.record(z.string(), LayoutFrame).default({}),
  match: LayoutMatch.optional(),
  scaleMode: ScaleMode.optional(),
})
export type LayoutVariant = z.infer<typeof LayoutVariant>

export const Screen = z.object({
  id,
  name: z.string().min(1),
  /** From 1, overview, to 4, diagnostics. */
  level: wholeNumber.min(1).max(4).default(1),
  parentId: id.optional(),
  width: ScreenSize.default(1600),
  height: ScreenSize.default(900),
  /** Drawn only when `fills` holds no visible paint. */
  background: z.string().optional(),
  fills: z.array(Paint).optional(),
  elements: z.array(Element).default([]),
  /** "popup" opens over the current screen; "layout" wraps normal screens in its screen slots. */
  kind: z.enum(['screen', 'popup', 'layout']).default('screen'),
  /** The layout screen around this one; absent: the project's default. */
  layoutId: id.optional(),
  /** What a user needs to open the screen; absent: "view". */
  permission: Permission.optional(),
  /** Sessions whose roles do not cover this plant area never receive the screen. */
  area: z.string().optional(),
  popup: PopupOptions.optional(),
  /** Inputs of a popup. */
  params: z.array(ParamDef).default([]),
  scaleMode: ScaleMode.default('fit'),
  anchor: Anchor.optional(),
  /** The colour of the spare space in "fit". */
  letterbox: ColorValue.optional(),
  scroll: ScrollOptions.optional(),
  layouts: z.array(LayoutVariant).default([]),
  /** Rulers of the editor. */
  guides: z.array(z.object({ axis: z.enum(['x', 'y']), pos: z.number() })).default([]),
})
export type Screen = z.infer<typeof Screen>
