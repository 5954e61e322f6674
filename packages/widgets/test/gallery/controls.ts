/*
 * Supplies the gallery's input widgets, the login form and the user badges. The first rows pass an
 * element to inStates with the kind of value that its binding takes, which yields the row of
 * states. The later rows list single cases by hand, each tied to one named tag, and the project at
 * the end defines the extra tags that these cases need.
 */
import { type GalleryFamily, type GalleryRow, inStates, type SampleElement } from './samples.ts'

/**
 * The radio and the combo share these options and the same kind of value, so their rows can be
 * compared state by state.
 */
const OPTIONS = [
  { value: 'P-101', label: 'Pump 1' },
  { value: 'P-102', label: 'Pump 2' },
]
const sample = (caption: string, element: SampleElement): GalleryRow[number] => ({ caption, element })

/**
 * Note has no initial value, which leaves its input free to show the placeholder. Fixed and
 * Fixed.number have access 'R' and feed the two read-only samples with 'B-2041' and 40. The
 * samples with textScale 1.5 are taller to make room: the numeric input goes from 64 to 64 × 1.5 =
 * 96.
 */
export const controls: GalleryFamily = {
  rows: [
    inStates(
      {
        type: 'core.toggle',
        w: 210,
        h: 64,
        props: { label: 'Chlorine dosing', offText: 'Off', onText: 'On' },
      },
      { value: 'on' },
    ),
    inStates({ type: 'core.setpoint', w: 210, h: 72, props: { label: 'Start level' } }, { value: 'number' }),
    inStates({ type: 'core.slider', w: 210, h: 60, props: { label: 'Speed setpoint' } }, { value: 'number' }),
    inStates({ type: 'core.textInput', w: 210, h: 64, props: { label: 'Batch' } }, { value: 'text' }),
    inStates({ type: 'core.numericInput', w: 210, h: 64, props: { label: 'Dose' } }, { value: 'number' }),
    inStates({ type: 'core.checkbox', w: 210, h: 40, props: { label: 'Wash after stop' } }, { value: 'on' }),
    inStates(
      { type: 'core.radio', w: 210, h: 64, props: { label: 'Duty', options: OPTIONS } },
      { value: 'text' },
    ),
    inStates(
      { type: 'core.combo', w: 210, h: 64, props: { label: 'Duty', options: OPTIONS } },
      { value: 'text' },
    ),
    [
      sample('Off', { type: 'core.toggle', w: 210, h: 40, props: {}, tags: { value: 'Live.off' } }),
      sample('Off', { type: 'core.checkbox', w: 120, h: 40, tags: { value: 'Live.off' } }),
      sample('Placeholder', {
        type: 'core.textInput',
        w: 210,
        h: 64,
        props: { label: 'Note', placeholder: 'Anything unusual' },
        tags: { value: 'Note' },
      }),
      sample('Read-only', { type: 'core.textInput', w: 210, h: 64, tags: { value: 'Fixed' } }),
      sample('Read-only', { type: 'core.slider', w: 210, h: 60, tags: { value: 'Fixed.number' } }),
      sample('Text × 1.5', {
        type: 'core.numericInput',
        w: 210,
        h: 96,
        textScale: 1.5,
        tags: { value: 'Live.number' },
      }),
      sample('Text × 1.5', {
        type: 'core.setpoint',
        w: 210,
        h: 96,
        textScale: 1.5,
        tags: { value: 'Live.number' },
      }),
    ],
    [
      sample('Login form', {
        type: 'core.loginForm',
        w: 360,
        h: 300,
        props: { subtitle: 'Your actions are recorded in the audit trail.' },
      }),
      sample('User badge', { type: 'core.userBadge', w: 200, h: 40 }),
      sample('Role', { type: 'core.userBadge', w: 160, h: 40, props: { show: 'role' } }),
    ],
  ],
  project: {
    tags: [
      { name: 'Note', dataType: 'string', source: { type: 'memory' }, access: 'RW' },
      { name: 'Fixed', dataType: 'string', source: { type: 'memory', initial: 'B-2041' }, access: 'R' },
      { name: 'Fixed.number', dataType: 'int16', source: { type: 'memory', initial: 40 }, access: 'R' },
    ],
  },
}
