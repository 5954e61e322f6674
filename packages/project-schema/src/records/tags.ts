import * as z from 'zod'
import { Action } from './actions.ts'
import { DataType, id, limitedText, ParamValue, tagName, tagRef, wholeNumber } from './vocabulary.ts'

export const AlarmKind = z.enum(['alarm', 'warning', 'info'])
export type AlarmKind = z.infer<typeof AlarmKind>

/** The webhook that an alarm class calls when one of its alarms becomes active. */
export const AlarmNotify = z.object({
  enabled: z.boolean().optional(),
  /** Absent or empty while enabled: a dry run that only writes a log line. */
  webhookUrl: z.string().optional(),
  headers: z.record(z.string(), z.string()).optional(),
  /** The body, with placeholders such as "{{message}}"; absent or empty: the default JSON body. */
  payloadTemplate: z.string().optional(),
})
export type AlarmNotify = z.infer<typeof AlarmNotify>

export const AlarmClass = z.object({
  id,
  name: z.string(),
  kind: AlarmKind,
  /** 1 is the highest. */
  priority: wholeNumber.min(1).max(9),
  color: z.string(),
  /** Tells the class apart without colour. */
  shape: z.enum(['diamond', 'triangle', 'square', 'circle', 'hexagon']).default('diamond'),
  /** When false, an alarm of the class counts as acknowledged as soon as it becomes active. */
  requireAck: z.boolean().default(true),
  notify: AlarmNotify.optional(),
})
export type AlarmClass = z.infer<typeof AlarmClass>

/** One alarm of a tag. */
export const AlarmDef = z.object({
  id,
  type: z.enum(['HIHI', 'HI', 'LO', 'LOLO', 'digital', 'quality']),
  /** Absent: 0. */
  limit: z.number().optional(),
  /** The value at which a "digital" alarm is active; absent: true. */
  alarmState: z.boolean().optional(),
  deadband: z.number().min(0).default(0),
  /** How long the condition must hold before the alarm becomes active. */
  onDelayMs: wholeNumber.min(0).default(0),
  /** How long the condition must be gone before the alarm returns to normal. */
  offDelayMs: wholeNumber.min(0).default(0),
  classId: id,
  message: z.string().min(1),
  cause: z.string().optional(),
  consequence: z.string().optional(),
  /** What the operator should do, in words. */
  action: z.string().optional(),
  /** Runs when the operator activates the alarm's row in an alarm list. */
  loopIn: Action.optional(),
  /** An expression; the alarm is suppressed while it is true. */
  suppressWhen: z.string().optional(),
  area: z.string().optional(),
  enabled: z.boolean().default(true),
})
export type AlarmDef = z.infer<typeof AlarmDef>

/** How an operator write is confirmed. */
export const ConfirmMode = z.enum(['none', 'afterEntry', 'onRelease'])
export type ConfirmMode = z.infer<typeof ConfirmMode>

/** The risk of writing a tag. Operators never write a "monitor" tag. */
export const RiskClass = z.enum(['monitor', 'routine', 'critical', 'maintained'])
export type RiskClass = z.infer<typeof RiskClass>

/** An element's choice for its writes; "inherit" takes the tag's own mode. */
export const ConfirmOverride = z.enum(['inherit', 'none', 'afterEntry', 'onRelease'])
export type ConfirmOverride = z.infer<typeof ConfirmOverride>

export const TagSource = z.discriminatedUnion('type', [
  /** `initial` is the value while there is no earlier good one. */
  z.object({ type: z.literal('memory'), initial: ParamValue.optional() }),
  /** `address` is in the grammar of the connection's driver. */
  z.object({ type: z.literal('device'), connectionId: id, address: z.string().min(1) }),
  z.object({ type: z.literal('expression'), expr: z.string().min(1) }),
])
export type TagSource = z.infer<typeof TagSource>

/** Linear scaling between the device's raw value and engineering units. */
export const Scaling = z.object({
  rawMin: z.number(),
  rawMax: z.number(),
  euMin: z.number(),
  euMax: z.number(),
  /** Hold read values within the engineering limits, and refuse writes outside them. */
  clamp: z.boolean().default(false),
})
export type Scaling = z.infer<typeof Scaling>

/** The label of one value of an integer tag. */
export const TagState = z.object({ value: wholeNumber, label: limitedText(1, 64) })
export type TagState = z.infer<typeof TagState>

export const TagHistorian = z.object({
  enabled: z.boolean().default(false),
  /** A sample this close to the last stored one of the same quality is not stored. */
  deadband: z.number().min(0).default(0),
  /** A sample is stored at least this often, even without change; 0: no heartbeat. */
  heartbeatMs: wholeNumber.min(0).default(60_000),
  retentionDays: wholeNumber.min(1).default(365),
})
export type TagHistorian = z.infer<typeof TagHistorian>

export const Tag = z.object({
  name: tagName,
  /** An identity that survives renames. */
  uid: limitedText(1, 64).optional(),
  description: z.string().optional(),
  dataType: DataType,
  source: TagSource,
  access: z.enum(['R', 'RW']).default('R'),
  units: z.string().optional(),
  decimals: wholeNumber.min(0).max(10).default(1),
  scaling: Scaling.optional(),
  /** A number that differs from the last by at most this counts as unchanged. */
  deadband: z.number().min(0).default(0),
  /** Limits of every write, in engineering units. */
  min: z.number().optional(),
  max: z.number().optional(),
  /** The older form of `confirmMode`: true counts as "afterEntry" where that is absent. */
  confirmWrite: z.boolean().default(false),
  riskClass: RiskClass.optional(),
  confirmMode: ConfirmMode.optional(),
  /** Only sessions whose roles cover this plant area write the tag; absent or empty: every session. */
  area: z.string().optional(),
  historian: TagHistorian.prefault({}),
  alarms: z.array(AlarmDef).default([]),
  states: z.array(TagState).max(64).optional(),
})
export type Tag = z.infer<typeof Tag>

/** Where an element property, an animation or a channel driver takes its live value from. A valid `tag` wins over an `expr` beside it. */
export const Binding = z.union([z.object({ tag: tagRef }), z.object({ expr: z.string().min(1) })])
export type Binding = z.infer<typeof Binding>
