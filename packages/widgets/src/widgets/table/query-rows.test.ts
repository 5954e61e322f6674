import type { RequestOptions, TableRowsResult } from '@zelmora/plugin-api'
import { expect, test } from 'vitest'
import { settled, WindowTestClock } from '../../../test-support/window-test-clock.ts'
import { EngineError } from '../../engine/engine-client.ts'
import {
  filterQueryRows,
  type QueryState,
  queryColumnsOf,
  queryCsv,
  queryTableView,
  startQueryPoll,
} from './query-rows.ts'

const result: TableRowsResult = {
  status: 'ok',
  columns: ['line', 'qty'],
  rows: [
    ['Line2', 5],
    [null, true],
  ],
  truncated: true,
  ts: 0,
  refreshMs: 200,
}
const project = {
  dbQueries: [{ id: 'q', name: 'Output', databaseId: 'd' }],
  databases: [{ id: 'd', kind: 'mssql' }],
}
const view = (state: QueryState, props: object = { query: 'q' }, mode = 'live', locale = 'en') =>
  queryTableView({ mode, project, el: { props }, locale } as never, state)

test('the chosen columns are shown, also twice or without a value', () => {
  const queryColumns = ['qty', { column: 'qty', label: ' Count ' }, { column: 'gone' }, { label: 'x' }]
  expect(view({ kind: 'ok', result }, { query: 'q', queryColumns })).toMatchObject({
    headers: ['qty', 'Count', 'gone'],
    cells: [
      ['5', '5', ''],
      ['true', 'true', ''],
    ],
    note: 'Showing the first 2 rows: the query stops there.',
  })
  expect(queryColumnsOf({ queryColumns: 'line,\nqty' })).toHaveLength(2)
  expect(filterQueryRows(view({ kind: 'ok', result }).cells, 'LINE')).toEqual([0])
})

// Searches find accents without typing them, since a panel has no keyboard for each language.
test.each([
  ['fernandez', [0]],
  [' MUÑ', [1]],
  ['Ferń', [0, 2]],
  ['SICAK', [3]],
  ['sicak', [3]],
  ['ışık', [4]],
  ['STRASSE', [5]],
  ['STRAẞE', [5]],
  ['ΠΙΕΣ', [6]],
])('a search for "%s" minds neither capitals nor accents', (search, found) => {
  const names = ['Fernández', 'Muñoz', 'Fern', 'En sıcak oda', 'Işık', 'Walzstraße', 'Πίεση']
  const cells = names.map((name) => [name])
  expect(filterQueryRows(cells, search)).toEqual(found)
})

test('numbers look alike whatever type their column has, and texts stay as they are', () => {
  const rows = [
    [1.234, '1.234', '1.234'],
    [null, null, null],
    [-5, '-5.000', 'v5.0'],
    ['NaN', 'NaN', 'NaN'],
  ]
  const columns = ['double', 'numeric', 'version']
  const state: QueryState = { kind: 'ok', result: { ...result, columns, decimals: [1], rows } }
  expect(view(state, { query: 'q', queryColumns: 'version,numeric,double' }, 'live', 'de')).toMatchObject({
    cells: [
      ['1.234', '1,234', '1,234'],
      ['', '', ''],
      ['v5.0', '-5,000', '-5'],
      ['NaN', 'NaN', 'NaN'],
    ],
    raw: [
      ['1.234', 1.234, 1.234],
      [null, null, null],
      ['v5.0', -5, -5],
      ['NaN', 'NaN', 'NaN'],
    ],
  })
})

test.each<[object, string, QueryState, object]>([
  [{}, 'live', { kind: 'loading' }, { headers: ['Query'], note: 'Choose a database query for this table.' }],
  [{ query: 'q' }, 'design', { kind: 'loading' }, { headers: ['Query: Output'], cells: [['…']] }],
  [{ query: 'q' }, 'live', { kind: 'error', error: '' }, { note: 'Query failed (db_error)' }],
  [
    { query: 'q' },
    'live',
    { kind: 'preview_unavailable' },
    { note: 'Rows from SQL Server databases appear on a station. Studio Preview cannot reach them.' },
  ],
])('a table of %j in %s mode tells that it is %j', (props, mode, state, shown) => {
  expect(view(state, props, mode)).toMatchObject(shown)
})

test('rows are exported with plain numbers, and without an answer the reason is told', () => {
  const ctx = { mode: 'live', project, el: { props: { query: 'q' } }, locale: 'de' }
  const csv = (state: QueryState) => queryCsv(ctx as never, state, [1, 0])
  const rows = [['Line2', 82.375], result.rows[1]!]
  expect(csv({ kind: 'ok', result: { ...result, rows } })).toContain('line,qty\r\n,true\r\nLine2,82.375\r\n')
  expect(() => csv({ kind: 'loading' })).toThrow('Loading rows…')
  expect(() => csv({ kind: 'error', error: 'unavailable' })).toThrow('Query failed (unavailable)')
})

