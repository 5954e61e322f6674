/*
 * Checks that both older lamp types turn into `core.multistate` with complete state rows, first
 * for whole elements and then for changes to a master's child, where only the properties touched
 * by the change may appear.
 */
import { expect, test } from 'vitest'
import { convert, convertOverride } from '../../test-support/migration-steps.ts'
import { migrate24to25 } from './lamps.ts'

const off = (label: string) => ({ value: '0', label, color: 'var(--hmi-text-dim)' })
const on = (label: string, color = 'var(--hmi-equip-on)') => ({ value: '1', label, color })
const digital = (onColor = 'var(--hmi-equip-on)', offColor = 'var(--hmi-track)') => [
  { value: '1', label: 'On', color: onColor },
  { value: '0', label: 'Off', color: offColor },
  { value: 'fault', label: 'Fault', color: 'var(--alarm-2)' },
]

// An empty offText is a valid label and stays, whereas the number 5 falls back to 'ON'; a stored
// mode gives way to 'indicator'. Colours are trimmed, and a blank one counts as unset.
test.each([
  ['core.indicator', undefined, { body: 'round', states: [off('OFF'), on('ON')] }],
  [
    'core.indicator',
    { offText: '', onText: 5, onTone: 'alarm', mode: 'button' },
    { body: 'round', states: [off(''), on('ON', 'var(--alarm-2)')] },
  ],
  ['core.indicator', { onTone: 'ok' }, { body: 'round', states: [off('OFF'), on('ON', 'var(--ok)')] }],
  ['core.digIO', undefined, { body: 'round', states: digital() }],
  [
    'core.digIO',
    { onColor: ' #30a46c ', offColor: ' ', shape: 'square', showLabel: false, label: 'Pump' },
    { body: 'square', states: digital('#30a46c'), label: '' },
  ],
  ['core.digIO', { showLabel: true, label: 'Pump' }, { body: 'round', states: digital(), label: 'Pump' }],
])('%s %j', (type, props, after) => {
  expect(convert(migrate24to25, { type, props })).toEqual([
    { type: 'core.multistate', props: { mode: 'indicator', ...after } },
  ])
})

// Rows are written whole: changing offColor to blue repeats the master's red for the on state. A
// label depends on both sides: showing it again brings back the master's 'P1', while a new 'P2'
// under a master that hides its label becomes empty.
test.each([
  [
    { type: 'core.indicator', props: { offText: 'Stopped' } },
    { onText: 'Running' },
    { states: [off('Stopped'), on('Running')] },
  ],
  [{ type: 'core.digIO', props: { onColor: 'red' } }, { showLabel: false }, { label: '' }],
  [
    { type: 'core.digIO', props: { onColor: 'red' } },
    { offColor: 'blue' },
    { states: digital('red', 'blue') },
  ],
  [{ type: 'core.digIO' }, { shape: 'square', showLabel: true }, { body: 'square' }],
  [{ type: 'core.digIO', props: { showLabel: false, label: 'P1' } }, { showLabel: true }, { label: 'P1' }],
  [{ type: 'core.digIO', props: { showLabel: false, label: 'P1' } }, { label: 'P2' }, { label: '' }],
  [{ type: 'core.digIO', props: { label: 'P1' } }, { label: 'P2' }, { label: 'P2' }],
])('a change to %j: %j', (child, props, after) => {
  expect(convertOverride(migrate24to25, child, { props })).toEqual({ child: { props: after } })
})
