import { expect, test } from 'vitest'
import { evalMath, numberEdit, resolveNumberCommit, scrubValue, settledNumber } from './number-entry.ts'

test.each([
  ['2*3', 6],
  ['(1+2)*-2', -6],
  ['8-3-2', 3],
  ['12/3/2', 2],
  ['2+3*4', 14],
  ['--5', 5],
  ['-+-5', 5],
  ['-7%3', -1],
  [' 1,5 ', 1.5],
  ['.5', 0.5],
  ['5.', 5],
  ['1e3', 1000],
  ['2E-1', 0.2],
])('"%s" works out to %d', (text, result) => {
  expect(evalMath(text)).toBe(result)
})

test.each(['', '1,000.5', '1e', '1/0', '1e999', 'abc', '2*', '(1+2', '1+2)', '()', '1 +* 2', '5 5 x', '.'])(
  '"%s" is no number',
  (text) => {
    expect(evalMath(text)).toBeUndefined()
  },
)

test.each([
  ['1.500', ',', '1,5 or 1500'],
  ['1,500', '.', '1.5 or 1500'],
  ['2*12.250', ',', '12,25 or 12250'],
  ['1,500', '٫', '1٫5 or 1500'],
  ['-1.500', ',', '-1,5 or -1500'],
  ['5-1.500', ',', '1,5 or 1500'],
  ['1,500', ',', undefined],
  ['1.500', '.', undefined],
  ['1.5', ',', undefined],
  ['0.500', ',', undefined],
  ['1500.125', ',', undefined],
  ['1.234.567', ',', undefined],
  ['1.234,5', ',', undefined],
])('"%s" where "%s" is the decimal sign could be %s', (text, sign, readings) => {
  expect(settledNumber(text, sign).doubt?.readings).toBe(readings)
})

test.each([
  [['1,5'], '1,5'],
  [['1500'], '1500'],
  [[], '1500'],
  [['1,5', '1500'], '1.500'],
])('where %j can be written, "1.500" is taken for "%s"', (possible, meant) => {
  const { text, doubt } = settledNumber('1.500', ',', (text) => possible.includes(text))
  expect(text).toBe(meant)
  expect(doubt !== undefined).toBe(possible.length === 2)
})

test.each([
  ['20', 5, { max: 10 }, { kind: 'set', value: 10 }],
  ['20', 10, { max: 10 }, { kind: 'revert' }],
  ['0.0004', 5, {}, { kind: 'set', value: 0.0004 }],
  ['0.1+0.2', 0.3, {}, { kind: 'revert' }],
  ['abc', 5, {}, { kind: 'revert' }],
  [' ', 5, {}, { kind: 'revert' }],
  [' ', 5, { clearable: true }, { kind: 'clear' }],
  ['', undefined, { clearable: true }, { kind: 'revert' }],
  ['4', undefined, {}, { kind: 'set', value: 4 }],
  ['1.500', 5, { decimalSign: ',' }, { kind: 'ask', doubt: { typed: '1.500', readings: '1,5 or 1500' } }],
  ['1,500', 5, { decimalSign: ',' }, { kind: 'set', value: 1.5 }],
  ['1.500', 5, { decimalSign: ',', max: 50 }, { kind: 'set', value: 1.5 }],
] as const)('leaving "%s" where %s was held, %j, is %j', (text, held, options, outcome) => {
  expect(resolveNumberCommit(text, held, options)).toEqual(outcome)
})

test('commits only what was typed since the last load, once', () => {
  const edit = numberEdit()
  edit.load('5')
  expect(edit.commit(5, {}).kind).toBe('none')
  edit.type('7')
  edit.cancel('5')
  expect([edit.text, edit.commit(5, {}).kind]).toEqual(['5', 'none'])
  edit.type('7')
  expect([edit.commit(5, {}), edit.commit(5, {})]).toEqual([{ kind: 'set', value: 7 }, { kind: 'none' }])
  edit.load('0.3')
  edit.type('0.3')
  expect(edit.commit(0.1 + 0.2, {}).kind).toBe('none')
})

test('a pixel is a step, ten with Shift, a tenth with Alt', () => {
  expect(scrubValue(2, 3.4, { step: 0.5 })).toBe(3.5)
  expect(scrubValue(0, -2, { shift: true, min: -15 })).toBe(-15)
  expect(scrubValue(5, 1, { alt: true })).toBe(5.1)
})
