/*
 * A quote goes before a cell that opens like a formula, also after `;` or a line break, while
 * plain numbers stay unchanged.
 */
import { expect, test } from 'vitest'
import { withoutFormulas } from './csv.ts'

test.each([
  ['=1+1', "'=1+1"],
  ['x;=1+1', "x;'=1+1"],
  ['x;"=1+1;y', `x;'"=1+1;y`],
  ['1;-5;2', '1;-5;2'],
  ['-1.234,5;+3e-7', '-1.234,5;+3e-7'],
  ['＝1+1', "'＝1+1"],
  ['x\r\n=1+1\ny', "x\r\n'=1+1\ny"],
  ['\r=1+1', "'\r'=1+1"],
  ['-5;-5+cmd', "-5;'-5+cmd"],
])('%j runs nothing in a spreadsheet, whatever separates its columns', (text, safe) => {
  expect(withoutFormulas(text)).toBe(safe)
})
