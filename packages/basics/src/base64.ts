const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'
const PADDING = 61 // "="
const CODES = new TextEncoder().encode(ALPHABET)
/** The value of each ASCII character, -1 for those outside the alphabet. */
const VALUES = Int8Array.from({ length: 128 }, (_, unit) => ALPHABET.indexOf(String.fromCharCode(unit)))

/** Standard base64 with padding and without line breaks. The platform's own `btoa` takes seconds for one picture. */
export function bytesToBase64(bytes: Uint8Array): string {
  const text = new Uint8Array(Math.ceil(bytes.length / 3) * 4).fill(PADDING)
  for (let from = 0, to = 0; from < bytes.length; from += 3, to += 4) {
    const bits = (bytes[from]! << 16) | ((bytes[from + 1] ?? 0) << 8) | (bytes[from + 2] ?? 0)
    text[to] = CODES[bits >> 18]!
    text[to + 1] = CODES[(bits >> 12) & 63]!
    if (from + 1 < bytes.length) text[to + 2] = CODES[(bits >> 6) & 63]!
    if (from + 2 < bytes.length) text[to + 3] = CODES[bits & 63]!
  }
  return new TextDecoder().decode(text)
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
