/*
 * Checks the conversions between what the OPC UA library delivers or takes and what a tag holds,
 * without any server. Tables of value, node type and expected outcome drive the reading, the
 * writing and the refusals, so a new case is one more row. The last test covers the type hints.
 */
import { DataType, LocalizedText } from 'node-opcua-client'
import { expect, test } from 'vitest'
import { convertValue, nodeValue, zelmoraTypeFromUa } from './opcua-values.ts'

// A 64-bit value arrives as two halves: [1, 5] is 1 * 2 ** 32 + 5 = 4294967301. With all bits set,
// the high half of an Int64 turns into -1, which gives -4294967296 + 4294967295 = -1. The unsigned
// reading is 2 ** 64 - 1, which a double can only hold as 2 ** 64.
test.each<[unknown, DataType, unknown]>([
  [undefined, DataType.Null, null],
  [[1, 5], DataType.UInt64, 4_294_967_301],
  [[0xffff_ffff, 0xffff_ffff], DataType.Int64, -1],
  [[0xffff_ffff, 0xffff_ffff], DataType.UInt64, 2 ** 64],
  [[1, 2, 3], DataType.Byte, '1,2,3'],
  [new Date(5), DataType.DateTime, 5],
  [new LocalizedText({ locale: 'en', text: 'open' }), DataType.LocalizedText, 'open'],
  [Math.fround(276.35), DataType.Float, 276.35],
  [Math.fround(276.35), DataType.Double, Math.fround(276.35)],
])('%j of type %i is read', (value, type, expected) => expect(convertValue(value, type)).toBe(expected))

test.each<[unknown, DataType, unknown]>([
  [2.5, DataType.Int16, 3],
  [-2.5, DataType.Int16, -2],
  [1, DataType.Boolean, true],
  ['true', DataType.Boolean, true],
  ['1', DataType.Boolean, true],
  ['false', DataType.Boolean, false],
  ['0', DataType.Boolean, false],
  ['12.5', DataType.Double, 12.5],
  [7, DataType.String, '7'],
  [-1, DataType.Int64, [0xffff_ffff, 0xffff_ffff]],
  [4_294_967_301, DataType.UInt64, [1, 5]],
  [5, DataType.DateTime, new Date(5)],
])('%j is written to a node of type %i', (value, type, expected) => {
  // Halves and dates are new objects, so they are compared by content.
  expect(nodeValue(value, type).value).toEqual(expected)
})

// A message matches when it contains the given text, so some rows name only its end.
// 9007199254740993 is 2 ** 53 + 1, which no double holds.
test.each<[unknown, DataType, string]>([
  ['abc', DataType.Double, 'Refusing to write abc: not a finite number'],
  ['', DataType.Double, 'not a finite number'],
  ['stop', DataType.Boolean, 'Refusing to write "stop": neither true nor false'],
  ['', DataType.Boolean, 'neither true nor false'],
  [40_000, DataType.Int16, 'Refusing to write 40000: outside -32768..32767'],
  [-1, DataType.UInt64, 'Refusing to write -1: outside 0..18446744073709551615'],
  [2 ** 63, DataType.Int64, 'outside -9223372036854775808..9223372036854775807'],
  ['9007199254740993', DataType.Int64, 'Refusing to write 9007199254740993: too many digits'],
  [4711, DataType.ByteString, 'Refusing to write 4711: values of the type ByteString cannot be written'],
  [1e39, DataType.Float, 'Refusing to write 1e+39: outside -3.4028234663852886e+38..3.4028234663852886e+38'],
])('%j is refused by a node of type %i', (value, type, message) => {
  expect(() => nodeValue(value, type)).toThrow(message)
})

test('plain types give a hint', () => {
  // A number counts as a node id in namespace 0, while the same number in namespace 2 gives no
  // hint.
  expect(['i=1', 'ns=0;i=11', 11, 'i=7', 'ns=2;i=1'].map(zelmoraTypeFromUa)).toEqual([
    'bool',
    'float',
    'float',
    undefined,
    undefined,
  ])
})
