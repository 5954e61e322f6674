/*
 * Checks in two tables what a lamp shows for a value and what a press writes next. Both draw on
 * the same state lists, one of them read from the widget's own defaults, so changing those
 * defaults shifts the expected results.
 */
import type { Tag } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { lampLook, multistate, nextStateValue, parseStates } from './lamp.tsx'

const defaults = parseStates(multistate.props.find(({ key }) => key === 'states')!.default)
const onOff = parseStates([{ value: ' Off ' }, { value: 'On', color: 'red' }, { value: '' }, 'On'])
const withFault = [...defaults, ...parseStates([{ value: 'fault', label: 'Tripped' }])]
const FAULT_COLOR = 'var(--alarm-2)'

// The flag, not the value, brings the fault color: 2 with the flag gets it even without a fault
// row, while the word 'fault' without the flag gets only the label.
test.each([
  ['a boolean', defaults, true, false, { label: 'Moving', color: '#e2a336' }],
  ['a boolean named by words', onOff, false, false, { label: 'Off', color: undefined }],
  ['a text', defaults, '2', false, { label: 'Open' }],
  ['no such state', defaults, '02', false, { label: 'Unknown', color: undefined }],
  ['a fault with its row', withFault, 2, true, { label: 'Tripped', color: FAULT_COLOR }],
  ['a fault without a row', defaults, 2, true, { label: 'Open', color: FAULT_COLOR }],
  ['the word fault as a value', withFault, 'fault', false, { label: 'Tripped', color: undefined }],
])('a lamp shows %s', (_, states, value, isFault, look) => {
  expect(lampLook(states, value, isFault, 'Unknown')).toMatchObject(look)
})

// A boolean cannot take 2, so after true the default states go back to false.
test.each([
  ['the next state', withFault, 1, 'int16', 2],
  ['after the last state the first, never the fault', withFault, 2, 'int16', 0],
  ['the first state when the value is unknown', withFault, null, 'int16', 0],
  ['only what a boolean can take', defaults, true, 'bool', false],
  ['a boolean for a word', onOff, true, 'bool', false],
  ['a text as it stands', defaults, '0', 'string', '1'],
  ['nothing without states', [], 0, 'int16', undefined],
])('a press writes %s', (_, states, current, dataType, written) => {
  // `toBe` tells '1' from 1, so the type of the written value is checked too.
  expect(nextStateValue(states, current, { dataType } as Tag)).toBe(written)
})
