import { numberFromText, shortFloat } from '@zelmora/basics'
import type { DriverValue, TagValue } from '@zelmora/plugin-api'
import { FLOAT32_MAX, INTEGER_RANGES, type DataType as TagType } from '@zelmora/project-schema'
import {
  coerceLocalizedText,
  DataType,
  type DataValue,
  LocalizedText,
  VariantArrayType,
  type VariantOptions,
} from 'node-opcua-client'

/** How a tag is written to a node that does not tell its own type. */
export const UA_TYPE: Record<TagType, DataType> = {
  bool: DataType.Boolean,
  int16: DataType.Int16,
  uint16: DataType.UInt16,
  int32: DataType.Int32,
  uint32: DataType.UInt32,
  float32: DataType.Float,
  float64: DataType.Double,
  string: DataType.String,
}

/** Hints for engineers who browse. */
const UA_BROWSE_TYPE: ReadonlyMap<number, string> = new Map([
  [DataType.Boolean, 'bool'],
  [DataType.Int16, 'int16'],
  [DataType.Int32, 'int32'],
  [DataType.Float, 'float'],
  [DataType.Double, 'float'],
  [DataType.String, 'string'],
])

type Range = readonly [min: bigint | number, max: bigint | number]

const RANGES: ReadonlyMap<DataType, Range> = new Map<DataType, Range>([
  [DataType.SByte, [-128, 127]],
  [DataType.Byte, [0, 255]],
  [DataType.Int16, INTEGER_RANGES.int16],
  [DataType.UInt16, INTEGER_RANGES.uint16],
  [DataType.Int32, INTEGER_RANGES.int32],
  [DataType.UInt32, INTEGER_RANGES.uint32],
  [DataType.Int64, [-(2n ** 63n), 2n ** 63n - 1n]],
  [DataType.UInt64, [0, 2n ** 64n - 1n]],
  [DataType.Float, [-FLOAT32_MAX, FLOAT32_MAX]],
])

const NUMBER_TYPES: ReadonlySet<DataType> = new Set([...RANGES.keys(), DataType.Double, DataType.DateTime])

const BOOLEAN_TEXTS: ReadonlyMap<string, boolean> = new Map([
  ['true', true],
  ['1', true],
  ['false', false],
  ['0', false],
])

/** What a tag shows of a node. */
export function tagValue(id: string, { sourceTimestamp, statusCode, value }: DataValue): DriverValue {
  const ts = sourceTimestamp?.getTime() ?? Date.now()
  if (!statusCode || statusCode.isBad()) return withoutValue(id, ts, statusCode?.name)
  const v = convertValue(value?.value, value?.dataType)
  // Some meters send such a number for "no measurement".
  if (typeof v === 'number' && !Number.isFinite(v)) return withoutValue(id, ts, 'NotANumber')
  return statusCode.isGoodish()
    ? { id, v, q: 'good', ts }
    : { id, v, q: 'uncertain', ts, sub: statusCode.name }
}

/** What a tag shows of a node without a value. One that only takes writes has none yet: operators may write to it. */
export function withoutValue(id: string, ts: number, reason?: string): DriverValue {
  const q = reason === 'BadNotReadable' ? 'uncertain' : 'bad'
  return { id, v: null, q, ts, ...(reason && { sub: reason }) }
}

/** A 64-bit integer comes as its high and low half, both without a sign. */
export function convertValue(value: unknown, dataType?: DataType): TagValue {
  if (value === null || value === undefined) return null
  if (typeof value === 'number' && dataType === DataType.Float) return shortFloat(value)
  if (typeof value === 'number' || typeof value === 'boolean' || typeof value === 'string') return value
  if (typeof value === 'bigint') return Number(value)
  if (value instanceof Date) return value.getTime()
  if (value instanceof LocalizedText) return value.text ?? ''
  if (Array.isArray(value) && value.length === 2 && value.every((part) => typeof part === 'number')) {
    const [high, low] = value as [number, number]
    return (dataType === DataType.Int64 ? high | 0 : high) * 2 ** 32 + low
  }
  return String(value)
}

/** The value as a node of this type takes it. Fails rather than write another one than was asked for. */
export function nodeValue(value: unknown, dataType: DataType): VariantOptions {
  if (dataType === DataType.Boolean) return { dataType, value: booleanOf(value) }
  if (dataType === DataType.String) return { dataType, value: String(value) }
  if (dataType === DataType.LocalizedText) return { dataType, value: coerceLocalizedText(String(value)) }
  if (!NUMBER_TYPES.has(dataType)) {
    throw new Error(`Refusing to write ${value}: values of the type ${DataType[dataType]} cannot be written`)
  }
  const number = typeof value === 'string' ? numberFromText(value) : Number(value)
  if (number === undefined || !Number.isFinite(number))
    throw new Error(`Refusing to write ${value}: not a finite number`)
  if (dataType === DataType.DateTime) return { dataType, value: new Date(number) }
  const range = RANGES.get(dataType)
  if (!range) return { dataType, value: number }
  // A half is rounded up, also below zero.
  const written = dataType === DataType.Float ? number : Math.round(number)
  if (written < range[0] || written > range[1]) {
    throw new Error(`Refusing to write ${value}: outside ${range[0]}..${range[1]}`)
  }
  if (dataType !== DataType.Int64 && dataType !== DataType.UInt64) return { dataType, value: written }
  // Such a number is the nearest one to what was typed, and may be another one.
  if (!Number.isSafeInteger(written)) throw new Error(`Refusing to write ${value}: too many digits`)
  const bits = BigInt.asUintN(64, BigInt(written))
  const halves = [Number(bits >> 32n), Number(bits & 0xffff_ffffn)]
  return { dataType, arrayType: VariantArrayType.Scalar, value: halves }
}

function booleanOf(value: unknown): boolean {
  if (typeof value !== 'string') return Boolean(value)
  const known = BOOLEAN_TEXTS.get(value.trim().toLowerCase())
  if (known === undefined) throw new Error(`Refusing to write "${value}": neither true nor false`)
  return known
}

/** The tag type that fits a node of this data type, where it is plain. */
export function zelmoraTypeFromUa(nodeId: unknown): string | undefined {
  const text = typeof nodeId === 'number' ? `i=${nodeId}` : String(nodeId)
  const number = /^(?:ns=0;)?i=(\d+)$/.exec(text.trim())?.[1]
  return number === undefined ? undefined : UA_BROWSE_TYPE.get(Number(number))
}
