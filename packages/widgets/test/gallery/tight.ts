/*
 * Builds gallery rows that strain the room inside widgets: long German words, numbers of up to
 * thirteen digits and text at 1.5 times its size. numbers() and controls() each make a whole row
 * and are called twice, with no extra fields and with LARGE, so both rows hold the same samples
 * and differ only in text scale. The project part declares the tags Long, Total and Motor that
 * supply the long readings and an alarm.
 */
import { memoryTag } from '@zelmora/engine/test-support'
import type { GalleryFamily, GalleryRow, SampleElement } from './samples.ts'

/** Long numbers, long words and large text in boxes of the usual sizes. */

const number = (caption: string, type: string, w: number, h: number, props: object = {}, fields = {}) => ({
  caption,
  element: { type, w, h, props: { label: 'Durchfluss', ...props }, tags: { value: 'Long' }, ...fields },
})
/**
 * Binds value to 'Live.on' for each control, whatever its type; the strain comes from the label in
 * props, not from the reading.
 */
const words = (caption: string, type: string, w: number, h: number, props: object, fields = {}) => ({
  caption,
  element: { type, w, h, props, tags: { value: 'Live.on' }, ...fields },
})
/**
 * Goes on the element itself, as one of the fields spread last, and not into its props.
 */
const LARGE = { textScale: 1.5 }

/**
 * The first group reads Long, 123,456.7 in m³/h. The second reads Total, 1,234,567,890,123 in kWh,
 * and binds four input names to it at once, so that one list can serve widgets whose inputs are
 * named differently. Its casts are needed because the mixed inner arrays lose the type of each
 * position. The last sample is 48 px wide, but layOut still gives its column 80 px plus the gap.
 */
const numbers = (fields: object): GalleryRow => [
  number('Value', 'core.value', 124, 72, {}, fields),
  number('Compact', 'core.value', 124, 72, { compact: true, sparkline: true }, fields),
  number('Setpoint', 'core.setpoint', 108, 72, {}, fields),
  number('Slider', 'core.slider', 160, 60, {}, fields),
  number('Bar', 'core.level', 160, 44, {}, fields),
  number('Vertical', 'core.level', 64, 160, { orientation: 'vertical' }, fields),
  number('Vessel', 'core.level', 88, 160, { look: 'vessel' }, fields),
  number('Arc', 'core.level', 140, 140, { look: 'arc' }, fields),
  number('Field', 'core.numericInput', 180, 64, {}, fields),
  ...[
    ['Exchanger', 'core.heatExchanger', 140, 120],
    ['', 'core.heatExchanger', 88, 100],
    ['Drive', 'core.vfd', 120, 140],
    ['Loop', 'core.pidFaceplate', 200, 160],
    ['Value', 'core.value', 180, 76],
    ['Vessel', 'core.level', 88, 160, { look: 'vessel' }],
  ].map(([caption, type, w, h, props]) => ({
    caption: caption as string,
    element: {
      type: type as string,
      w: w as number,
      h: h as number,
      props: { label: 'Wärmetauscher Rücklauf', ...(props as object) },
      tags: Object.fromEntries(['duty', 'speed', 'pv', 'value'].map((input) => [input, 'Total'])),
      ...fields,
    },
  })),
  number('Far too small', 'core.value', 48, 48, { compact: true }, fields),
]

/**
 * STATES is declared further down. That works because it is read when controls() is called, while
 * tight is being built, and by then it has its value; a call placed above STATES would throw.
 */
const controls = (fields: object): GalleryRow => [
  words('Button', 'core.button', 136, 52, { label: 'Störungsquittierung' }, fields),
  words('Two words', 'core.button', 136, 52, { label: 'Pumpe Handbetrieb' }, fields),
  words('Navigation', 'core.navButton', 160, 48, { label: 'Wasserqualität', screenId: 'tight' }, fields),
  words(
    'Toggle',
    'core.toggle',
    220,
    60,
    { label: 'Betriebsart', offText: 'Handbetrieb', onText: 'Automatik' },
    fields,
  ),
  words('Text', 'core.textInput', 200, 64, { label: 'Bemerkung' }, fields),
  words('Combo', 'core.combo', 200, 64, { label: 'Betriebsart' }, fields),
  words('Radio', 'core.radio', 200, 64, { label: 'Betriebsart' }, fields),
  words('Comms', 'core.commStatus', 180, 32, {}, fields),
  words('Lamp', 'core.multistate', 140, 48, { states: STATES, mode: 'button' }, fields),
]

const STATES = [{ value: '1', label: 'Störungsquittierung' }]

/**
 * Only the width varies, and the caption is made from it, so the same title and subtitle can be
 * compared at 320 and 480 px.
 */
const card = (w: number, fields: object): { caption: string; element: SampleElement } => ({
  caption: `Frame, ${w} px`,
  element: {
    type: 'core.frame',
    w,
    h: 80,
    props: { title: 'Abwasserpumpstation Langenfeld', subtitle: 'Automatikbetrieb' },
    ...fields,
  },
})

const banner = (w: number, fields: object): GalleryRow[number] => ({
  caption: `Banner, ${w} px`,
  element: { type: 'core.alarmBanner', w, h: 44, props: { summaryScreenId: 'tight' }, ...fields },
})

/**
 * Each inner array becomes one row in layOut, as high as its tallest sample: a numbers() row takes
 * 24 for the caption, 160 for the vessel and 32 for the gap, 216 in all. Motor starts at 90, above
 * its HI limit of 80, which gives the banners and alarm lists a long message to fit in.
 */
export const tight: GalleryFamily = {
  rows: [
    [banner(1024, LARGE)],
    [banner(1024, {}), banner(600, {})],
    [banner(480, {}), banner(320, {}), banner(600, LARGE)],
    numbers({}),
    numbers(LARGE),
    controls({}),
    controls(LARGE),
    [card(320, {}), card(480, {}), card(320, LARGE)],
    [
      { caption: 'Alarms', element: { type: 'core.alarmList', w: 416, h: 180, ...LARGE } },
      { caption: 'Alarms', element: { type: 'core.alarmList', w: 520, h: 180, props: { maxRows: 1 } } },
      {
        caption: 'Comms',
        element: { type: 'core.commStatus', w: 180, h: 56, props: { display: 'list' }, ...LARGE },
      },
    ],
  ],
  project: {
    connections: [
      { id: 'plc', name: 'Pumpensteuerung Langenfeld', driver: 'modbus-tcp', params: { host: '127.0.0.1' } },
      { id: 'water', name: 'Wasserqualität', driver: 'modbus-tcp', params: { host: '127.0.0.1' } },
    ] as never,
    tags: [
      memoryTag('Motor', {
        source: { type: 'memory', initial: 90 },
        alarms: [
          {
            id: 'hi',
            type: 'HI',
            limit: 80,
            classId: 'high',
            message: 'Motortemperatur Pumpwerk 3 zu hoch',
          },
        ],
      }),
      memoryTag('Long', {
        units: 'm³/h',
        min: 0,
        max: 200_000,
        source: { type: 'memory', initial: 123_456.7 },
      }),
      memoryTag('Total', {
        units: 'kWh',
        min: 0,
        max: 2e12,
        source: { type: 'memory', initial: 1_234_567_890_123 },
      }),
    ],
  },
}
