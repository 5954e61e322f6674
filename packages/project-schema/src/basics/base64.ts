const CHUNK = 0x8000

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'
const PADDING = 61 // "="
/** The value of each ASCII character, -1 for those outside the alphabet. */
const VALUES = Int8Array.from({ length: 128 }, (_, unit) => ALPHABET.indexOf(String.fromCharCode(unit)))

/** Standard base64 with padding and without line breaks. */
export function bytesToBase64(bytes: Uint8Array): string {
  const pieces: string[] = []
  // In pieces: a call takes only so many arguments.
  for (let start = 0; start < bytes.length; start += CHUNK) {
    pieces.push(String.fromCharCode(...bytes.subarray(start, start + CHUNK)))
  }
  return btoa(pieces.join(''))
}

/** Decodes any text: characters outside the alphabet, padding and line breaks among them, are passed over. */
export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(Math.floor((text.length * 3) / 4))
  let length = 0
  let bits = 0
  let bitCount = 0
  for (let index = 0; index < text.length; index += 1) {
    const value = VALUES[text.charCodeAt(index)] ?? -1
    if (value < 0) continue
    bits = ((bits & 0xff) << 6) | value
    bitCount += 6
    if (bitCount < 8) continue
    bitCount -= 8
    bytes[length] = bits >> bitCount
    length += 1
  }
  return bytes.slice(0, length)
}

/** The number of bytes that a base64 text stands for, without decoding it. */
export function base64Size(text: string): number {
  let length = 0
  let padding = 0
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index)
    if (!isBase64Unit(unit)) continue
    length += 1
    padding = unit === PADDING ? padding + 1 : 0
  }
  return Math.floor((length * 3) / 4) - Math.min(padding, 2)
}

function isBase64Unit(unit: number): boolean {
  return (
    (unit >= 65 && unit <= 90) || // A-Z
    (unit >= 97 && unit <= 122) || // a-z
    (unit >= 47 && unit <= 57) || // "/" and 0-9
    unit === 43 || // "+"
    unit === PADDING
  )
}
