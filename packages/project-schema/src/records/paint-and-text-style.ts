import * as z from 'zod'
import { id, ident, limitedText, wholeNumber } from './vocabulary.ts'

/** A colour as style sheets write it, or "token:<name>" for a colour token. */
export const ColorValue = limitedText(1, 200)
export type ColorValue = z.infer<typeof ColorValue>

/** Padding and stroke widths: top, right, bottom, left. Radii: top-left, top-right, bottom-right, bottom-left. */
const side = z.number().min(0)
export const Sides4 = z.tuple([side, side, side, side])
export type Sides4 = z.infer<typeof Sides4>

const fraction = z.number().min(0).max(1)

export const SolidPaint = z.object({
  type: z.literal('solid'),
  color: ColorValue,
  opacity: fraction.default(1),
  visible: z.boolean().default(true),
})
export type SolidPaint = z.infer<typeof SolidPaint>

export const GradientStop = z.object({ pos: fraction, color: ColorValue })
export type GradientStop = z.infer<typeof GradientStop>

export const GradientPaint = z.object({
  type: z.enum(['linear', 'radial', 'angular']),
  stops: z.array(GradientStop).check(z.minLength(2)),
  /** Degrees, clockwise from "bottom to top"; the start angle of an angular gradient. */
  angle: z.number().default(90),
  /** Fractions of the box's width and height. */
  center: z.tuple([z.number(), z.number()]).default([0.5, 0.5]),
  opacity: fraction.default(1),
  visible: z.boolean().default(true),
})
export type GradientPaint = z.infer<typeof GradientPaint>

export const ImagePaint = z.object({
  type: z.literal('image'),
  assetId: id,
  fit: z.enum(['fill', 'fit', 'crop', 'tile']).default('fill'),
  /** The width of a tile as a multiple of the box width. */
  scale: z.number().positive().default(1),
  opacity: fraction.default(1),
  visible: z.boolean().default(true),
})
export type ImagePaint = z.infer<typeof ImagePaint>

export const Paint = z.discriminatedUnion('type', [SolidPaint, GradientPaint, ImagePaint])
export type Paint = z.infer<typeof Paint>

export function solidPaint(color: string): Paint {
  return { type: 'solid', color, opacity: 1, visible: true }
}

export const ShadowEffect = z.object({
  type: z.enum(['dropShadow', 'innerShadow']),
  x: z.number().default(0),
  y: z.number().default(2),
  blur: z.number().min(0).default(8),
  spread: z.number().default(0),
  color: ColorValue.default('#0000001f'),
  visible: z.boolean().default(true),
})
export type ShadowEffect = z.infer<typeof ShadowEffect>

export const BlurEffect = z.object({
  type: z.enum(['layerBlur', 'backgroundBlur']),
  radius: z.number().min(0).max(250).default(8),
  visible: z.boolean().default(true),
})
export type BlurEffect = z.infer<typeof BlurEffect>

export const Effect = z.discriminatedUnion('type', [ShadowEffect, BlurEffect])
export type Effect = z.infer<typeof Effect>

export const BlendMode = z.enum([
  'normal',
  'multiply',
  'screen',
  'overlay',
  'darken',
  'lighten',
  'color-dodge',
  'color-burn',
  'hard-light',
  'soft-light',
  'difference',
  'exclusion',
  'hue',
  'saturation',
  'color',
  'luminosity',
])
export type BlendMode = z.infer<typeof BlendMode>

/** The look of an element's box. */
export const ElementStyle = z.object({
  /** The first at the bottom, the last on top. */
  fills: z.array(Paint).optional(),
  /** Each paint is a ring of its own. */
  strokes: z.array(Paint).optional(),
  /** Absent: 1 on every side. */
  strokeWidth: z.union([side, Sides4]).optional(),
  strokePosition: z.enum(['inside', 'center', 'outside']).optional(),
  /** Lengths of dashes and gaps in turn; all zeros draw a solid ring. */
  strokeDash: z.array(z.number().min(0)).max(8).optional(),
  strokeCap: z.enum(['butt', 'round', 'square']).optional(),
  strokeJoin: z.enum(['miter', 'round', 'bevel']).optional(),
  radius: z.union([side, Sides4]).optional(),
  /** Corner smoothing, drawn as plain radii. */
  smoothing: fraction.optional(),
  opacity: fraction.optional(),
  blend: BlendMode.optional(),
  effects: z.array(Effect).optional(),
  /** Cut the content to the box and its corners. */
  clip: z.boolean().optional(),
  /** Links to style tokens, whose values replace the element's own. */
  refs: z
    .object({
      fill: ident.optional(),
      stroke: ident.optional(),
      effects: ident.optional(),
      radius: ident.optional(),
    })
    .optional(),
})
export type ElementStyle = z.infer<typeof ElementStyle>

export const LineHeight = z.union([
  z.literal('auto'),
  z.object({ unit: z.enum(['px', '%']), value: z.number().positive() }),
])
export type LineHeight = z.infer<typeof LineHeight>

export const TextStyle = z.object({
  fontFamily: limitedText(1, 200).optional(),
  fontWeight: wholeNumber.min(100).max(900).optional(),
  fontSize: z.number().min(4).max(512).optional(),
  fontStyle: z.enum(['normal', 'italic']).optional(),
  lineHeight: LineHeight.optional(),
  letterSpacing: z.object({ unit: z.enum(['px', '%']), value: z.number() }).optional(),
  align: z.enum(['left', 'center', 'right', 'justify']).optional(),
  valign: z.enum(['top', 'middle', 'bottom']).optional(),
  case: z.enum(['none', 'upper', 'lower', 'title']).optional(),
  decoration: z.enum(['none', 'underline', 'strike']).optional(),
  fill: Paint.optional(),
  /** Cut a text that does not fit with an ellipsis. */
  truncate: z.boolean().optional(),
  maxLines: wholeNumber.min(1).optional(),
  /** A text-style token: the base over which every other key of this record wins. */
  ref: ident.optional(),
})
export type TextStyle = z.infer<typeof TextStyle>
