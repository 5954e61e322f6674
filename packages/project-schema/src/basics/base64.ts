const CHUNK = 0x8000

/** Standard base64 with padding and without line breaks. */
export function bytesToBase64(bytes: Uint8Array): string {
  const pieces: string[] = []
  // In pieces: a call takes only so many arguments.
  for (let start = 0; start < bytes.length; start += CHUNK) {
    pieces.push(String.fromCharCode(...bytes.subarray(start, start + CHUNK)))
  }
  return btoa(pieces.join(''))
}

/** The number of bytes that a base64 text stands for, without decoding it. */
export function base64Size(text: string): number {
  let length = 0
  for (let index = 0; index < text.length; index += 1) if (isBase64Unit(text.charCodeAt(index))) length += 1
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0
  return Math.floor((length * 3) / 4) - padding
}

function isBase64Unit(unit: number): boolean {
  return (
    (unit >= 65 && unit <= 90) || // A-Z
    (unit >= 97 && unit <= 122) || // a-z
    (unit >= 47 && unit <= 57) || // "/" and 0-9
    unit === 43 || // "+"
    unit === 61 // "="
  )
}
