import { join } from 'node:path'
import { seededRandom } from '@zelmora/basics/test-support'
import type { DbStatement } from '@zelmora/plugin-api'
import { Database as DatabaseSettings, DbLogger } from '@zelmora/project-schema'
import Database from 'better-sqlite3'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { PlayedDatabase } from '../../test-support/played-database.ts'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { TestClock } from '../../test-support/test-clock.ts'
import { DbCallError } from '../base/errors.ts'
import { LoggerDelivery } from './logger-delivery.ts'
import { Outbox } from './logger-outbox.ts'
import { OUTBOX_FILE } from './logger-outbox-file.ts'

let clock: TestClock
let folder: string
let outbox: Outbox
let database: PlayedDatabase
let delivery: LoggerDelivery
let events: string[]
/** The values that were committed to the table, in order. */
let table: unknown[]
let connected: boolean
let definition: DatabaseSettings

const refuse = (code: DbCallError['code'], message = 'no') => {
  throw new DbCallError(code, message)
}
const queue = (...values: (string | number)[]) => {
  for (const value of values) {
    const row = { loggerId: 'log', databaseId: 'plant', ts: 0, columns: ['v'], queueMaxRows: 100_000 }
    outbox.enqueue({ ...row, values: [value] })
  }
}
const numbers = (count: number) => Array.from({ length: count }, (_, index) => index)
/** Commits a batch unless one of its rows is refused. */
const acceptUnless = (isRefused: (value: unknown) => boolean) => (statements: DbStatement[]) => {
  const values = statements.flatMap((statement) => statement.values)
  const bad = values.find(isRefused)
  if (bad !== undefined) refuse('db_error', `invalid value ${bad}`)
  table.push(...values)
  return statements.map(() => 1)
}
const drainAfter = async (ms: number) => {
  clock.pass(ms)
  await delivery.drain()
}

beforeEach(() => {
  clock = new TestClock()
  folder = temporaryFolder()
  outbox = new Outbox(folder)
  onTestFinished(() => outbox.close())
  events = []
  table = []
  connected = true
  definition = DatabaseSettings.parse({
    id: 'plant',
    name: 'Plant',
    kind: 'sqlite',
    params: { file: 'a.db' },
  })
  database = new PlayedDatabase({ id: 'plant' } as never)
  database.respond = acceptUnless(() => false)
  const columns = [{ column: 'v', source: 'value', tag: 'A' }]
  const mode = { type: 'interval', ms: 1000 }
  delivery = new LoggerDelivery(
    DbLogger.parse({ id: 'log', name: 'Log', databaseId: 'plant', table: 't', columns, mode }),
    {
      clock,
      outbox,
      host: {
        event: (level, message, safe) => events.push(`${level}: ${message}${safe ? ` | ${safe}` : ''}`),
      },
      target: () => (connected ? { definition, process: database } : undefined),
    },
  )
})

test('rows go in batches, oldest first, each with the columns that it was captured with', async () => {
  queue(...numbers(501))
  const time = { loggerId: 'log', databaseId: 'plant', ts: 0, queueMaxRows: 100_000 }
  outbox.enqueue({ ...time, columns: ['at', 'on'], values: [{ $ts: 0 }, true] })
  await delivery.drain()
  expect(database.batches.map((statements) => statements.map(({ values }) => values.length))).toEqual([
    [500],
    [1, 2],
  ])
  expect(database.batches[1]).toEqual([
    { text: 'INSERT INTO "t" ("v") VALUES (?)', values: [500] },
    { text: 'INSERT INTO "t" ("at", "on") VALUES (?, ?)', values: ['1970-01-01T00:00:00.000Z', 1] },
  ])
  expect(outbox.queue('log')).toBe(0)
})

test('a passing failure is tried again after growing pauses, without a word', async () => {
  queue(1)
  database.respond = () => refuse('timeout')
  await delivery.drain()
  for (const pause of [1000, 2000, 4000]) {
    const before = database.batches.length
    await drainAfter(pause - 1)
    expect(database.batches).toHaveLength(before)
    await drainAfter(1)
    expect(database.batches).toHaveLength(before + 1)
  }
  database.respond = acceptUnless(() => false)
  await delivery.resume()
  expect([table, events, delivery.cause]).toEqual([[1], [], undefined])
})

