import * as z from 'zod'
import { RecipeStore } from './databases.ts'
import { id, tagName, wholeNumber } from './vocabulary.ts'

export const ScriptTrigger = z.discriminatedUnion('type', [
  /** Once after every project load. */
  z.object({ type: z.literal('startup') }),
  z.object({ type: z.literal('interval'), ms: wholeNumber.min(100) }),
  z.object({ type: z.literal('tagChange'), tags: z.array(tagName).check(z.minLength(1)) }),
  /** Started by a "script" action or a Loop-In. */
  z.object({ type: z.literal('action') }),
])
export type ScriptTrigger = z.infer<typeof ScriptTrigger>

export const Script = z.object({
  id,
  name: z.string(),
  enabled: z.boolean().default(true),
  trigger: ScriptTrigger,
  code: z.string(),
  /** Longest time of one run. */
  timeoutMs: wholeNumber.min(10).max(10_000).default(200),
  /** MiB. */
  memoryLimitMb: wholeNumber.min(1).max(256).default(16),
})
export type Script = z.infer<typeof Script>

export const RecipeField = z.object({
  /** The key of the field's value in records, and in the columns of a database. */
  id,
  tag: tagName,
  label: z.string(),
  min: z.number().optional(),
  max: z.number().optional(),
})
export type RecipeField = z.infer<typeof RecipeField>

export const RecipeType = z.object({
  id,
  name: z.string(),
  fields: z.array(RecipeField).check(z.minLength(1)),
  /** Recipes that the project brings, their values by field id. Empty when `store` is set. */
  records: z.array(z.object({ name: z.string(), values: z.record(z.string(), z.number()) })).default([]),
  /** Whether the tags are read back after a load, and compared with the recipe. */
  verifyReadback: z.boolean().default(true),
  /** Where recipes are kept in a project database. Absent when the station itself keeps them. */
  store: RecipeStore.optional(),
})
export type RecipeType = z.infer<typeof RecipeType>

export const ReportBlock = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('tagStats'),
    title: z.string().default('Process values'),
    tags: z.array(tagName),
  }),
  z.object({ type: z.literal('alarmSummary'), title: z.string().default('Alarms') }),
  z.object({
    type: z.literal('auditExtract'),
    title: z.string().default('Audit trail'),
    /** Rows. */
    limit: wholeNumber.default(50),
  }),
])
export type ReportBlock = z.infer<typeof ReportBlock>

export const ReportDef = z.object({
  id,
  name: z.string(),
  /** The first four end now; the others are calendar spans in the station's time zone. */
  period: z
    .enum(['lastHour', 'last24h', 'last7d', 'last30d', 'today', 'yesterday', 'shift', 'lastShift'])
    .default('last24h'),
  /** Hours of the station's local time; absent: 6, 14 and 22. */
  shiftStarts: z.array(wholeNumber.min(0).max(23)).check(z.minLength(1)).optional(),
  blocks: z.array(ReportBlock).check(z.minLength(1)),
})
export type ReportDef = z.infer<typeof ReportDef>

export const REPORT_PERIOD_LABELS: Record<ReportDef['period'], string> = {
  lastHour: 'Last hour',
  last24h: 'Last 24 hours',
  last7d: 'Last 7 days',
  last30d: 'Last 30 days',
  today: 'Today (since midnight)',
  yesterday: 'Yesterday (calendar day)',
  shift: 'Current shift',
  lastShift: 'Last completed shift',
}
