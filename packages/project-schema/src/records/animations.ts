import * as z from 'zod'
import { Binding } from './tags.ts'
import { anyJson, limitedText, tagRef } from './vocabulary.ts'

export const AnimationKind = z.enum([
  'color',
  'fill',
  'stroke',
  'x',
  'y',
  'w',
  'h',
  'rotation',
  'text',
  'visibility',
  'opacity',
  'blink',
])
export type AnimationKind = z.infer<typeof AnimationKind>

export const AnimInput = Binding
export type AnimInput = Binding

export const AnimationRange = z.object({
  min: z.number().optional(),
  max: z.number().optional(),
  value: anyJson,
})
export type AnimationRange = z.infer<typeof AnimationRange>

export const AnimationState = z.object({ match: anyJson, value: anyJson })
export type AnimationState = z.infer<typeof AnimationState>

const animationId = limitedText(1, 128)

/** A live change of one property. Of several animations of one kind on an element, the last one counts. */
export const Animation = z.object({
  id: animationId,
  kind: AnimationKind,
  input: AnimInput,
  ranges: z.array(AnimationRange).optional(),
  /** Used in place of the ranges when there are any. */
  states: z.array(AnimationState).optional(),
})
export type Animation = z.infer<typeof Animation>

export const DriverChannels = z.enum(['visible', 'enabled', 'blink', 'accent'])
export type DriverChannel = z.infer<typeof DriverChannels>

export const DriverInput = AnimInput
export type DriverInput = AnimInput

/** With a bound the row is a range, without one it is a state. */
export const DriverListRow = z.object({
  match: anyJson,
  min: z.number().optional(),
  max: z.number().optional(),
  value: anyJson,
})
export type DriverListRow = z.infer<typeof DriverListRow>

export const ChannelDriver = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('always') }),
  z.object({ kind: z.literal('tag'), tag: tagRef }),
  z.object({ kind: z.literal('expression'), expr: z.string().min(1) }),
  z.object({
    kind: z.literal('list'),
    input: DriverInput,
    rows: z.array(DriverListRow).check(z.minLength(1)),
  }),
  z.object({ kind: z.literal('flash'), input: DriverInput.optional() }),
])
export type ChannelDriver = z.infer<typeof ChannelDriver>

/** At most one driver for each behaviour channel of an element. A key that names no channel is refused. */
export const DriversSchema = z.strictObject({
  visible: ChannelDriver.optional(),
  enabled: ChannelDriver.optional(),
  blink: ChannelDriver.optional(),
  accent: ChannelDriver.optional(),
})
export type DriversSchema = z.infer<typeof DriversSchema>

/** A binding that was dropped because an animation drives its channel. */
export const DriverConflictRecord = z.object({
  channel: DriverChannels,
  dropped: DriverInput,
  animationId,
})
export type DriverConflictRecord = z.infer<typeof DriverConflictRecord>
