import { roundDecimals } from '@zelmora/basics'
import { expect, test } from 'vitest'
import { textWidth } from '../../screen/text-measure.ts'
import { fitLabel, fitLine, fitNumber, fitWords, READABLE_SIZE } from './text-fit.ts'

test('a label is cut where its room ends', () => {
  expect(fitLabel('Tank', 23.3, 12)).toBe('Ta…')
  expect(fitLabel('Storage tank level 3', 93, 12)).toBe('Storage tank…')
  expect(fitLabel('Tank', 8, 12)).toBe('')
})

test('a number is never shown shorter than it is', () => {
  const caption = '123,456.7'
  const sizes = Array.from({ length: 200 }, (_, room) =>
    fitNumber({ caption, units: 'm³/h', size: 20, unitsSize: 10 }, room),
  )
  for (const [room, fitted] of sizes.entries()) {
    expect([caption, '###']).toContain(fitted.caption)
    expect(fitted.width).toBeLessThan(room + 0.001)
    if (fitted.caption === caption) expect(fitted.size).toBeGreaterThanOrEqual(READABLE_SIZE)
  }
  const looks = sizes.map(({ caption, units }) => `${caption} ${units}`)
  expect([...new Set(looks)]).toEqual(['### ', '123,456.7 ', '123,456.7 m³/h'])
})

test('a missing value does not pass for a number without room', () => {
  expect(fitNumber({ caption: '– – –', units: '', size: 14, unitsSize: 7 }, 9).caption).toBe('– – –')
})

test('a label that was made smaller to fit is not cut as well', () => {
  const label = 'Wet well LT-101'
  const rooms = Array.from({ length: 40 }, (_, index) => 0.7 * textWidth(label, 18) + index)
  const shown = rooms.map((room) => fitLabel(label, room, roundDecimals(fitLine(label, 18, room), 2)))
  expect(new Set(shown)).toEqual(new Set([label]))
})

test('words shrink before they break', () => {
  const box = { w: 118, h: 50 }
  expect(fitWords('Start', 14, box)).toBe(14)
  const size = fitWords('Störungsquittierung', 14, box)
  expect(size).toBeLessThan(14)
  expect(textWidth('Störungsquittierung', size)).toBeLessThanOrEqual(box.w)
  expect(fitWords('Start the second pump by hand', 21, box)).toBeLessThan(21)
  expect(fitWords('Rindfleischetikettierungsgesetz', 14, box)).toBe(READABLE_SIZE)
  // The text takes two lines, and a line may end after any of these characters.
  expect(fitWords('污水处理厂一号进水泵房手动启动与停止控制按钮', 14, box)).toBe(14)
})
