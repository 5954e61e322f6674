import type { ModbusArea } from '@zelmora/project-schema'
import { isOfGateway, Refusal } from './modbus-failure.ts'

/** Requests and answers as every road carries them: a function code and its data. */

/** The functions that read. */
export const READ_CODES: Record<ModbusArea, number> = { coil: 1, di: 2, hr: 3, ir: 4 }
const LAST_READ_CODE = 4
/** The functions that write one coil or register, and those that write several. */
const WRITE_CODES = { coil: { one: 5, several: 15 }, hr: { one: 6, several: 16 } }
const COIL_ON = 0xff00
/** Added to the function code, this says that the device refuses it. */
export const REFUSED = 0x80

export interface WriteRequest {
  area: 'coil' | 'hr'
  start: number
  /** The registers, or coils as 0 and 1. */
  values: readonly number[]
}

export function isRead(code: number): boolean {
  return code <= LAST_READ_CODE
}

export function readRequest(code: number, start: number, count: number): Buffer {
  return beginning(code, start, count)
}

export function writeOneRequest({ area, start, values: [value = 0] }: WriteRequest): Buffer {
  return beginning(WRITE_CODES[area].one, start, area === 'coil' && value ? COIL_ON : value)
}

export function writeSeveralRequest({ area, start, values }: WriteRequest): Buffer {
  const data = area === 'coil' ? bitsOf(values) : wordsOf(values)
  return Buffer.concat([
    beginning(WRITE_CODES[area].several, start, values.length),
    Buffer.from([data.length]),
    data,
  ])
}

function beginning(code: number, start: number, count: number): Buffer {
  return Buffer.from([code, start >> 8, start & 0xff, count >> 8, count & 0xff])
}

function bitsOf(values: readonly number[]): Buffer {
  const data = Buffer.alloc(Math.ceil(values.length / 8))
  for (const [index, value] of values.entries()) data[index >> 3]! |= value << (index & 7)
  return data
}

function wordsOf(values: readonly number[]): Buffer {
  return Buffer.from(values.flatMap((value) => [value >> 8, value & 0xff]))
}

/** Whether the device itself has answered, if only by a refusal, and not a gateway in its place. */
export function isOfDevice(answer: Buffer): boolean {
  return answer[0]! < REFUSED || !isOfGateway(answer[1]!)
}

/** Fails when the device has refused the request, or has answered another one. */
export function checkAnswer(request: Buffer, answer: Buffer): void {
  if (answer[0] === (request[0]! | REFUSED)) throw new Refusal(answer[1]!)
  if (answer[0] !== request[0]) throw new Error(`The device answered with function ${answer[0]}`)
  // The answer to a write repeats its beginning.
  if (isRead(request[0]!) || answer.equals(request.subarray(0, 5))) return
  const [confirmed, written] = [answer, request].map((part) => part.subarray(1, 5).toString('hex'))
  throw new Error(`The device confirmed another write: ${confirmed}, not ${written}`)
}

/** The registers in the answer to a read, or the bits as 0 and 1. */
export function readValues(area: ModbusArea, count: number, answer: Buffer): number[] {
  const areBits = area === 'coil' || area === 'di'
  const expected = areBits ? Math.ceil(count / 8) : 2 * count
  if (answer[1] !== expected || answer.length !== 2 + expected) {
    throw new Error(`The device answered with ${answer[1]} bytes of data, not ${expected}`)
  }
  const values = new Array<number>(count)
  for (let index = 0; index < count; index += 1) {
    values[index] = areBits
      ? (answer[2 + (index >> 3)]! >> (index & 7)) & 1
      : (answer[2 + 2 * index]! << 8) | answer[3 + 2 * index]!
  }
  return values
}
