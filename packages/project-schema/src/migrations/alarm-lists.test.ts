/*
 * Checks a migration that replaces the `showShelved` switch of alarm lists with a `shelved` entry
 * in `filterStates`. Lists are tested on their own first, then as instance overrides, where the
 * result also depends on the master's props.
 */
import { expect, test } from 'vitest'
import { convert, convertOverride } from '../../test-support/migration-steps.ts'
import { migrate27to28 } from './alarm-lists.ts'

const DEFAULTS = ['UNACK_ACTIVE', 'ACK_ACTIVE', 'UNACK_RTN', 'NORMAL']
const rows = (...states: string[]) => states.map((state) => ({ state }))
const all = rows(...DEFAULTS, 'shelved')

// When the switch is true, the states come out in the order of `DEFAULTS`, without unknown names,
// duplicates or extra fields, and `shelved` goes last. The string 'true' does not switch it on.
// Without the switch, the list is left alone.
test.each([
  [{ showShelved: true }, { filterStates: all }],
  [
    { showShelved: true, filterStates: ['NORMAL', 'UNACK_ACTIVE', 'x', 'NORMAL'] },
    { filterStates: rows('UNACK_ACTIVE', 'NORMAL', 'shelved') },
  ],
  [{ showShelved: true, filterStates: [{ state: 'shelved', note: 1 }] }, { filterStates: rows('shelved') }],
  [{ showShelved: false, filterStates: all }, {}],
  [{ showShelved: 'true', filterStates: ['shelved'] }, {}],
  [
    { showShelved: false, filterStates: rows('UNACK_ACTIVE', 'shelved') },
    { filterStates: rows('UNACK_ACTIVE') },
  ],
  [{ showShelved: false, filterStates: ['UNACK_ACTIVE'] }, { filterStates: ['UNACK_ACTIVE'] }],
  [{ filterStates: ['shelved'] }, { filterStates: ['shelved'] }],
])('%j', (props, after) => {
  expect(convert(migrate27to28, { type: 'core.alarmList', props })).toEqual([
    { type: 'core.alarmList', props: after },
  ])
})

// An instance that repeats its master's switch needs no override, while one that turns it off gets
// an explicit empty list. Spelling out all the defaults also becomes an empty list.
test.each([
  [{}, { showShelved: true }, { filterStates: all }],
  [{ showShelved: true }, { showShelved: true }, {}],
  [{ showShelved: true }, { showShelved: false }, { filterStates: [] }],
  [{}, { showShelved: false }, {}],
  [{}, { showShelved: false, filterStates: DEFAULTS }, { filterStates: [] }],
  [{}, { showShelved: false, filterStates: ['NORMAL'] }, { filterStates: rows('NORMAL') }],
])('on a master with %j an instance with %j', (master, props, after) => {
  const list = { type: 'core.alarmList', props: master }
  expect(convertOverride(migrate27to28, list, { props })).toEqual({ child: { props: after } })
})
