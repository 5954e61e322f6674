/*
 * Checks how Modbus addresses and OPC UA NodeIds are read and refused. Two tables pair each
 * address with the place it means or with part of the expected message; the single tests cover
 * unit prefixes, data types and NodeIds.
 */
import { expect, test } from 'vitest'
import { validateNodeId } from './driver-catalogue.ts'
import { addressError, parseModbusAddress } from './modbus-address.ts'

// Classic numbers count from 1, offsets from 0: 40001 is area 4 and 0001, less 1, so offset 0.
// 465536 gives 65535, the last offset there is.
test.each([
  ['HR:100', { area: 'hr', offset: 100 }],
  [' hr : 0000100 ', { area: 'hr', offset: 100 }],
  ['c:3', { area: 'coil', offset: 3 }],
  ['i:7', { area: 'di', offset: 7 }],
  ['hr:100.3', { area: 'hr', offset: 100, bit: 3 }],
  ['40001', { area: 'hr', offset: 0 }],
  ['400001', { area: 'hr', offset: 0 }],
  ['465536', { area: 'hr', offset: 65535 }],
  ['30010', { area: 'ir', offset: 9 }],
  ['40001.15', { area: 'hr', offset: 0, bit: 15 }],
])('%j is read', (address, place) => {
  expect(parseModbusAddress(address)).toEqual(place)
})

const INVALID = 'Invalid Modbus address'
const OFFSET = 'Offset out of range'
const BIT = 'Bit index invalid'
const UNIT = 'Unit prefix'

// 40000 gives offset -1 and is out of range. In 100:5 the rest after the prefix is no address, so
// the whole text is invalid instead of a unit prefix fault.
test.each([
  ['x:5', INVALID],
  ['constructor:5', INVALID],
  ['20001', INVALID],
  ['4001', INVALID],
  ['100:5', INVALID],
  ['', INVALID],
  ['40000', OFFSET],
  ['465537', OFFSET],
  ['hr:70000', OFFSET],
  ['hr:100.16', BIT],
  ['coil:3.1', BIT],
  ['1:hr:5', UNIT],
  ['3:40001', UNIT],
])('%j is refused: %s', (address, fault) => {
  expect(() => parseModbusAddress(address)).toThrow(fault)
  // The same fault comes back as text here instead of being thrown.
  expect(addressError(address, 'bool')).toMatch(fault)
})

test('a unit prefix is read where it is allowed', () => {
  expect(parseModbusAddress('17:hr:5', { allowUnit: true })).toEqual({ area: 'hr', offset: 5, unit: 17 })
  expect(() => parseModbusAddress('0:hr:5', { allowUnit: true })).toThrow(
    'Unit id 0 out of range (1..247) in "0:hr:5"',
  )
})

test('an address has to fit the data type of its tag', () => {
  expect(addressError('hr:100.3', 'bool')).toBe(null)
  expect(addressError('coil:3', 'int16')).toBe('coil:3 is a bit address; data type must be bool')
  expect(addressError('hr:1', 'string')).toBe('string tags are not supported over Modbus in v1')
})

test('a NodeId has a type letter and a value', () => {
  for (const nodeId of ['ns=2;i=1001', 's=Tank1', ' ns=1;s=Pump1.Speed ']) {
    expect(validateNodeId(nodeId)).toBe(null)
  }
  // Wrong case, an unknown type letter, no value, and no namespace number.
  for (const text of ['NS=1;S=x', 'ns=1;x=5', 'ns=1;s=', 'ns=;s=a']) {
    expect(validateNodeId(text)).toBe(`"${text}" is not a NodeId (e.g. ns=1;s=Name)`)
  }
})
