/*
 * Pins down how `coerce` fits loosely typed input to a tag's data type: which values convert,
 * which give null, and which throw with the exact operator text.
 */
import { expect, test } from 'vitest'
import type { DataType } from '../records/vocabulary.ts'
import { coerce } from './tag-values.ts'

const tag = (dataType: DataType) => ({ dataType })

// Halves round upwards, so 2.5 gives 3 but -2.5 gives -2.
test.each<[DataType, unknown, unknown]>([
  ['bool', 'yes', false],
  ['bool', '1', true],
  ['bool', 2, true],
  ['bool', Number.NaN, false],
  ['string', true, 'true'],
  ['string', 1e21, '1e+21'],
  ['int16', ' ', null],
  ['int16', undefined, null],
  ['int16', true, 1],
  ['int16', ' 0x10 ', 16],
  ['int16', 2.5, 3],
  ['int16', -2.5, -2],
  ['float32', 0.1, 0.1],
  ['float64', '1e39', 1e39],
])('as %s, %j becomes %j', (dataType, value, converted) => {
  expect(coerce(tag(dataType), value)).toBe(converted)
})

test.each<[DataType, unknown, string]>([
  ['int16', 'abc', '"abc" is not a number'],
  ['float64', 'Infinity', '"Infinity" is not a number'],
  ['int16', 32_767.5, 'value 32768 is outside the int16 range -32768..32767'],
  ['uint32', -1, 'value -1 is outside the uint32 range 0..4294967295'],
  ['float32', 1e39, 'value 1e+39 is outside the float32 range'],
])('as %s, %j is refused', (dataType, value, message) => {
  // Rounding comes before the range check: 32767.5 becomes 32768, and the error names that number.
  expect(() => coerce(tag(dataType), value)).toThrow(new RangeError(message))
})

test('with scaling the range is that of the device, and leaves the value in engineering units alone', () => {
  const scaling = { rawMin: 0, rawMax: 1000, euMin: 0, euMax: 100, clamp: true }
  // With scaling, the function returns before rounding and the range check, so the fraction
  // survives.
  expect(coerce({ dataType: 'int16', scaling }, 99_999.5)).toBe(99_999.5)
})
