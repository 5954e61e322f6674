import * as z from 'zod'

/**
 * How every record is read: unknown keys are dropped, absent keys take their defaults, and every violated rule
 * becomes one issue with the path that leads to it. A nested record that may be left out uses `.prefault({})`: it is
 * then what reading an empty record gives, made anew each time. Read records are shared by a whole process; nothing
 * changes one in place.
 */

/** Any JSON value, null included. The key that holds it may be absent as well. */
export const anyJson = z.unknown().optional()

/** A free text of limited length, counted in UTF-16 code units (the validator's own `max` counts whole characters). */
export function limitedText(min: number, max: number) {
  return z
    .string()
    .min(min)
    .refine((value) => value.length <= max, `Too big: expected string to have <=${max} characters`)
}

/** A text of a grammar: a wrong length is one issue, with the validator's wording, before any wrong character. */
function grammar(length: { min: number; max: number }, pattern: RegExp, message: string) {
  return z.string().min(length.min, { abort: true }).max(length.max, { abort: true }).regex(pattern, message)
}

/** The ids of records: connections, screens, components, classes, roles, scripts, assets ... */
export const id = grammar({ min: 1, max: 128 }, /^[A-Za-z0-9_.-]+$/, 'Use letters, digits, _ . -')

export const tagName = grammar(
  { min: 1, max: 200 },
  /^[A-Za-z0-9_][A-Za-z0-9_./\-[\]]*$/,
  'Tag names: letters, digits, _ . / - [ ]',
)

/** A reference to a tag, which may hold "{param}" and "${VARIABLE}" templates. */
export const tagRef = grammar(
  { min: 1, max: 240 },
  /^[A-Za-z0-9_{$[][A-Za-z0-9_./\-[\]{}$]*$/,
  'Tag reference: a tag name, optionally with {param} or ${VARIABLE}',
)

/** Names of variables, parameters, style tokens and query parameters. */
export const ident = grammar(
  { min: 1, max: 64 },
  /^[A-Za-z_][A-Za-z0-9_]*$/,
  'Use letters, digits and _ (not starting with a digit)',
)

export const stringId = grammar(
  { min: 1, max: 128 },
  /^[A-Za-z_][A-Za-z0-9_.-]*$/,
  'String ids: letters, digits, _ . - (not starting with a digit)',
)

/** A whole number that a 64-bit float holds exactly. */
export const wholeNumber = z.int()

export const ALL_PERMISSIONS = [
  'view',
  'operate',
  'ack',
  'shelve',
  'setpoint',
  'recipe.edit',
  'recipe.load',
  'report.run',
  'audit.view',
  'user.admin',
  'engineer',
] as const
export const Permission = z.enum(ALL_PERMISSIONS)
export type Permission = z.infer<typeof Permission>

export const DataType = z.enum(['bool', 'int16', 'uint16', 'int32', 'uint32', 'float32', 'float64', 'string'])
export type DataType = z.infer<typeof DataType>

/** What a tag of an integer type can hold. */
export const INTEGER_RANGES = {
  int16: [-32_768, 32_767],
  uint16: [0, 65_535],
  int32: [-2_147_483_648, 2_147_483_647],
  uint32: [0, 4_294_967_295],
} as const
export const FLOAT32_MAX = 3.4028234663852886e38

export function isIntegerType(dataType: DataType): dataType is keyof typeof INTEGER_RANGES {
  return Object.hasOwn(INTEGER_RANGES, dataType)
}

/** What a parameter or a variable may hold. */
export const ParamValue = z.union([z.string(), z.number(), z.boolean()])
export type ParamValue = z.infer<typeof ParamValue>

/** One input of a component master or of a popup screen. */
export const ParamDef = z.object({
  name: ident,
  type: z.enum(['number', 'string', 'bool', 'tag']).default('string'),
  default: ParamValue.optional(),
  description: z.string().optional(),
})
export type ParamDef = z.infer<typeof ParamDef>

/** A project variable, whose value a station's site file may set. Texts and settings refer to it as "${NAME}". */
export const Variable = z.object({
  name: ident,
  type: z.enum(['string', 'number', 'bool']).default('string'),
  default: ParamValue.optional(),
  description: z.string().optional(),
  /** A site file must provide a value. */
  required: z.boolean().default(false),
  min: z.number().optional(),
  max: z.number().optional(),
})
export type Variable = z.infer<typeof Variable>
