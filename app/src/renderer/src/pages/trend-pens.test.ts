/*
 * Checks the pure helpers behind the trends page: which pens it begins with, how a selection
 * changes, what a pen held at a given time, and how times and samples are written. Nothing is
 * rendered and no engine is asked.
 */
import { Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { tickText } from './trend-chart.tsx'
import { trendLines } from './trend-export.ts'
import { firstPens, valueAt, withPenToggled } from './trend-pens.ts'

const recorded = (name: string, dataType = 'float64') => ({
  name,
  dataType,
  source: { type: 'memory' },
  historian: { enabled: true },
})

/**
 * The start screen is second in the list, so taking simply the first screen would fail the tests.
 */
function projectWith(tags: string[] | undefined): Project {
  const trend = { id: 't', type: 'core.trend', x: 0, y: 0, w: 1, h: 1, props: { tags } }
  return Project.parse({
    schemaVersion: SCHEMA_VERSION,
    id: 'p',
    name: 'P',
    settings: { startScreen: 'start' },
    tags: ['A', 'B', 'C', 'D'].map((name) => recorded(name)).concat(recorded('Text', 'string')),
    screens: [
      { id: 'other', name: 'O', width: 16, height: 16 },
      { id: 'start', name: 'S', width: 16, height: 16, elements: [trend] },
    ],
  })
}

// `Text` is a string tag and `unknown` no tag at all, so both drop out, while `D` stays before `B`
// as on the screen. If nothing usable is left, the first three candidates stand in.
test.each([
  [
    ['D', 'Text', 'unknown', 'B'],
    ['D', 'B'],
  ],
  [['Text'], ['A', 'B', 'C']],
  [undefined, ['A', 'B', 'C']],
])('a start screen with the pens %j begins with %j', (shown, pens) => {
  expect(firstPens(projectWith(shown))).toEqual(pens)
})

test('a ninth pen drops the first one, and a pen that is listed twice goes at once', () => {
  const eight = [...'abcdefgh']
  expect(withPenToggled(eight, 'i')).toEqual([...'bcdefghi'])
  expect(withPenToggled(['a', 'b', 'a'], 'a')).toEqual(['b'])
})

/**
 * The `null` at 2000 is the bad sample: it blanks the pen until 3000.
 */
const series = { tag: 'A', ts: [1000, 2000, 3000], v: [1, null, 0.5], decimated: false }

test('a pen keeps its value until the next sample, and has none after a bad one', () => {
  expect([999, 1000, 1999, 2500, 9000].map((time) => valueAt(series, time))).toEqual([null, 1, 1, null, 0.5])
})

test('every sample is exported with its time in UTC', () => {
  expect(trendLines(series).slice(0, 2)).toEqual([
    'A,1970-01-01T00:00:01.000Z,1',
    'A,1970-01-01T00:00:02.000Z,null',
  ])
})

// Built from local date parts, where month 2 is March.
test('midnight is told by its date', () => {
  const midnight = new Date(2026, 2, 12).getTime() / 1000
  expect([tickText(midnight, 3600), tickText(midnight + 3600, 3600), tickText(midnight + 5, 5)]).toEqual([
    '03-12',
    '01:00',
    '00:00:05',
  ])
})
