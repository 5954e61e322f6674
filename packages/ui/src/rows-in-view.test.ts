/*
 * Checks which range of rows is drawn at a row height of 28 pixels, including scroll positions
 * before the first row and past the last.
 */
import { expect, test } from 'vitest'
import { rowsInView } from './rows-in-view.ts'

// Further down, the start is floor((1000 - 280) / 28) = 25 and the end is ceil((1000 + 100 + 280 +
// 280) / 28) = 60; results outside 0 to the count are clamped.
test.each([
  ['at the top', 1000, { top: 0, height: 280 }, { start: 0, end: 24 }],
  ['further down', 1000, { top: 1000, height: 280 }, { start: 25, end: 60 }],
  ['at the end', 60, { top: 1400, height: 280 }, { start: 40, end: 60 }],
  ['while it bounces', 1000, { top: -500, height: 280 }, { start: 0, end: 6 }],
  ['after most rows have gone', 3, { top: 9000, height: 280 }, { start: 3, end: 3 }],
])('only the rows in view and some around them are drawn: %s', (_where, count, view, drawn) => {
  expect(rowsInView(count, { ...view, rowHeight: 28 })).toEqual(drawn)
})
