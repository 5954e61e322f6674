import { shortFloat } from '@zelmora/basics'
import {
  type ByteOrder,
  type DataType,
  FLOAT32_MAX,
  INTEGER_RANGES,
  isIntegerType,
} from '@zelmora/project-schema'

/** 16-bit registers, each a number from 0 to 65535. */
type Words = readonly number[]

/** Room for one value, most significant byte first, while it is turned from a number into registers or back. */
const value = new DataView(new ArrayBuffer(8))

export function registerCount(dataType: DataType): number {
  switch (dataType) {
    case 'bool':
    case 'int16':
    case 'uint16':
      return 1
    case 'int32':
    case 'uint32':
    case 'float32':
      return 2
    case 'float64':
      return 4
    default:
      throw new Error(`Data type ${dataType} not supported by Modbus driver`)
  }
}

/**
 * Answers a function that reads the value which begins at a register. It is made once for each tag, so that a poll
 * decides nothing.
 */
export function registerDecoder(dataType: DataType, order: ByteOrder): (words: Words, at: number) => number {
  if (dataType === 'uint16') return (words, at) => words[at]!
  if (dataType === 'int16') return (words, at) => (words[at]! << 16) >> 16
  const read = {
    int32: () => value.getInt32(0),
    uint32: () => value.getUint32(0),
    float32: () => shortFloat(value.getFloat32(0)),
    float64: () => value.getFloat64(0),
    bool: undefined,
    string: undefined,
  }[dataType]
  if (!read) throw new Error(`Cannot decode ${dataType}`)
  const count = registerCount(dataType)
  return (words, at) => {
    for (let index = 0; index < count; index += 1) {
      value.setUint16(2 * placeOf(index, count, order), inOrder(words[at + index]!, order))
    }
    return read()
  }
}

/** The registers that hold a number. Fails when the type has no place for it. */
export function encodeRegisters(number: number, dataType: DataType, order: ByteOrder): number[] {
  const refuse = (reason: string) => new RangeError(`Cannot encode ${number} as ${dataType}: ${reason}`)
  if (!Number.isFinite(number)) throw refuse('not a finite number')
  const range = isIntegerType(dataType) ? INTEGER_RANGES[dataType] : undefined
  // A half is rounded up, also below zero.
  const whole = Math.round(number)
  if (range && (whole < range[0] || whole > range[1])) throw refuse(`outside ${range[0]}..${range[1]}`)
  const count = registerCount(dataType)
  if (count === 1 && range) return [whole & 0xffff]
  if (dataType === 'float32') {
    if (Math.abs(number) > FLOAT32_MAX) throw refuse('out of range')
    value.setFloat32(0, number)
  } else if (dataType === 'float64') value.setFloat64(0, number)
  else if (range) value.setUint32(0, whole)
  else throw new Error(`Cannot encode ${dataType}`)
  return Array.from({ length: count }, (_, index) =>
    inOrder(value.getUint16(2 * placeOf(index, count, order)), order),
  )
}

/** Which part of the value the register at this index holds; 0 is the most significant. */
function placeOf(index: number, count: number, order: ByteOrder): number {
  return order === 'CDAB' || order === 'DCBA' ? count - 1 - index : index
}

function inOrder(word: number, order: ByteOrder): number {
  return order === 'BADC' || order === 'DCBA' ? ((word & 0xff) << 8) | (word >> 8) : word
}
