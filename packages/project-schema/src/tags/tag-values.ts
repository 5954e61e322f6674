import { messageOf, numberFromText, roundHalfUp } from '@zelmora/basics'
import type { Tag } from '../records/tags.ts'
import {
  type DataType,
  FLOAT32_MAX,
  INTEGER_RANGES,
  isIntegerType,
  type ParamValue,
} from '../records/vocabulary.ts'

/** So many characters of a refused value are quoted in an error. */
const LONGEST_QUOTE = 200

/** The value in the tag's data type, null for none. Throws a text for the operator when it does not fit. */
export function coerce(tag: Pick<Tag, 'dataType' | 'scaling'>, value: unknown): ParamValue | null {
  if (value === null || value === undefined) return null
  if (tag.dataType === 'string') return String(value)
  if (tag.dataType === 'bool') {
    if (typeof value === 'string') return value === 'true' || value === '1'
    return Boolean(value)
  }
  if (typeof value === 'string' && value.trim() === '') return null

  const number = toNumber(value)
  if (!isIntegerType(tag.dataType)) {
    checkRange(tag.dataType, number)
    return number
  }
  // With scaling, the range is that of the device's value. It is checked after scaling.
  if (tag.scaling) return number
  const rounded = roundHalfUp(number)
  checkRange(tag.dataType, rounded)
  return rounded
}

function toNumber(value: unknown): number {
  const number = typeof value === 'string' ? numberFromText(value) : Number(value)
  if (number === undefined || !Number.isFinite(number)) {
    throw new RangeError(`"${String(value).slice(0, LONGEST_QUOTE)}" is not a number`)
  }
  return number
}

/** The value of a memory tag that nobody has written yet. Throws when its `initial` does not fit. */
export function startValueOf(tag: Pick<Tag, 'name' | 'dataType' | 'scaling' | 'source'>): ParamValue | null {
  const { name, dataType, source } = tag
  if (source.type === 'memory' && source.initial !== undefined) {
    try {
      return coerce(tag, source.initial)
    } catch (error) {
      throw new RangeError(`The first value of ${name} does not fit: ${messageOf(error)}`)
    }
  }
  if (dataType === 'bool') return false
  return dataType === 'string' ? '' : 0
}

/** Throws when the data type does not hold the number. */
export function checkRange(dataType: DataType, value: number, label = 'value'): void {
  if (!Number.isFinite(value)) throw new RangeError(`${label} ${value} is not a finite number`)
  if (isIntegerType(dataType)) {
    const [low, high] = INTEGER_RANGES[dataType]
    if (value < low || value > high) {
      throw new RangeError(`${label} ${value} is outside the ${dataType} range ${low}..${high}`)
    }
  }
  if (dataType === 'float32' && Math.abs(value) > FLOAT32_MAX) {
    throw new RangeError(`${label} ${value} is outside the float32 range`)
  }
}
