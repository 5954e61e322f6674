/*
 * Supplies the gallery's value displays, multistate lamps and bar charts. The first rows let
 * inStates vary the quality and presence of a value for one element. The lamps and charts name
 * their tags directly, because they show particular states or several tags at once.
 */
import { type GalleryFamily, type GalleryRow, inStates } from './samples.ts'

/**
 * States are keyed by text while the lamps bind to on and off tags, so off has to match '0' and on
 * '1'. The first symbol is a bare line and the second a closed body, hence the captions "Line" and
 * "Body".
 */
const SYMBOLS = [
  { value: '0', label: 'Closed', color: '#8a8f98', svg: 'M4,12 H28' },
  { value: '1', label: 'Open', color: '#3d9a6a', svg: 'M4,8 H28 V16 H4 Z' },
]
/**
 * 'fault' is a key beside the two values. The "Fault" lamp reaches it through a separate `fault`
 * binding, although its value is on at the same time.
 */
const RUNS = [
  { value: '0', label: 'Stopped' },
  { value: '1', label: 'Running', color: 'var(--hmi-value)' },
  { value: 'fault', label: 'Tripped' },
]
/**
 * `props` comes after the default states, so the symbol samples can put SYMBOLS in place of RUNS.
 */
const lamp = (caption: string, props: object, tags: Record<string, string>): GalleryRow[number] => ({
  caption,
  element: { type: 'core.multistate', w: 120, h: 32, props: { states: RUNS, ...props }, tags },
})

/**
 * One bar for each condition of a number, so a single chart shows normal, alarm, empty, bad and
 * uncertain bars side by side.
 */
const BARS = ['Live.number', 'Alarm.number', 'NoValue.number', 'Bad.number', 'Uncertain.number']

export const indicators: GalleryFamily = {
  rows: [
    inStates({ type: 'core.value', w: 180, h: 76, props: { label: 'Inflow' } }, { value: 'number' }),
    inStates({ type: 'core.value', w: 180, h: 88, props: { sparkline: true } }, { value: 'number' }),
    inStates(
      { type: 'core.value', w: 180, h: 88, props: { label: 'Inflow', compact: true, sparkline: true } },
      { value: 'number' },
    ),
    inStates({ type: 'core.value', w: 180, h: 56, props: { compact: true } }, { value: 'text' }),
    inStates({ type: 'core.multistate', w: 180, h: 48, props: { states: RUNS } }, { value: 'on' }),
    inStates(
      { type: 'core.multistate', w: 180, h: 48, props: { states: RUNS, mode: 'button' } },
      { value: 'on' },
    ),
    [
      lamp('Off', {}, { value: 'Live.off' }),
      lamp('On', {}, { value: 'Live.on' }),
      lamp('Fault', {}, { value: 'Live.on', fault: 'Live.on' }),
      lamp('No such state', {}, { value: 'Live.number' }),
      lamp('Square', { body: 'square' }, { value: 'Live.on' }),
      lamp('Line', { mode: 'symbol', states: SYMBOLS }, { value: 'Live.off' }),
      lamp('Body', { mode: 'symbol', states: SYMBOLS }, { value: 'Live.on' }),
    ],
    [
      {
        caption: 'Bars',
        element: { type: 'core.barChart', w: 420, h: 180, props: { label: 'Levels', tags: BARS } },
      },
      {
        caption: 'Horizontal',
        element: {
          type: 'core.barChart',
          w: 420,
          h: 180,
          props: { label: 'Levels', tags: BARS, orientation: 'horizontal', min: -50 },
        },
      },
    ],
  ],
}
