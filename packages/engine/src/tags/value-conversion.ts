import type { TagValue } from '@zelmora/plugin-api'
import {
  checkRange,
  clamp,
  isIntegerType,
  roundDecimals,
  roundHalfUp,
  type Tag,
} from '@zelmora/project-schema'

type Converted = Pick<Tag, 'dataType' | 'scaling'>

/** Of the 17 that a number has at most, those that a few calculations leave right. */
const SURE_DIGITS = 15
/** Larger powers of ten are not exact. */
const MOST_DECIMALS = 22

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
