/*
 * Checks the encoder against Node's `Buffer`, and the decoder also on text that is unpadded,
 * broken up or too short.
 */
import { expect, test } from 'vitest'
import { base64Size, base64ToBytes, bytesToBase64 } from './base64.ts'

test('bytes of every length survive the way there and back', () => {
  // Lengths 0 to 8 meet each remainder of three, and so each amount of padding, several times.
  for (let length = 0; length < 9; length += 1) {
    const bytes = Uint8Array.from({ length }, (_, index) => 255 - index * 31)
    const text = bytesToBase64(bytes)
    expect(text).toBe(Buffer.from(bytes).toString('base64'))
    expect(base64ToBytes(text)).toEqual(bytes)
    expect(base64Size(text)).toBe(length)
    expect(base64Size(`${text}\r\n`)).toBe(length)
  }
})

test.each([
  ['aGk=', 'hi'],
  ['aGk', 'hi'],
  [' aG\r\nk =é', 'hi'],
  ['a', ''],
])('%j decodes', (text, decoded) => {
  expect(new TextDecoder().decode(base64ToBytes(text))).toBe(decoded)
})
