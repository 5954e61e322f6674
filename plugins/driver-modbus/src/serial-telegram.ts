import { isRead, REFUSED } from './modbus-request.ts'

/** What the answer to a request depends on. */
export interface SerialRequest {
  code: number
  start: number
  /** How many registers or bits are read or written; for a write of a single one, its value. */
  count: number
}

const REFUSAL_LENGTH = 5
/** The answer to a write repeats the beginning of the write. */
const WRITTEN_LENGTH = 8
const CHECKSUM_LENGTH = 2

/** Whether this answers a read, if only by a refusal. */
export function isAnswerToRead(answer: Buffer): boolean {
  return isRead(answer[1]! & ~REFUSED)
}

/** Functions 1 and 2 read bits, 3 and 4 registers. */
export function answerLength(request: SerialRequest): number {
  if (!isRead(request.code)) return WRITTEN_LENGTH
  return 5 + (request.code <= 2 ? Math.ceil(request.count / 8) : 2 * request.count)
}

/** Whether this may be the answer to the request, a refusal included. Only answers to writes repeat the request. */
export function isAnswerTo(request: SerialRequest, answer: Buffer): boolean {
  if (answer[1] === (request.code | REFUSED)) return true
  if (answer[1] !== request.code || answer.length !== answerLength(request)) return false
  if (isRead(request.code)) return true
  const { count, start } = requestOf(answer)
  return start === request.start && count === request.count
}

/** What a request asks for; the answer to a write begins in the same way. */
export function requestOf(telegram: Buffer): SerialRequest {
  return { code: telegram[1]!, start: telegram.readUInt16BE(2), count: telegram.readUInt16BE(4) }
}

/** The first answer of one of the devices among the received bytes, whatever lies around it, and where it ends. */
export function findAnswer(
  bytes: Buffer,
  devices: ReadonlyMap<number, unknown>,
): { answer: Buffer; end: number } | undefined {
  for (let at = 0; at + REFUSAL_LENGTH <= bytes.length; at += 1) {
    if (!devices.has(bytes[at]!)) continue
    const code = bytes[at + 1]!
    const length = code & REFUSED ? REFUSAL_LENGTH : code <= 4 ? 5 + bytes[at + 2]! : WRITTEN_LENGTH
    const end = at + length
    const answer = bytes.subarray(at, end)
    if (end <= bytes.length && checksum(answer) === 0) return { answer, end }
  }
  return undefined
}

export function serialTelegram(unitId: number, body: Buffer): Buffer {
  const telegram = Buffer.concat([Buffer.from([unitId]), body, Buffer.alloc(CHECKSUM_LENGTH)])
  telegram.writeUInt16LE(checksum(telegram.subarray(0, -CHECKSUM_LENGTH)), telegram.length - CHECKSUM_LENGTH)
  return telegram
}

/** The function code and its data. */
export function bodyOf(telegram: Buffer): Buffer {
  return telegram.subarray(1, -CHECKSUM_LENGTH)
}

/** The checksum of some bytes. It is 0 for a whole telegram that ends with its own checksum. */
export function checksum(bytes: Buffer): number {
  let sum = 0xffff
  for (const byte of bytes) {
    sum ^= byte
    for (let bit = 0; bit < 8; bit += 1) sum = sum & 1 ? (sum >> 1) ^ 0xa001 : sum >> 1
  }
  return sum
}
