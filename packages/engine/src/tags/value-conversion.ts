import type { TagValue } from '@zelmora/plugin-api'
import {
  clamp,
  type DataType,
  FLOAT32_MAX,
  INTEGER_RANGES,
  isIntegerType,
  numberFromText,
  roundDecimals,
  roundHalfUp,
  type Tag,
} from '@zelmora/project-schema'
import { clip } from '../base/text.ts'

type Converted = Pick<Tag, 'dataType' | 'scaling'>

/** Of the 17 that a number has at most, those that a few calculations leave right. */
const SURE_DIGITS = 15
/** Larger powers of ten are not exact. */
const MOST_DECIMALS = 22

/** The value in the tag's data type, null for none. Throws a text for the operator when it does not fit. */
export function coerce(tag: Converted, value: unknown): TagValue {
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
  // With scaling the range is that of the device's value, which a write checks after scaling.
  if (tag.scaling) return number
  const rounded = roundHalfUp(number)
  checkRange(tag.dataType, rounded)
  return rounded
}

function toNumber(value: unknown): number {
  const number = typeof value === 'string' ? numberFromText(value) : Number(value)
  if (number === undefined || !Number.isFinite(number)) {
    throw new RangeError(`"${clip(String(value))}" is not a number`)
  }
  return number
}

/** What a memory tag holds before anyone wrote it. Throws when its `initial` does not fit. */
export function startValueOf(tag: Tag): TagValue {
  if (tag.source.type === 'memory' && tag.source.initial !== undefined) return coerce(tag, tag.source.initial)
  if (tag.dataType === 'bool') return false
  return tag.dataType === 'string' ? '' : 0
}

function checkRange(dataType: DataType, value: number, label = 'value'): void {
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

/** A "bool" tag holds no numbers, though its device may give some: any but 0 is true. */
export function withoutNumber({ dataType }: Converted, value: TagValue): TagValue {
  return dataType === 'bool' && typeof value === 'number' ? Boolean(value) : value
}

/** From the device's raw value to engineering units. */
export function scaleToEu({ scaling }: Converted, raw: TagValue): TagValue {
  if (!scaling || typeof raw !== 'number') return raw
  const { rawMin, rawMax, euMin, euMax } = scaling
  const factor = (euMax - euMin || 1) / (rawMax - rawMin || 1)
  const largestTerm = (Math.abs(raw) + Math.abs(rawMin)) * Math.abs(factor) + Math.abs(euMin)
  const eu = withoutNoise((raw - rawMin) * factor + euMin, largestTerm)
  return scaling.clamp ? clamp(eu, Math.min(euMin, euMax), Math.max(euMin, euMax)) : eu
}

/**
 * Rounds away the last digits of a sum, which binary fractions get wrong: 550 of 1000 is 55 of 100 and not
 * 55.00000000000001.
 */
function withoutNoise(sum: number, largestTerm: number): number {
  const decimals = SURE_DIGITS - Math.ceil(Math.log10(largestTerm))
  return decimals < 0 ? sum : roundDecimals(sum, Math.min(decimals, MOST_DECIMALS))
}

/** From engineering units to what the device takes. */
export function scaleToRaw({ dataType, scaling }: Converted, eu: TagValue): TagValue {
  if (!scaling || typeof eu !== 'number') return eu
  const { rawMin, rawMax, euMin, euMax } = scaling
  const low = Math.min(euMin, euMax)
  const high = Math.max(euMin, euMax)
  if (scaling.clamp && (eu < low || eu > high)) {
    throw new RangeError(`${eu} is outside the scaled range ${low}..${high}`)
  }
  const exact = ((eu - euMin) / (euMax - euMin || 1)) * (rawMax - rawMin || 1) + rawMin
  const raw = isIntegerType(dataType) ? roundHalfUp(exact) : exact
  checkRange(dataType, raw, 'raw value')
  return raw
}
