import * as z from 'zod'
import { DataType, id, ident, limitedText, ParamValue, tagName, wholeNumber } from './vocabulary.ts'

export interface TypeDefField {
  name: string
  kind: 'scalar' | 'enum' | 'struct'
  dataType?: DataType | undefined
  /** A simple type in place of `dataType`. */
  scalar?: 'bool' | 'number' | 'string' | undefined
  /** The values of an "enum" field. */
  enumValues?: string[] | undefined
  /** The children of a "struct" field. */
  fields?: TypeDefField[] | undefined
  access: 'R' | 'RW'
  description?: string | undefined
  units?: string | undefined
  decimals?: number | undefined
  initial?: ParamValue | undefined
  /** Register offset within an instance. */
  offset?: number | undefined
  /** A fixed address. */
  address?: string | undefined
}

export const TypeDefField: z.ZodType<TypeDefField> = z.object({
  name: ident,
  kind: z.enum(['scalar', 'enum', 'struct']).default('scalar'),
  dataType: DataType.optional(),
  scalar: z.enum(['bool', 'number', 'string']).optional(),
  enumValues: z.array(z.string().min(1)).optional(),
  get fields() {
    return z.array(TypeDefField).optional()
  },
  access: z.enum(['R', 'RW']).default('R'),
  description: z.string().optional(),
  units: z.string().optional(),
  decimals: wholeNumber.min(0).max(10).optional(),
  initial: ParamValue.optional(),
  offset: wholeNumber.min(0).max(65_535).optional(),
  address: limitedText(1, 240).optional(),
})

/** A user data type, from which the editor generates groups of tags. */
export const TypeDef = z.object({
  id,
  name: limitedText(1, 128),
  description: z.string().optional(),
  fields: z.array(TypeDefField).check(z.minLength(1)),
  /** Registers between consecutive instances of a series. */
  stride: wholeNumber.min(0).max(65_535).optional(),
})
export type TypeDef = z.infer<typeof TypeDef>

/** One instance of a data type: its tags are ordinary project tags whose names begin with the prefix. */
export const TypeInstance = z.object({
  id,
  typeDefId: id,
  prefix: tagName,
  description: z.string().optional(),
  /** The connection of its device tags; absent: memory tags. */
  connectionId: id.optional(),
  /** A number, or "unit:address". */
  baseAddress: limitedText(1, 80).optional(),
  /** The position in a series, from 0. */
  index: wholeNumber.min(0).max(10_000).optional(),
  /** From a field path to the field's address. */
  addressOverrides: z.record(limitedText(1, 200), limitedText(1, 240)).optional(),
})
export type TypeInstance = z.infer<typeof TypeInstance>
