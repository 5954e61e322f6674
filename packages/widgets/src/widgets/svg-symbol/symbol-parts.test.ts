import type { TagValue } from '@zelmora/plugin-api'
import { expect, test } from 'vitest'
import { inlineSvg } from './safe-picture.ts'
import { parsePartLines, parseValueColors, resolveSymbolParts } from './symbol-parts.ts'

const colors = parseValueColors([
  { value: 1, color: '#111111' },
  { value: '2', color: 'token:run' },
  { value: '1e3', color: 'red' },
  { value: 3 },
])
const lines = parsePartLines([
  { id: ' a ', fill: 'T', visible: 'T', text: 'T', rotate: 'T' },
  { fill: 'T' },
  1,
])
const partFor = (value: TagValue | undefined, isLive = true) =>
  resolveSymbolParts(lines, () => value, isLive, colors)

test.each<[TagValue | undefined, object]>([
  [2, { fill: 'var(--tok-run)', visible: true, text: '2', rotate: 2 }],
  [' 1 ', { fill: '#111111', visible: true, text: ' 1 ', rotate: 1 }],
  [3, { visible: true, text: '3', rotate: 3 }],
  ['OFF ', { fill: 'OFF', visible: false, text: 'OFF ' }],
  [false, { visible: false, text: 'false' }],
  [true, { fill: '#111111', visible: true, text: 'true' }],
  [Number.NaN, { text: 'NaN' }],
  ['', { text: '' }],
  [null, {}],
  [undefined, {}],
])('a part whose tag has the value %j is drawn as %j', (value, part) => {
  expect(partFor(value)).toEqual([{ id: 'a', ...part }])
})

test('on the editor’s canvas a part only takes its colour', () => {
  expect(partFor(1, false)).toEqual([{ id: 'a', fill: '#111111' }])
})

test.each([
  [' <svg/> ', { text: '<svg/>' }],
  ['DATA:image/svg+xml;base64,PHN2\nZy8+', { text: '<svg/>' }],
  ['data:image/svg+xml,%3Csvg/%3E', { text: '<svg/>' }],
  ['data:image/svg+xml,%E0%A4%A', undefined],
  ['https://plant.example/pump.svg', { url: 'https://plant.example/pump.svg' }],
  ['ftp://plant.example/pump.svg', undefined],
  ['pump.svg', undefined],
  [7, undefined],
])('the picture in %j is %j', (source, picture) => {
  expect(inlineSvg(source)).toEqual(picture)
})
