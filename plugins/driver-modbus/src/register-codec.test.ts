import type { ByteOrder, DataType } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { encodeRegisters, registerDecoder } from './register-codec.ts'

const ORDERS: ByteOrder[] = ['ABCD', 'CDAB', 'BADC', 'DCBA']

test.each<[number, DataType, number[][]]>([
  [
    1,
    'float32',
    [
      [0x3f80, 0],
      [0, 0x3f80],
      [0x803f, 0],
      [0, 0x803f],
    ],
  ],
  [
    0x12345678,
    'int32',
    [
      [0x1234, 0x5678],
      [0x5678, 0x1234],
      [0x3412, 0x7856],
      [0x7856, 0x3412],
    ],
  ],
  [
    1,
    'float64',
    [
      [0x3ff0, 0, 0, 0],
      [0, 0, 0, 0x3ff0],
      [0xf03f, 0, 0, 0],
      [0, 0, 0, 0xf03f],
    ],
  ],
  [-1, 'int16', [[0xffff], [0xffff], [0xffff], [0xffff]]],
  [
    4_294_967_295,
    'uint32',
    [
      [0xffff, 0xffff],
      [0xffff, 0xffff],
      [0xffff, 0xffff],
      [0xffff, 0xffff],
    ],
  ],
])('%d as %s in each byte order', (value, dataType, registers) => {
  for (const [index, order] of ORDERS.entries()) {
    expect(encodeRegisters(value, dataType, order)).toEqual(registers[index])
    expect(registerDecoder(dataType, order)([9, ...registers[index]!], 1)).toBe(value)
  }
})

test('a number of 32 bits is read as it was written', () => {
  const read = registerDecoder('float32', 'ABCD')
  for (const value of [276.35, -0.1, 16_777_213, 1e-10, Number.NaN])
    expect(read(Number.isNaN(value) ? [0x7fc0, 0] : encodeRegisters(value, 'float32', 'ABCD'), 0)).toBe(value)
})

test.each<[number, DataType, number[] | string]>([
  [2.5, 'int16', [3]],
  [-2.5, 'int16', [0xfffe]],
  [32767.6, 'int16', 'Cannot encode 32767.6 as int16: outside -32768..32767'],
  [Number.NaN, 'uint32', 'Cannot encode NaN as uint32: not a finite number'],
  [1e39, 'float32', 'Cannot encode 1e+39 as float32: out of range'],
  [1, 'string', 'Data type string not supported by Modbus driver'],
])('%d as %s is written or refused', (value, dataType, expected) => {
  const encode = () => encodeRegisters(value, dataType, 'ABCD')
  if (typeof expected === 'string') expect(encode).toThrow(expected)
  else expect(encode()).toEqual(expected)
})
