/*
 * Checks that this step turns a text property into rows in an element and in an override alike,
 * while a list that is already stored and a title containing a comma stay as they were.
 */
import { expect, test } from 'vitest'
import { convert, convertOverride } from '../../test-support/migration-steps.ts'
import { migrate18to19 } from './structured-lists.ts'

test('lists that were text become rows, also where an instance overrides them', () => {
  const trend = { type: 'core.trend', props: { colors: 'red', y2: ['a, b'] } }
  expect(convert(migrate18to19, trend)).toEqual([
    { type: 'core.trend', props: { colors: [{ color: 'red' }], y2: ['a, b'] } },
  ])
  expect(convertOverride(migrate18to19, trend, { props: { colors: 'blue', title: 'a,b' } })).toEqual({
    child: { props: { colors: [{ color: 'blue' }], title: 'a,b' } },
  })
})
