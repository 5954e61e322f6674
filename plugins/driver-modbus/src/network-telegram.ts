/**
 * Over a network, each telegram begins with its number, which the answer repeats, two zero bytes, the length of the
 * rest, and the unit id.
 */
export const HEADER_LENGTH = 7
const LENGTH_ENDS = 6
const SHORTEST_REST = 3
const LONGEST_REST = 254

export function networkTelegram(number: number, unitId: number, body: Buffer): Buffer {
  const telegram = Buffer.allocUnsafe(HEADER_LENGTH + body.length)
  telegram.writeUInt32BE(number << 16)
  telegram.writeUInt16BE(1 + body.length, 4)
  telegram[LENGTH_ENDS] = unitId
  body.copy(telegram, HEADER_LENGTH)
  return telegram
}

/** The first telegram among the received bytes, whatever lies before it, and where it ends. */
export function findTelegram(bytes: Buffer): { telegram: Buffer; end: number } | undefined {
  for (let at = 0; at + LENGTH_ENDS <= bytes.length; at += 1) {
    const rest = bytes.readUInt16BE(at + 4)
    if (bytes.readUInt16BE(at + 2) !== 0 || rest < SHORTEST_REST || rest > LONGEST_REST) continue
    const end = at + LENGTH_ENDS + rest
    return end <= bytes.length ? { telegram: bytes.subarray(at, end), end } : undefined
  }
  return undefined
}
