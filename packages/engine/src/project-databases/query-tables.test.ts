import type { DbCell } from '@zelmora/plugin-api'
import { DbQuery } from '@zelmora/project-schema'
import { beforeEach, expect, test } from 'vitest'
import { TestClock } from '../../test-support/test-clock.ts'
import { DbCallError } from '../base/errors.ts'
import { QueryTables } from './query-tables.ts'

let clock: TestClock
let value: DbCell
/** The queries that were run so far, each with a function that ends it. */
let runs: { values: unknown; end(rows: DbCell[][] | Error): void }[]
let tables: QueryTables

const query = (id: string, refreshMs = 5000) =>
  DbQuery.parse({ id, name: id, databaseId: 'plant', sql: 'SELECT 1', refreshMs })
const read = (id = 'q') => tables.rows(query(id), false)

beforeEach(() => {
  clock = new TestClock()
  value = 1
  runs = []
  tables = new QueryTables({
    clock,
    valuesOf: () => ({ p: value }),
    run: (_query, values) =>
      new Promise((resolve, reject) => {
        const end = (rows: DbCell[][] | Error) => {
          if (rows instanceof Error) reject(rows)
          else resolve({ columns: ['a'], rows, truncated: false, ms: 3 })
        }
        runs.push({ values, end })
      }),
    maxBytes: 150,
  })
})

test('all sessions share one run until its result is old', async () => {
  const both = [read(), read()]
  expect(runs).toHaveLength(1)
  runs[0]!.end([[1]])
  const shown = {
    status: 'ok',
    columns: ['a'],
    rows: [[1]],
    truncated: false,
    ts: clock.now(),
    refreshMs: 5000,
  }
  expect(await Promise.all(both)).toEqual([shown, shown])
  clock.correct(-3_600_000)
  clock.pass(4999)
  expect(await read()).toEqual(shown)
  clock.pass(1)
  const next = read()
  runs[1]!.end([[2]])
  expect((await next).rows).toEqual([[2]])
})

test('another value of a parameter is another result', async () => {
  const first = read()
  value = 2
  const second = read()
  expect(runs.map(({ values }) => values)).toEqual([{ p: 1 }, { p: 2 }])
  runs[1]!.end([[2]])
  runs[0]!.end([[1]])
  expect([(await first).rows, (await second).rows]).toEqual([[[1]], [[2]]])
  expect((await read()).rows).toEqual([[2]])
})

test('a failure is shown for some seconds, and in full to engineers alone', async () => {
  const hourly = (engineer: boolean) => tables.rows(query('q', 3_600_000), engineer)
  const failed = hourly(false)
  runs[0]!.end(new DbCallError('timeout', 'too slow'))
  expect(await failed).toMatchObject({ status: 'error', rows: [], error: 'timeout' })
  expect(await hourly(true)).toMatchObject({ error: 'timeout: too slow' })
  clock.pass(5000)
  const unknown = hourly(true)
  runs[1]!.end(new Error('surprise'))
  expect(await unknown).toMatchObject({ error: 'db_error: surprise' })
})

test('the results that were refreshed longest ago make room, never the newest', async () => {
  const show = async (id: string, length: number) => {
    const shown = read(id)
    runs.at(-1)!.end([['x'.repeat(length)]])
    await shown
  }
  await show('one', 10)
  await show('two', 10)
  await read('one')
  await show('three', 10)
  const before = runs.length
  await read('two')
  await read('three')
  expect(runs).toHaveLength(before)
  void read('one')
  expect(runs).toHaveLength(before + 1)
  await show('huge', 1000)
  await read('huge')
  expect(runs).toHaveLength(before + 2)
})

test('what still runs when its project goes is shown to nobody', async () => {
  const late = read()
  tables.close()
  runs[0]!.end([[1]])
  expect(await late).toMatchObject({ status: 'error', rows: [], error: 'unavailable', ts: 0 })
})
