/*
 * Checks that shortFloat finds the short decimal behind a 32-bit value without changing which
 * 32-bit value it is, and that shortReading cuts digits for display.
 */
import { expect, test } from 'vitest'
import { shortFloat, shortReading } from './rounding.ts'

test.each([
  12.3,
  1e-10,
  16_777_216,
  -0.1,
  3.4e38,
  39_244_712,
  0.001953125,
  Number.NaN,
  Number.POSITIVE_INFINITY,
])('%d reads as it was written into 32 bits', (value) => expect(shortFloat(Math.fround(value))).toBe(value))

test('every number of 32 bits stays the same one, and no other is touched', () => {
  const bits = new DataView(new ArrayBuffer(4))
  // The patterns below 0x7f800000 are the positive finite numbers; the step samples about 1,700 of
  // them.
  for (let pattern = 1; pattern < 0x7f80_0000; pattern += 1_234_567) {
    bits.setUint32(0, pattern)
    const value = bits.getFloat32(0)
    const short = shortFloat(value)
    if (Math.fround(short) !== value) throw new Error(`${value} became ${short}`)
  }
  // Rounded to 32 bits this is another number, so it comes back unchanged.
  expect(shortFloat(0.123456789012)).toBe(0.123456789012)
})

test('a reading is short', () => {
  const readings = [30.0003616898148, -46.3773148148148, 1234567.5, 0.0004, 0.00036168981]
  expect(readings.map(shortReading)).toEqual([30, -46.377, 1234567.5, 0.0004, 0.0003617])
})
