import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Quality, TagValue } from '@zelmora/plugin-api'
import type { DataType, TagHistorian } from '@zelmora/project-schema'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { testTag } from '../../test-support/test-project.ts'
import { Historian, type HistorianStatus, MAX_BUFFERED_SAMPLES } from './historian.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const JUNE = Date.UTC(2025, 5, 1)

let folder: string
let now: number
let historian: Historian
let health: HistorianStatus[]
/** What the historian's timer runs. */
let onTimer: () => void

beforeEach(() => {
  folder = temporaryFolder()
  now = JUNE + HOUR
  health = []
  historian = new Historian(join(folder, 'historian'), {
    now: () => now,
    repeat: ((run: () => void) => {
      onTimer = run
      return setTimeout(() => {}, 0)
    }) as typeof setInterval,
  })
  historian.onHealth = (status) => health.push(status)
})

afterEach(() => {
  historian.close()
})

const tag = (name: string, settings: Partial<TagHistorian> = {}, dataType: DataType = 'float64') =>
  testTag(name, { dataType, historian: { enabled: true, ...settings } })

const record = (name: string, v: TagValue, ts = now, q: Quality = 'good') =>
  historian.record(name, { v, q, ts })

async function stored(name: string) {
  const [series] = await historian.query([name], 0, Date.UTC(2100, 0), 1e6)
  return series!.ts.map((ts, index) => [ts, series!.v[index]])
}

const monthFile = (month: string) => join(folder, 'historian', `hist-${month}.db`)

test('records what leaves the deadband, changes quality or becomes null', async () => {
  historian.configure([tag('T', { deadband: 0.5 }), tag('B', {}, 'bool'), tag('S', {}, 'string')])
  const values: [TagValue, Quality?][] = [
    [10],
    [10.5],
    [10.6],
    [10.7, 'uncertain'],
    [null],
    [null],
    [3],
    [3, 'bad'],
  ]
  for (const [index, [v, q]] of values.entries()) record('T', v, now + index, q)
  record('B', true)
  record('B', false, now + 1)
  record('S', 'text')
  record('unknown', 1)
  const recorded = [0, 2, 3, 4, 6, 7].map((index) => now + index)
  const kept = [10, 10.6, 10.7, null, 3, null]
  expect(await stored('T')).toEqual(recorded.map((ts, index) => [ts, kept[index]]))
  expect(await stored('B')).toEqual([
    [now, 1],
    [now + 1, 0],
  ])
  expect(await stored('S')).toEqual([])
})

test('a constant value is repeated at every heartbeat', async () => {
  historian.configure([tag('T'), tag('silent', { heartbeatMs: 0 })])
  const start = now
  record('T', 1)
  record('silent', 1)
  for (; now < start + 2 * MINUTE; now += 1000) onTimer()
  onTimer()
  expect(await stored('T')).toEqual([0, MINUTE, 2 * MINUTE].map((after) => [start + after, 1]))
  expect(await stored('silent')).toHaveLength(1)
})

test('a value older than the gap that it ends is there after the gap too', async () => {
  historian.configure([tag('T', { heartbeatMs: 0 })])
  const gapAt = now
  record('T', null, gapAt, 'uncertain')
  record('T', 7, gapAt - HOUR)
  now += 5000
  record('T', 7, now, 'bad')
  record('T', 7, gapAt - HOUR)
  // Of the same quality, it only comes late.
  record('T', 6, gapAt - 2 * HOUR)
  expect(await stored('T')).toEqual([
    [gapAt - 2 * HOUR, 6],
    [gapAt - HOUR, 7],
    [gapAt, null],
    [gapAt + 1, 7],
    [gapAt + 5000, null],
    [gapAt + 5001, 7],
  ])
})

test('an outage after the clock was set back leaves nothing in the time ahead', async () => {
  historian.configure([tag('T')])
  const before = now
  record('T', 1)
  now -= HOUR
  record('T', 1, now, 'bad')
  record('T', 2, now + 1000)
  expect(await stored('T')).toEqual([
    [now, null],
    [now + 1000, 2],
    [before, 1],
  ])
})

test('values that were read just before a heartbeat are there after it too', async () => {
  historian.configure([tag('T')])
  const start = now
  record('T', 1)
  now += MINUTE
  historian.heartbeat()
  record('T', 2, now - 20)
  record('T', 3, now - 10)
  expect(await stored('T')).toEqual([
    [start, 1],
    [now - 20, 2],
    [now - 10, 3],
    [now, 1],
    [now + 1, 2],
    [now + 2, 3],
  ])
})

test('a device whose clock is slow is not silent', async () => {
  historian.configure([tag('T')])
  for (let second = 0; second < 600; second++, now += 1000) {
    record('T', second, now - 5 * MINUTE)
    historian.heartbeat()
  }
  expect(await stored('T')).toHaveLength(600)
})