test('who got no connection asks again before those that kept them all, and a locked file has its pause', async () => {
  queue(1)
  database.respond = () => refuse('busy')
  await delivery.drain()
  await delivery.drain()
  expect(database.batches).toHaveLength(1)
  const params = { host: 'h', database: 'd', user: 'u' }
  definition = DatabaseSettings.parse({ id: 'plant', name: 'Plant', kind: 'postgres', params })
  await delivery.resume()
  await delivery.drain()
  expect(database.batches).toHaveLength(3)
})

test('a database that needs long for each row catches up after an outage', async () => {
  queue(...numbers(2000))
  const accept = acceptUnless(() => false)
  database.respond = (statements) => {
    const ms = 30 * statements.flatMap(({ values }) => values).length
    clock.pass(Math.min(ms, definition.queryTimeoutMs))
    return ms > definition.queryTimeoutMs ? refuse('timeout') : accept(statements)
  }
  const begun = clock.monotonic()
  while (clock.monotonic() - begun < 120_000) await drainAfter(1000)
  expect(table).toEqual(numbers(2000))
})

test('a row that the database refuses lets all others pass, and gets another chance', async () => {
  queue(...numbers(1200))
  const bad = new Set<unknown>([3, 700, 701])
  database.respond = acceptUnless((value) => bad.has(value))
  await delivery.drain()
  expect(table).toEqual(numbers(1200).filter((value) => !bad.has(value)))
  expect(database.batches.length).toBeLessThan(100)
  expect(delivery.cause).toBe('db_error: invalid value 701')
  expect(events).toEqual(['error: Logger Log: db_error: invalid value 3 | Logger Log: db_error'])

  bad.delete(700)
  queue('new')
  await delivery.drain()
  expect(table.at(-1)).toBe('new')
  await drainAfter(60_000)
  expect(table.at(-1)).toBe(700)
  expect(outbox.queue('log')).toBe(2)

  bad.clear()
  await drainAfter(60_000)
  expect([outbox.queue('log'), delivery.cause]).toEqual([0, undefined])
  expect(events.at(-1)).toBe('info: Logger Log: writing again')
  expect(new Set(table).size).toBe(1201)
})

test('hours of refused rows hold up no others, and are tried again a few at a time', async () => {
  queue(...numbers(3000))
  let isBad = (value: unknown) => Number(value) < 2000 && Number(value) % 500 !== 7
  database.respond = acceptUnless((value) => isBad(value))
  await delivery.drain()
  expect(table.at(-1)).toBe(2999)
  for (let minute = 0; minute < 60; minute += 1) {
    const before = database.batches.length
    queue(`new ${minute}`)
    await drainAfter(60_000)
    expect(table).toContain(`new ${minute}`)
    if (minute > 10) expect(database.batches.length - before).toBeLessThan(90)
  }
  expect(numbers(3000).filter((value) => !isBad(value) && !table.includes(value))).toEqual([])

  isBad = () => false
  await drainAfter(60_000)
  await drainAfter(60_000)
  expect([new Set(table).size, table.length, outbox.queue('log')]).toEqual([3060, 3060, 0])
  expect([delivery.cause, events.at(-1)]).toEqual([undefined, 'info: Logger Log: writing again'])
})

test('rows that were refused get another chance also while newer ones always wait', async () => {
  queue(1, 2, 3)
  database.respond = () => refuse('db_error', 'no such table')
  await delivery.drain()
  queue(4)
  let rows = 4
  database.respond = (statements) => {
    clock.pass(100)
    rows += 1
    if (rows <= 1500) queue(rows)
    return acceptUnless(() => false)(statements)
  }
  await delivery.drain()
  expect([table.length, new Set(table).size]).toEqual([1500, 1500])
  expect(Math.max(...[1, 2, 3].map((value) => table.indexOf(value)))).toBeLessThan(1300)
  expect(delivery.cause).toBeUndefined()
})