const pollOf = (call: object) => ({
  client: { call, values: new Map(), watch: () => () => {} } as never,
  screenId: 's',
  elementId: 'e',
  refreshMs: 3000,
  tags: [],
})

test('the rows are asked for again after each answer, also after a failure', async () => {
  const clock = new WindowTestClock()
  const states: string[] = []
  const answers = [
    result,
    new EngineError('forbidden', 'no'),
    new EngineError('unknown_method', 'no'),
    result,
  ]
  const counted: boolean[] = []
  const call = async (_method: string, _params: object, { background }: RequestOptions) => {
    counted.push(!background)
    const answer = answers.shift()!
    if (answer instanceof EngineError) throw answer
    return answer
  }
  startQueryPoll(
    pollOf(call),
    (state) => states.push(state.kind === 'error' ? state.error : state.kind),
    clock,
  )
  await settled()
  expect(states).toEqual(['ok'])
  await clock.pass(999)
  expect(states).toHaveLength(1)
  await clock.pass(1)
  expect(states).toEqual(['ok', 'forbidden'])
  await clock.pass(10_000)
  expect(states).toEqual(['ok', 'forbidden', 'unsupported'])
  // Only the first question counts: a screen that is left open must not keep its user signed in.
  expect(counted).toEqual([true, false, false])
})

test('rows that are refreshed every hour are asked for again soon after a failure', async () => {
  const clock = new WindowTestClock()
  const answers = [{ ...result, status: 'error' as const, error: 'unavailable' }, result]
  const states: string[] = []
  const call = async () => ({ ...answers.shift(), refreshMs: 3_600_000 })
  startQueryPoll(pollOf(call), ({ kind }) => states.push(kind), clock)
  await settled()
  await clock.pass(60_000)
  expect([states, answers]).toEqual([['error', 'ok'], []])
})

test('an ended poll tells nothing more', async () => {
  const states: unknown[] = []
  startQueryPoll(
    pollOf(async () => result),
    (state) => states.push(state),
    new WindowTestClock(),
  )()
  await settled()
  expect(states).toEqual([])
})

/** A table whose query has one parameter. Its rows hold the value that they were asked for with. */
function tableWithParameter({ refreshMs = 3_600_000, answerMs = 10 } = {}) {
  const clock = new WindowTestClock()
  const values = new Map([['P', { v: 1 }]])
  let changed = () => {}
  const table = {
    clock,
    answerMs,
    /** The values that the database was asked for. */
    asked: [] as number[],
    shown: [] as unknown[],
    async choose(value: number, ms: number) {
      values.set('P', { v: value })
      changed()
      await clock.pass(ms)
    },
  }
  const call = async () => {
    const value = values.get('P')!.v
    table.asked.push(value)
    await new Promise<void>((resolve) => clock.after(table.answerMs, resolve))
    return { ...result, rows: [[value]], refreshMs }
  }
  const watch = (_tag: string, onChange: () => void) => {
    changed = onChange
    return () => {}
  }
  startQueryPoll(
    { ...pollOf(call), client: { call, values, watch } as never, tags: ['P'] },
    (state) => table.shown.push(state.kind === 'ok' ? state.result.rows[0]![0] : state.kind),
    clock,
  )
  return table
}

test('another value of a parameter brings its own rows at once, and never those of the one before', async () => {
  const table = tableWithParameter()
  await table.clock.pass(10)
  await table.choose(2, 10)
  expect(table.shown).toEqual([1, 2])
  table.answerMs = 1000
  await table.choose(3, 500)
  await table.choose(4, 1500)
  expect(table.shown).toEqual([1, 2, 'loading', 4])
  await table.choose(4, 10_000)
  expect(table.shown).toHaveLength(4)
})

test('an order that is reached step by step has its own rows a second later', async () => {
  const table = tableWithParameter()
  for (let order = 2; order < 16; order += 1) await table.choose(order, 400)
  await table.choose(16, 1010)
  expect(table.shown.at(-1)).toBe(16)
})

test.each([10, 250])(
  'a parameter that never stands still neither hides the rows nor floods the database (%i ms for an answer)',
  async (answerMs) => {
    const table = tableWithParameter({ answerMs, refreshMs: 60_000 })
    let weight = 1
    const weigh = async (times: number) => {
      for (let time = 0; time < times; time += 1) {
        weight += 1
        await table.choose(weight, 100)
      }
    }
    await weigh(110)
    table.asked.length = 0
    table.shown.length = 0
    await weigh(300)
    expect(table.shown).not.toContain('loading')
    expect(table.shown.length).toBeGreaterThan(4)
    expect(table.asked.length).toBeLessThan(7)
    await table.clock.pass(5300)
    expect(table.asked.at(-1)).toBe(weight)
  },
)
