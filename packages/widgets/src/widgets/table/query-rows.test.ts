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

test('another value of a parameter brings its own rows at once, and never those of the one before', async () => {
  const clock = new WindowTestClock()
  const values = new Map([['Order', { v: 1 }]])
  let changed = () => {}
  let answerMs = 10
  const call = async () => {
    const order = values.get('Order')!.v
    await new Promise<void>((resolve) => clock.after(answerMs, resolve))
    return { ...result, rows: [[order]], refreshMs: 3_600_000 }
  }
  const watch = (_tag: string, onChange: () => void) => {
    changed = onChange
    return () => {}
  }
  const shown: unknown[] = []
  startQueryPoll(
    { ...pollOf(call), client: { call, values, watch } as never, tags: ['Order'] },
    (state) => shown.push(state.kind === 'ok' ? state.result.rows[0]![0] : state.kind),
    clock,
  )
  const choose = async (order: number, ms: number) => {
    values.set('Order', { v: order })
    changed()
    await clock.pass(ms)
  }
  await clock.pass(10)
  await choose(2, 10)
  expect(shown).toEqual([1, 2])
  answerMs = 1000
  await choose(3, 500)
  await choose(4, 1500)
  expect(shown).toEqual([1, 2, 'loading', 4])
  await choose(4, 10_000)
  expect(shown).toHaveLength(4)
})

test.each([10, 250])(
  'a parameter that never stands still neither hides the rows nor floods the database (%i ms for an answer)',
  async (answerMs) => {
    const clock = new WindowTestClock()
    const values = new Map([['Weight', { v: 0 }]])
    let changed = () => {}
    let questions = 0
    let weighed = 0
    const call = async () => {
      questions += 1
      weighed = values.get('Weight')!.v
      await new Promise<void>((resolve) => clock.after(answerMs, resolve))
      return { ...result, refreshMs: 60_000 }
    }
    const watch = (_tag: string, onChange: () => void) => {
      changed = onChange
      return () => {}
    }
    const shown: string[] = []
    startQueryPoll(
      { ...pollOf(call), client: { call, values, watch } as never, tags: ['Weight'] },
      ({ kind }) => shown.push(kind),
      clock,
    )
    const weigh = async (times: number) => {
      for (let time = 0; time < times; time += 1) {
        values.set('Weight', { v: values.get('Weight')!.v + 1 })
        changed()
        await clock.pass(100)
      }
    }
    await weigh(110)
    questions = 0
    shown.length = 0
    await weigh(300)
    expect([...new Set(shown)]).toEqual(['ok'])
    expect(shown.length).toBeGreaterThan(4)
    expect(questions).toBeLessThan(7)
    await clock.pass(5300)
    expect(weighed).toBe(values.get('Weight')!.v)
  },
)
