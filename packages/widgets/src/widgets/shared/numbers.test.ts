/*
 * Checks the rules for what an operator may choose or enter and what is then written: choices kept
 * as text become tag values, a tag's value is matched back to a choice, and limits and units of
 * widget and tag are combined.
 */
import { finiteNumber } from '@zelmora/basics'
import type { Tag } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { choiceValue, isAllowed, isChosen, setpointLimits, setpointUnits } from './numbers.ts'

// Only plain decimals become numbers, so "1e3" stays text, while "2" for a bool gives undefined
// and nothing may be written.
test.each([
  ['string', '0042', '0042'],
  ['bool', 'On', true],
  ['bool', '0', false],
  ['bool', '2', undefined],
  ['int16', '-3.50', -3.5],
  ['int16', '1e3', '1e3'],
  [undefined, '007', 7],
] as const)('into a tag of type %s the choice "%s" writes %s', (dataType, text, written) => {
  expect(choiceValue(text, dataType && ({ dataType } as Tag))).toBe(written)
})

test('a choice is shown for the value that it writes', () => {
  expect(isChosen('Off', false)).toBe(true)
  expect(isChosen('2', 2)).toBe(true)
  // Outside bools the texts are compared, and "02" is not "2".
  expect(isChosen('02', 2)).toBe(false)
  expect(isChosen('0', undefined)).toBe(false)
})

test('a fraction is for a tag that holds it, as its registers are scaled', () => {
  const tag = { dataType: 'int16', min: 0, max: 10 } as const
  // With scaling the tag no longer counts as whole, so 1.5 passes; 10.5 still exceeds the maximum
  // of 10.
  const scaling = { rawMin: 0, rawMax: 100, euMin: 0, euMax: 10 } as Tag['scaling']
  const allowed = (tag: Parameters<typeof setpointLimits>[1]) =>
    [-1, 0, 1.5, 10, 10.5].filter((value) => isAllowed(value, setpointLimits({}, tag)))
  expect([allowed(tag), allowed({ ...tag, scaling })]).toEqual([
    [0, 10],
    [0, 1.5, 10],
  ])
})

test('a limit counts as a number and as text, also when it is 0', () => {
  // Were 0 taken for a missing limit, the tag's -10 would come through as the minimum.
  expect(setpointLimits({ min: '0', max: '50' }, { min: -10, max: 100 })).toEqual({ min: 0, max: 50 })
  expect(setpointLimits({ max: 'many' }, undefined)).toEqual({ min: undefined, max: undefined })
  expect([' 42 ', '', true, Number.NaN].map(finiteNumber)).toEqual([42, undefined, undefined, undefined])
  expect([setpointUnits('', 'bar'), setpointUnits(undefined, undefined)]).toEqual(['bar', ''])
})
