import type { ModbusArea } from '@zelmora/project-schema'

/** What the answer to a request depends on: its function, and how much it reads. */
export interface SerialRequest {
  code: number
  start: number
  count: number
}

/** The functions that read. */
export const READ_CODES: Record<ModbusArea, number> = { coil: 1, di: 2, hr: 3, ir: 4 }
const REFUSED = 0x80
const REFUSAL_LENGTH = 5
const CHECKSUM_LENGTH = 2

export function isRead({ code }: SerialRequest): boolean {
  return code <= 4
}

/** Functions 1 and 2 read bits, 3 and 4 registers. Who writes gets back what it began with. */
export function answerLength(request: SerialRequest): number {
  if (!isRead(request)) return 8
  return 5 + (request.code <= 2 ? Math.ceil(request.count / 8) : 2 * request.count)
}

/** Whether this may be the answer to the request, a refusal included. */
export function isAnswerTo(request: SerialRequest, answer: Buffer): boolean {
  if (answer[1] === (request.code | REFUSED)) return true
  return answer[1] === request.code && answer.length === answerLength(request)
}

/** The answer to a request among the bytes that came, whatever lies around it. */
export function findAnswer(bytes: Buffer, unitId: number, request: SerialRequest): Buffer | undefined {
  for (let at = 0; at + REFUSAL_LENGTH <= bytes.length; at += 1) {
    if (bytes[at] !== unitId) continue
    const isRefusal = bytes[at + 1] === (request.code | REFUSED)
    const answer = bytes.subarray(at, at + (isRefusal ? REFUSAL_LENGTH : answerLength(request)))
    if (isAnswerTo(request, answer) && checksum(answer) === 0) return answer
  }
  return undefined
}

export function readTelegram(unitId: number, { code, count, start }: SerialRequest): Buffer {
  const telegram = Buffer.from([unitId, code, start >> 8, start & 0xff, count >> 8, count & 0xff, 0, 0])
  telegram.writeUInt16LE(checksum(telegram.subarray(0, -CHECKSUM_LENGTH)), telegram.length - CHECKSUM_LENGTH)
  return telegram
}

/** That of a telegram with its own checksum at the end is 0. */
export function checksum(bytes: Buffer): number {
  let sum = 0xffff
  for (const byte of bytes) {
    sum ^= byte
    for (let bit = 0; bit < 8; bit += 1) sum = sum & 1 ? (sum >> 1) ^ 0xa001 : sum >> 1
  }
  return sum
}
