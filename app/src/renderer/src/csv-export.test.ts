/*
 * Tests that texts with quotes, commas and line breaks stay in one CSV column, that formulas turn
 * into texts, and that a saved file starts with a byte order mark. A small column counter stands
 * for a spreadsheet that does not understand backslashes.
 */
import { expect, test, vi } from 'vitest'
import { bareCell, csvCell, literalCell, saveCsv } from './csv-export.ts'

/** The number of columns that spreadsheets make of a line. They know only doubled quotes. */
function columns(line: string): number {
  let count = 1
  let isQuoted = false
  for (let index = 0; index < line.length; index++) {
    // A quote opens a quoted cell only at the start of that cell. Elsewhere it is an ordinary
    // character, as in `5"`.
    const isStart = index === 0 || line[index - 1] === ','
    // Inside quotes a doubled quote is skipped as a pair, so it does not end the cell.
    if (isQuoted && line.startsWith('""', index)) index++
    else if (line[index] === '"' && (isQuoted || isStart)) isQuoted = !isQuoted
    else if (line[index] === ',' && !isQuoted) count++
  }
  return count
}

const NASTY = [
  'valve "A", closed',
  'x",=HYPERLINK("a")',
  'pipe of 5"',
  'a "b" c',
  'two\nlines',
  'back\\slash',
  '"',
]

test.each(NASTY)('%j stays one column, whoever reads it', (text) => {
  expect(JSON.parse(literalCell(text))).toBe(text)
  for (const cell of [literalCell, bareCell, csvCell]) {
    // The second cell makes a run-on visible: if the quotes are misread, `end` is swallowed and
    // the count is 1, or a comma in the text makes it 3.
    const line = `${cell(text)},end`
    expect([columns(line), bareCell(text).includes('\n')]).toEqual([2, false])
  }
})

test('texts stay readable, numbers stay numbers, and formulas become texts', () => {
  expect([literalCell('a "b" c'), csvCell('5"'), bareCell('LT-101')]).toEqual([
    '"a \\"b\\" c"',
    '"5"""',
    'LT-101',
  ])
  // A sign before a number is harmless, but before anything else it may start a formula, so `-a`
  // gets an apostrophe and `-5.2` does not.
  expect(['-5.2', '+3', '=1+1', '@cmd', '-a'].map(bareCell)).toEqual(['-5.2', '+3', "'=1+1", "'@cmd", "'-a"])
  expect(literalCell('=1,2')).toBe('"\'=1,2"')
})

test('a saved table tells spreadsheets its character set', async () => {
  const saveFile = vi.fn(async () => 'usb/report.csv')
  vi.stubGlobal('window', { zm: { saveFile } })
  expect(await saveCsv('report.csv', 'Units\n°C')).toBe('usb/report.csv')
  expect(saveFile).toHaveBeenCalledWith(expect.objectContaining({ content: '\uFEFFUnits\n°C' }))
  vi.unstubAllGlobals()
})
