import { expect, test } from 'vitest'
import { type KeypadKey, keypadKeyOf, readEntry, typeKey } from './keypad-entry.ts'

test.each([
  ['1..', '1.', 1],
  ['.5', '.5', 0.5],
  ['1,5', '1,5', 1.5],
  ['±', '-', undefined],
  ['12,345.6', '12,345.6', undefined],
  ['1,234,567', '1,234,567', undefined],
  ['±±', '', undefined],
  ['±0', '-0', 0],
  ['12±⌫', '-1', -1],
  ['12C3', '3', 3],
  ['123456789012345', '12345678901234', 12345678901234],
  ['12345678901234±', '-12345678901234', -12345678901234],
])('typing %s gives "%s"', (keys, entry, value) => {
  const typed = [...keys].reduce((text, key) => typeKey(text, key as KeypadKey), '')
  expect(typed).toBe(entry)
  expect(readEntry(typed, {}).value).toBe(value)
})

test.each([
  ['', { min: 5 }, undefined],
  ['-.', {}, 'Not a number'],
  ['-5', { min: 0, max: 100 }, 'Minimum is 0'],
  ['150', { min: 0, max: 100 }, 'Maximum is 100'],
  ['100', { min: 0, max: 100 }, undefined],
  ['1,250', {}, '1.25 or 1250?'],
  ['1.250', {}, undefined],
  ['1,250', { max: 50 }, undefined],
  ['1.5', { isWhole: true }, 'No decimals'],
  ['1,250', { isWhole: true }, undefined],
])('the entry "%s" within %o: %s', (entry, limits, error) => {
  expect(readEntry(entry, limits).error).toBe(error)
})

test('the display shows the number that is written', () => {
  expect(readEntry('1,250', { isWhole: true })).toEqual({ text: '1250', value: 1250 })
  expect(readEntry('1,250', { max: 50 })).toEqual({ text: '1.25', value: 1.25 })
})

const press = { ctrlKey: false, altKey: false, metaKey: false, repeat: false }
test.each([
  [{ key: '.' }, '.'],
  [{ key: ',' }, ','],
  [{ key: '-' }, '±'],
  [{ key: '5', repeat: true }, '5'],
  [{ key: '0', ctrlKey: true }, undefined],
  [{ key: '-', metaKey: true }, undefined],
  [{ key: 'Enter' }, 'OK'],
  [{ key: 'Enter', repeat: true }, undefined],
  [{ key: 'Tab' }, undefined],
])('%o on a keyboard is "%s" on the keypad', (key, result) => {
  expect(keypadKeyOf({ ...press, ...key })).toBe(result)
})