test('a clock set back by an hour does not stop the heartbeats', async () => {
  historian.configure([tag('T')])
  record('T', 1)
  now -= HOUR
  historian.heartbeat()
  now += MINUTE
  historian.heartbeat()
  expect((await stored('T')).map(([ts]) => ts)).toEqual([now, now + HOUR - MINUTE])
})

test('the last of two samples in one millisecond stays', async () => {
  historian.configure([tag('T')])
  record('T', 1)
  record('T', 2)
  expect(await stored('T')).toEqual([[now, 2]])
})

test('months are told apart in UTC and each has its own file', async () => {
  historian.configure([tag('A'), tag('B')])
  record('B', 0, JUNE - 1)
  record('A', 1, JUNE - 1)
  record('A', 2, JUNE)
  historian.flush()
  const tags = new Database(monthFile('2025-06')).prepare('SELECT id, name FROM tags').all()
  expect(tags).toEqual([{ id: 1, name: 'A' }])
  expect(await stored('A')).toEqual([
    [JUNE - 1, 1],
    [JUNE, 2],
  ])
})

test('a time that no file can hold does not keep the others from being written', async () => {
  historian.configure([tag('T')])
  for (const ts of [Number.NaN, Number.POSITIVE_INFINITY, 9e15, -9e13]) record('T', 1, ts)
  record('T', 2)
  expect(await stored('T')).toEqual([[now, 2]])
  expect(historian.status.ok).toBe(true)
})

test('a month that cannot be written waits, is reported and recovers by itself', async () => {
  historian.configure([tag('T'), tag('U')])
  record('T', 1)
  historian.flush()
  const other = new Database(monthFile('2025-06'))
  other.exec(
    "PRAGMA journal_mode; CREATE TRIGGER full BEFORE INSERT ON samples BEGIN SELECT RAISE(ABORT, 'disk full'); END",
  )
  record('U', 2)
  record('U', 3, JUNE - 1)
  historian.flush()
  const failing = { ok: false, buffered: 1, lost: 0, failures: 1, error: 'disk full', since: now }
  expect(health).toEqual([failing])
  expect(historian.written).toBe(2)
  now += 1000
  historian.flush()
  expect(historian.status).toEqual({ ...failing, failures: 2 })
  expect(health).toHaveLength(1)

  other.exec('DROP TRIGGER full')
  other.close()
  historian.flush()
  expect(health[1]).toEqual({ ok: true, buffered: 0, lost: 0, failures: 2 })
  expect(await stored('U')).toEqual([
    [JUNE - 1, 3],
    [JUNE + HOUR, 2],
  ])
})

test('a program that has locked a file holds up the samples, and not the engine', async () => {
  historian.configure([tag('T')])
  record('T', 1)
  historian.flush()
  const other = new Database(monthFile('2025-06'))
  other.exec('BEGIN IMMEDIATE')
  record('T', 2, now + 1)
  historian.flush()
  expect(historian.status).toMatchObject({ ok: false, buffered: 1, error: 'database is locked' })
  other.close()
  expect(await stored('T')).toEqual([
    [now, 1],
    [now + 1, 2],
  ])
})

test('a file of a newer version is refused and named', () => {
  const newer = new Database(monthFile('2025-06'))
  newer.pragma('user_version = 2')
  newer.close()
  historian.configure([tag('T')])
  record('T', 1)
  historian.flush()
  expect(historian.status).toMatchObject({ ok: false, buffered: 1 })
  expect(historian.status.error).toContain('hist-2025-06.db has schema version 2')
})

test('a full buffer loses its oldest samples, and is written in turns once writes work again', async () => {
  writeFileSync(monthFile('2025-06'), 'no database, but long enough to be read as one'.repeat(50))
  historian.configure([tag('T')])
  for (let index = 0; index <= MAX_BUFFERED_SAMPLES; index++) record('T', index, now + index)
  historian.flush()
  expect(historian.status).toMatchObject({ ok: false, buffered: MAX_BUFFERED_SAMPLES, lost: 1 })

  rmSync(monthFile('2025-06'))
  onTimer()
  expect(historian.written).toBeGreaterThan(0)
  expect(historian.written).toBeLessThan(MAX_BUFFERED_SAMPLES)
  // Values that arrive between the turns are kept, and a query sees all of them.
  record('T', -1, now + MAX_BUFFERED_SAMPLES + 1)
  const stats = await historian.stats('T', now, now + HOUR)
  expect(stats).toMatchObject({ count: MAX_BUFFERED_SAMPLES + 1, min: -1, last: -1 })
  expect(health.map((status) => [status.ok, status.lost])).toEqual([
    [false, 1],
    [true, 1],
  ])
})