test('a sensor that fails again and again delays good rows by a minute at most', async () => {
  const isGood = (second: number) => second % 90 < 40
  database.respond = acceptUnless((value) => !isGood(Number(value)))
  for (const second of numbers(1200)) {
    queue(second)
    await drainAfter(1000)
    const late = numbers(Math.max(0, second - 60)).find((value) => isGood(value) && !table.includes(value))
    if (late !== undefined) expect.fail(`${late} is missing after ${second} s`)
  }
  expect(database.batches.length).toBeLessThan(2 * 1200)
})

test.each([1, 2, 3, 4])('whatever is refused meanwhile, each row arrives once (seed %i)', async (seed) => {
  const below = seededRandom(seed)
  const bad = new Set<unknown>()
  let isTableGone = false
  let isLineBad = true
  const accept = acceptUnless((value) => bad.has(value))
  database.respond = (statements) => {
    if (isTableGone) refuse('db_error', 'no such table')
    if (isLineBad && below(50) === 0) refuse('timeout')
    return accept(statements)
  }
  let rows = 0
  let isSensorBad = false
  for (let second = 0; second < 600; second += 1) {
    if (below(100) === 0) isSensorBad = !isSensorBad
    if (below(150) === 0) isTableGone = !isTableGone
    for (let left = below(50) === 0 ? 300 : 1; left > 0; left -= 1) {
      if (isSensorBad && below(10) < 8) bad.add(rows)
      queue(rows)
      rows += 1
    }
    await drainAfter(1000)
  }
  isTableGone = false
  isLineBad = false
  // About a second for each refused row, and more for the last ones: without newer rows, they are tried a few at a time.
  for (let minutes = bad.size / 60 + 30; minutes > 0; minutes -= 1) await drainAfter(60_000)
  const arrived = new Set(table)
  expect(numbers(rows).filter((value) => !bad.has(value) && !arrived.has(value))).toEqual([])
  bad.clear()
  for (let minute = 0; minute < 5; minute += 1) await drainAfter(60_000)
  expect([table.length, new Set(table).size, delivery.cause]).toEqual([rows, rows, undefined])
})

test('a table that takes nothing is asked seldom, and gets everything in order in the end', async () => {
  queue(...numbers(1000))
  database.respond = () => refuse('db_error', 'no such table')
  for (let second = 0; second < 600; second += 1) await drainAfter(1000)
  expect(database.batches.length).toBeLessThan(700)
  expect(events).toHaveLength(1)

  database.respond = acceptUnless(() => false)
  await drainAfter(60_000)
  expect(table).toEqual(numbers(1000))
  expect([outbox.queue('log'), delivery.cause]).toEqual([0, undefined])
})

test('a batch that is too much for the server at once goes in parts', async () => {
  queue(...numbers(500))
  database.respond = (statements) => {
    if (statements[0]!.values.length > 100) refuse('unavailable', 'connection lost')
    return acceptUnless(() => false)(statements)
  }
  await delivery.drain()
  for (let round = 0; round < 20 && table.length < 500; round += 1) await delivery.resume()
  expect(table).toEqual(numbers(500))
})

test('rows that are written but cannot leave the queue are not written again', async () => {
  queue(1, 2)
  const other = new Database(join(folder, OUTBOX_FILE))
  other.exec('BEGIN IMMEDIATE')
  await delivery.drain()
  expect(delivery.cause).toMatch(/^db_error: the queue failed: .*locked/)
  await drainAfter(1000)
  await drainAfter(2000)
  other.close()
  await drainAfter(4000)
  expect([table, outbox.queue('log'), delivery.cause]).toEqual([[1, 2], 0, undefined])
})

test('a batch that ends after its project is struck off the queue, and no other follows', async () => {
  queue(...numbers(600))
  let answer = (_counts: number[]) => {}
  database.respond = () =>
    new Promise((resolve) => {
      answer = resolve
    })
  const drained = delivery.drain()
  delivery.stop()
  answer([500])
  await drained
  expect([database.batches.length, outbox.queue('log')]).toEqual([1, 100])
})

test('nothing is sent while the database is away', async () => {
  queue(1)
  connected = false
  await delivery.drain()
  expect(database.batches).toEqual([])
})
