/*
 * Builds the gallery rows for menus, clocks, connection status, switches, faceplates, pages and
 * SVG symbols. Each helper made by sample() fixes a widget type and a size, and the rows vary the
 * props and fields. The project part holds the connections, languages and screens that these
 * samples draw on, some of them by id, so a screen renamed there has to be renamed in the props
 * too.
 */
import { element, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import type { GalleryFamily, GalleryRow } from './samples.ts'

/**
 * The first call fixes type and size, the second makes one sample. The fields are spread last and
 * so override the size: menu('Little room', badged, { w: 240 }) is 240 wide instead of 480 and
 * stays 40 high.
 */
const sample =
  (type: string, w: number, h: number) =>
  (caption: string, props: object = {}, fields: object = {}): GalleryRow[number] => ({
    caption,
    element: { type, w, h, props, ...fields },
  })

const menu = sample('core.navMenu', 480, 40)
const list = sample('core.navMenu', 200, 200)
const clock = sample('core.clock', 160, 40)
const comms = sample('core.commStatus', 180, 32)
const theme = sample('core.themeToggle', 120, 40)
const language = sample('core.langSwitch', 140, 40)
const faceplate = sample('core.faceplate', 240, 160)
const page = sample('core.page', 560, 200)
const symbol = sample('core.svgSymbol', 120, 120)

/**
 * The id repeats that of the 'alarms' screen in the project part below; the two have to change
 * together.
 */
const badged = { badgeAlarms: true, alarmScreenId: 'alarms' }

/**
 * The ids body, blade and name are what mixer() refers to in its parts. The blade runs from -22 to
 * 22 around its own origin, and the group around it moves that origin to 50, 62, so a turn about
 * the origin keeps the blade centred there.
 */
const MIXER = `
  <svg xmlns="http://www.w3.org/2000/svg" width="100" height="100" stroke="#8a8d94" stroke-width="2">
    <style>.tank { fill: none }</style>
    <rect class="tank" x="15" y="15" width="70" height="70" rx="8"/>
    <rect id="body" x="19" y="45" width="62" height="36" rx="5" stroke="none" style="fill: #5e6168"/>
    <g transform="translate(50 62)"><path id="blade" d="M-22 0 H22"/></g>
    <text id="name" x="50" y="34" font-size="12" text-anchor="middle" stroke="none">Mixer</text>
  </svg>`
/**
 * Takes the names of tags, not values. They must be spelled as in samples.ts, where the state 'No
 * value' loses its space and gives 'NoValue.number'. The single colour entry sits at 62.5, the
 * initial value of the number tags there.
 */
const mixer = (caption: string, number: string, text: string) =>
  symbol(caption, {
    svg: MIXER,
    parts: [
      { id: 'body', fill: number },
      { id: 'blade', rotate: number },
      { id: 'name', text },
    ],
    colors: [{ value: 62.5, color: '#3f5a76' }],
  })

/**
 * The 'unit' screen writes its parameter through the text '{name}'. The default is 'P-101', so a
 * faceplate that passes 'P-102' can be told from one that falls back to the default.
 */
export const system: GalleryFamily = {
  rows: [
    [menu('Tabs', badged), menu('Pills', { ...badged, variant: 'pills' })],
    [
      menu('Little room', badged, { w: 240 }),
      list('Vertical tabs', { ...badged, orientation: 'vertical' }),
      list('List', { ...badged, orientation: 'vertical', variant: 'list' }),
    ],
    [
      clock('Clock'),
      clock('12 hours, in Tokyo', { hours: '12', timeZone: 'Asia/Tokyo' }),
      clock('Pattern', { pattern: 'EEE dd.MM.yyyy HH:mm', seconds: false }),
      comms('All connections'),
      comms('Names none that exists', { connections: ['PLC1'] }),
      comms('List', { display: 'list' }, { h: 56 }),
    ],
    [
      theme('Theme'),
      theme('Light', { mode: 'light' }),
      theme('Dark', { mode: 'dark', label: 'Night shift' }),
      theme('Narrow', {}, { w: 40 }),
      language('Language'),
      language('Narrow', {}, { w: 40 }),
    ],
    [
      faceplate('Faceplate', { screenId: 'unit', params: [{ name: 'name', value: 'P-102' }] }),
      faceplate('Waits for its tag', { screenId: 'unit', params: [{ name: 'name', tag: 'Unknown' }] }),
      faceplate('Itself', { screenId: 'system' }),
      sample('core.screenSlot', 240, 160)('Slot without a host'),
    ],
    [page('Page without a host', { page: 'alarms' }), page('Unknown page', { page: 'console' })],
    [
      mixer('Picture', 'Live.number', 'Live.text'),
      mixer('Bad', 'Bad.number', 'Bad.text'),
      mixer('No value', 'NoValue.number', 'NoValue.text'),
      symbol('No picture'),
    ],
  ],
  project: {
    settings: { startScreen: 'system', languages: ['en', 'de', 'fr'] },
    connections: [
      { id: 'plc', name: 'Pump controller', driver: 'modbus-tcp', params: { host: '127.0.0.1' } },
      { id: 'water', name: 'Water quality', driver: 'modbus-tcp', params: { host: '127.0.0.1' } },
    ] as unknown as ProjectDocument['connections'],
    screens: [
      screen('alarms', [], { name: 'Alarms' }),
      screen('trends', [], { name: 'Trends' }),
      screen(
        'unit',
        [
          element('name', 'core.text', { x: 16, y: 16, w: 200, h: 32, props: { text: '{name}', size: 20 } }),
          element('pump', 'core.pump', { x: 100, y: 60, w: 120, h: 140 }),
        ],
        {
          name: 'Pump',
          kind: 'popup',
          width: 320,
          height: 220,
          params: [{ name: 'name', type: 'string', default: 'P-101' }],
        },
      ),
    ] as ProjectDocument['screens'],
  },
}
