/*
 * Checks how database values become JSON cells and how a result keeps to its limits. Single values
 * and JSON texts are compared with fixed cells, and ResultBuilder's size count is compared with
 * the length of real JSON text for many generated rows.
 */
import { randomText, seededRandom } from '@zelmora/basics/test-support'
import { expect, test } from 'vitest'
import { jsonText, normalizeValue, ResultBuilder, uniqueColumns } from './query-result.ts'

// 2 ** 53 - 1 is the largest safe integer, so the next bigint becomes text. The Buffer row is a
// view into a longer one: only its two bytes "el" may be encoded.
test.each([
  [undefined, null],
  [Number.NaN, 'NaN'],
  [Number.NEGATIVE_INFINITY, '-Infinity'],
  [2n ** 53n - 1n, 2 ** 53 - 1],
  [2n ** 53n, '9007199254740992'],
  [new Date(Date.UTC(2025, 0, 2, 3, 4, 5)), '2025-01-02T03:04:05.000Z'],
  [new Date(Number.NaN), null],
  [Buffer.from('Zelmora').subarray(1, 3), 'ZWw='],
  [{ a: [1n, null] }, '{"a":["1",null]}'],
  [() => 1, null],
])('the cell %o arrives as %o', (value, cell) => {
  expect(normalizeValue(value)).toBe(cell)
})

test.each([
  ['{ "id": 9007199254740993, "a \\" b" : " x  y" }', '{"id":9007199254740993,"a \\" b":" x  y"}'],
  ['9007199254740993', '9007199254740993'],
  ['12.50', 12.5],
  ['" text "', ' text '],
  ['null', null],
])('the JSON document %s arrives as %o', (text, cell) => {
  expect(jsonText(text)).toBe(cell)
})

test('columns get names of their own', () => {
  // The second "id" has taken "id_2" already, so the real "id_2" becomes "id_2_2".
  expect(uniqueColumns(['id', 'id', '', 'id_2'])).toEqual(['id', 'id_2', 'column_3', 'id_2_2'])
})

test('a result ends at its limits', () => {
  const builder = new ResultBuilder({ maxRows: 2, maxBytes: 1000 })
  builder.setColumns(['a'])
  builder.setColumns(['later'])
  expect([builder.push([1]), builder.push([2])]).toEqual([true, true])
  expect(builder.result()).toMatchObject({ columns: ['a'], rows: [[1], [2]], truncated: false })
  // The row limit is checked before the size, so this large row ends the result instead of
  // throwing.
  expect(builder.push(['x'.repeat(2000)])).toBe(false)
  expect(builder.result()).toMatchObject({ rows: [[1], [2]], truncated: true })
})

test('the size is that of the JSON text, which is never made', () => {
  const random = seededRandom(1)
  const cells = [null, true, -0, 1e21, 0.1, '', 'a', '"\\', '\n\u0001\u007f', 'é😀', '\ud800']
  for (let round = 0; round < 300; round += 1) {
    const cell = () =>
      random(2) ? cells[random(cells.length)] : randomText(random, ['a', '"', '\t', '\udfff'], 5)
    const rows = Array.from({ length: random(4) }, () => Array.from({ length: random(4) }, cell))
    // The first 2 stands for the outer brackets, and each row adds one for a comma, even the last.
    // A single row [null] gives 2 + 5 + 6 + 1 = 14.
    const size = 2 + '["a"]'.length + rows.reduce((sum, row) => sum + JSON.stringify(row).length + 1, 0)
    const collect = (maxBytes: number) => {
      const builder = new ResultBuilder({ maxRows: 10, maxBytes })
      builder.setColumns(['a'])
      for (const row of rows) builder.push(row)
    }
    collect(size)
    // One unit less must fail. Without rows nothing is pushed, and only `push` checks the size.
    if (rows.length > 0) expect(() => collect(size - 1)).toThrow('The result is larger than 0 MiB')
  }
})
