/*
 * Runs a historian on a real folder, with a clock and a timer that the tests move by hand, and
 * compares what a query gives back with what was recorded. Much of it is about time: source clocks
 * that are slow, an engine clock that is set back, values that arrive late or many at once. The
 * rest makes a month file unwritable and follows the samples through the buffer until writing
 * works again. A test has to move `now` and call `onTimer` itself, since neither goes on alone.
 */
import { mkdirSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Quality, TagValue } from '@zelmora/plugin-api'
import type { DataType, TagHistorian } from '@zelmora/project-schema'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Dice } from '../../test-support/random-runs.ts'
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
/** The function that the historian runs by its timer. */
let onTimer: () => void

beforeEach(() => {
  folder = temporaryFolder()
  // An hour into the month, so that a clock set back by an hour still points into June.
  now = JUNE + HOUR
  health = []
  // Some tests put a file or a folder at a month's path before anything is recorded, and rely on
  // this constructor having made the directory.
  historian = new Historian(join(folder, 'historian'), {
    now: () => now,
    repeat: ((run: () => void) => {
      // The function is caught instead of being scheduled. The historian still gets a real timer
      // handle, which it can clear, but that timer does nothing.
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

/**
 * The range and the limit are wide enough to give back the samples one by one, including those set
 * in the time ahead. Quality is not shown: a bad value appears as null.
 */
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
  // The deadband counts from the last recorded value. 10.5 is just 0.5 away from 10 and is left
  // out, 10.6 is beyond it, and 10.7 is kept only for its new quality. The second null adds
  // nothing, and the bad 3 is stored as null.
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
  // The loop calls the timer for the seconds 0 to 119. The call after it is the one at 120 s,
  // which brings the last heartbeat.
  for (; now < start + 2 * MINUTE; now += 1000) onTimer()
  onTimer()
  expect(await stored('T')).toEqual([0, MINUTE, 2 * MINUTE].map((after) => [start + after, 1]))
  expect(await stored('silent')).toHaveLength(1)
})

/** Starts a pump for 90 s at 200 s, on a server whose clock is so many seconds slow, and reads its history. */
async function runPump(slow: number, outage?: { from: number; to: number }) {
  historian.configure([tag('Pump', {}, 'bool')])
  const start = now
  let told: string | undefined
  let since = now - HOUR
  let wasRunning = false
  for (let second = 0; second <= 600; second++, now += 1000) {
    const isRunning = second >= 200 && second < 290
    // `since` is the time that the slow server gives to the change. With a clock 20 s slow, the
    // start at second 200 is stamped 180.
    if (isRunning !== wasRunning) since = now - slow * 1000
    wasRunning = isRunning
    const isLost = outage && second >= outage.from && second < outage.to
    // Values of the time in which the pump was lost carry the engine's own time.
    const value: [TagValue, number, Quality] = isLost ? [isRunning, now, 'bad'] : [isRunning, since, 'good']
    const state = isLost ? 'lost' : String(isRunning)
    // A value is passed on only when the state changes, so after an outage the old value comes
    // again with its old time.
    if (state !== told) record('Pump', ...value)
    told = state
    onTimer()
  }
  const samples = await stored('Pump')
  // Without the nulls, a run broken by an outage reads 0, 1, 1, 0 and counts as one start.
  const values = samples.flatMap(([, v]) => (v === null ? [] : [v]))
  // A running sample lasts until the next one, whatever that is. Heartbeats cut a run into pieces,
  // which add up to the same sum, and a null ends a piece.
  const runs = samples.map(([ts, v], index) => (v === 1 ? samples[index + 1]![0]! - ts! : 0))
  return {
    starts: values.filter((v, index) => v === 1 && values[index - 1] === 0).length,
    seconds: runs.reduce((sum, ms) => sum + ms, 0) / 1000,
    begins: (samples.find(([, v]) => v === 1)![0]! - start) / 1000,
  }
}

test.each([0, 5, 20, 90, 3600])('one run of a pump is one run with a clock %i s slow', async (slow) => {
  expect(await runPump(slow)).toEqual({ starts: 1, seconds: 90, begins: 200 })
})

test.each([0, 5, 20, 90, 3600])('so it is over a lost connection with a clock %i s slow', async (slow) => {
  // The pump runs from 200 to 290 s and is lost from 230 to 250 s, so 30 + 40 = 70 s are known.
  const run = await runPump(slow, { from: 230, to: 250 })
  expect(run).toEqual({ starts: 1, seconds: 70, begins: 200 })
})

test.each([0, 20])(
  'values that waited in a server %i s slow stand where they were measured',
  async (slow) => {
    historian.configure([tag('Pump', {}, 'bool')])
    const start = now
    const measured = [10, 25, 130, 214, 301]
    for (const [index, second] of measured.entries()) {
      // The server sends what it has every ten seconds.
      while (now < start + Math.ceil(second / 10) * 10_000) {
        // Time goes on in seconds up to the next delivery: what was measured at 25 s arrives at 30
        // s, and what was measured at 301 s arrives at 310 s.
        now += 1000
        onTimer()
      }
      // With a clock 20 s slow, the value of second 25 is stamped 5. It must stand at 25 all the
      // same, and not at 30, when it came.
      record('Pump', index % 2 === 0, start + (second - slow) * 1000)
    }
    const samples = await stored('Pump')
    // Heartbeats repeat a value between the changes, so only samples that differ from the one
    // before are compared.
    const changes = samples.filter(([, v], index) => v !== samples[index - 1]?.[1])
    expect(changes.map(([ts]) => (ts! - start) / 1000)).toEqual(measured)
  },
)

test('a value that is older than the outage that it ends is there after it, once', async () => {
  historian.configure([tag('T', { heartbeatMs: 0 })])
  const start = now
  record('T', 7)
  now += MINUTE
  record('T', 7, now, 'bad')
  now += MINUTE
  // The value comes back with the time it had before the outage. Stored there, it would leave the
  // null as the last sample, so it has to stand at the time when it came.
  record('T', 7, start)
  expect(await stored('T')).toEqual([
    [start, 7],
    [start + MINUTE, null],
    [now, 7],
  ])
})

test('an outage after the clock was set back leaves nothing in the time ahead', async () => {
  historian.configure([tag('T')])
  const before = now
  record('T', 1)
  now -= HOUR
  record('T', 1, now, 'bad')
  record('T', 2, now + 1000)
  // The list is in order of time. The 1 from before the clock was set back still lies an hour
  // ahead, and the null of the outage stands at the new time, not behind that 1.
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
  // Both times lie before the heartbeat that has just repeated the 1. Sorted by them alone, 2 and
  // 3 would come before it, and the history would end with the old value.
  record('T', 2, now - 20)
  record('T', 3, now - 10)
  const samples = await stored('T')
  expect(samples.map(([, v]) => v)).toEqual([1, 1, 2, 3])
  expect([samples[0]![0], samples[3]![0]]).toEqual([start, now])
})

test('thousands of values in one millisecond are all there', async () => {
  historian.configure([tag('T')])
  for (let v = 0; v < 5000; v++) record('T', v, now - 90_000)
  const samples = await stored('T')
  expect(samples.map(([, v]) => v)).toEqual(Array.from({ length: 5000 }, (_, v) => v))
  // All carry a time 90 s back, yet the last one is expected at the present, and none may replace
  // another.
  expect(samples.at(-1)![0]).toBe(now)
})

test('what was recorded before the clock was set back does not go on after the time that came again', async () => {
  historian.configure([tag('T', { heartbeatMs: 0 })])
  record('T', 50)
  const before = now
  now -= 20 * MINUTE
  record('T', 80)
  for (let second = 0; second < 3600; second++, now += 1000) onTimer()
  // The clock passes `before` a second time, where the old 50 still stands. One second later 80 is
  // written again, although heartbeats are off, or else 50 would seem to be the present value.
  expect(await stored('T')).toEqual([
    [before - 20 * MINUTE, 80],
    [before, 50],
    [before + 1000, 80],
  ])
})

test('a clock set back by an hour does not stop the heartbeats', async () => {
  historian.configure([tag('T')])
  record('T', 1)
  now -= HOUR
  historian.heartbeat()
  now += MINUTE
  historian.heartbeat()
  // The first heartbeat after the change writes at once instead of waiting until the clock has
  // made up the hour. The last entry is the value recorded before it.
  expect((await stored('T')).map(([ts]) => ts)).toEqual([now - MINUTE, now, now + HOUR - MINUTE])
})

test.each(Array.from({ length: 20 }, (_, seed) => seed))(
  'random values are all on record in their order, seed %i',
  async (seed) => {
    // The seed fixes the run, so a failing one can be repeated.
    const dice = new Dice(seed)
    historian.configure([tag('T', { heartbeatMs: 0 })])
    const clockBehind = dice.pick([0, 300, 20_000, HOUR])
    const values: number[] = []
    const came: number[] = []
    for (let burst = 0; burst < 20; burst++) {
      // The engine may have stood still. It then gets all waiting values at once.
      now += dice.below(5000)
      // A burst may begin before the last value of the burst before it was measured: 1 s later, a
      // value can be 2.5 s old. The order expected is that of arrival.
      let measured = now - dice.below(3000)
      for (let count = dice.below(6); count > 0; count--) {
        measured += dice.below(Math.min(400, now - measured + 1))
        values.push(values.length)
        came.push(now)
        record('T', values.length - 1, measured - clockBehind)
      }
      // Flushing at random moments makes the order hold between samples already in the file and
      // those still in the buffer.
      if (dice.chance(30)) historian.flush()
    }
    const samples = await stored('T')
    expect(samples.map(([, v]) => v)).toEqual(values)
    for (const [index, [ts]] of samples.entries()) expect(ts!).toBeLessThanOrEqual(came[index]!)
  },
)

test("a clock that slowly loses time keeps its history at the engine's", async () => {
  historian.configure([tag('T', { heartbeatMs: 0 })])
  const start = now
  // The source loses half a second in each minute, 59.5 s by the last value. The stored times may
  // lag behind the engine by 5 s at most and must never run ahead of it.
  for (let minute = 0; minute < 120; minute++, now += MINUTE)
    record('T', minute, now - (minute * MINUTE) / 120)
  const delays = (await stored('T')).map(([ts, v]) => start + v! * MINUTE - ts!)
  expect(Math.max(...delays)).toBeLessThanOrEqual(5000)
  expect(Math.min(...delays)).toBeGreaterThanOrEqual(0)
})

test('months are told apart in UTC and each has its own file', async () => {
  historian.configure([tag('A'), tag('B')])
  now = JUNE
  record('B', 0, JUNE - 1)
  record('A', 1, JUNE - 1)
  record('A', 2, JUNE)
  historian.flush()
  const tags = new Database(monthFile('2025-06')).prepare('SELECT id, name FROM tags').all()
  // B has a value in May only, so June's file does not know it. A came second in May and still
  // gets id 1 here, because a file numbers its own tags.
  expect(tags).toEqual([{ id: 1, name: 'A' }])
  expect(await stored('A')).toEqual([
    [JUNE - 1, 1],
    [JUNE, 2],
  ])
})

test('a value with a time that no file can hold is recorded when it came', async () => {
  historian.configure([tag('T')])
  // 9e15 is beyond the 8.64e15 ms that a JavaScript date can hold, and -9e13 lies before the year
  // 0.
  for (const [index, ts] of [Number.NaN, Number.POSITIVE_INFINITY, 9e15, -9e13].entries()) {
    now += 1000
    record('T', index, ts)
  }
  expect(await stored('T')).toEqual([0, 1, 2, 3].map((v) => [now - 3000 + v * 1000, v]))
  expect(historian.status.ok).toBe(true)
})

test('a month that cannot be written waits, is reported and recovers by itself', async () => {
  historian.configure([tag('T'), tag('U')])
  record('T', 1)
  historian.flush()
  const other = new Database(monthFile('2025-06'))
  // The trigger lets June's file be opened and read but refuses its inserts, while May's file
  // stays writable.
  other.exec(
    "PRAGMA journal_mode; CREATE TRIGGER full BEFORE INSERT ON samples BEGIN SELECT RAISE(ABORT, 'disk full'); END",
  )
  now = JUNE - 1
  record('U', 3)
  now = JUNE + HOUR
  record('U', 2)
  historian.flush()
  const failing = { ok: false, buffered: 1, lost: 0, failures: 1, error: 'disk full', since: now }
  expect(health).toEqual([failing])
  // The 1 of T and the 3 of U, which belongs to May, are written. Only June's sample waits, so one
  // failing month does not hold up another.
  expect(historian.written).toBe(2)
  now += 1000
  historian.flush()
  expect(historian.status).toEqual({ ...failing, failures: 2 })
  // The second failure raises the count in `status` but is not reported again: `onHealth` is
  // called when the state changes.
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
  // This takes the write lock at once, before anything is changed.
  other.exec('BEGIN IMMEDIATE')
  record('T', 2, now + 1)
  historian.flush()
  expect(historian.status).toMatchObject({ ok: false, buffered: 1, error: 'database is locked' })
  // Closing the connection ends its open transaction and so frees the lock.
  other.close()
  expect(await stored('T')).toEqual([
    [now, 1],
    [now + 1, 2],
  ])
})

test('what was lost while nothing could be written is a gap, and the values after it are there', async () => {
  historian.configure([tag('Level'), tag('Setpoint', { heartbeatMs: 0 })])
  record('Level', -1)
  record('Setpoint', 50)
  historian.flush()
  const other = new Database(monthFile('2025-06'))
  other.exec('BEGIN IMMEDIATE')
  const begin = now
  now += 1000
  record('Setpoint', 80)
  // Together with the 80 of Setpoint, this is two samples more than the buffer holds. The two
  // oldest are lost: that 80 and the 0 of Level.
  for (let value = 0; value <= MAX_BUFFERED_SAMPLES; value++) record('Level', value, ++now)
  historian.flush()
  other.close()
  historian.flush()
  // The lost 80 leaves a null at its own time, which ends the 50. Setpoint has no heartbeat and
  // does not change again, so its 80 has to be set anew at the present.
  expect(await stored('Setpoint')).toEqual([
    [begin, 50],
    [begin + 1000, null],
    [now, 80],
  ])
  expect((await stored('Level')).slice(0, 3)).toEqual([
    [begin, -1],
    [begin + 1001, null],
    [begin + 1002, 1],
  ])
})

test('a file of a newer version is refused and named', () => {
  const newer = new Database(monthFile('2025-06'))
  // The version is set before the historian opens the file, so the first flush already meets it.
  // The sample stays in the buffer.
  newer.pragma('user_version = 2')
  newer.close()
  historian.configure([tag('T')])
  record('T', 1)
  historian.flush()
  expect(historian.status).toMatchObject({ ok: false, buffered: 1 })
  expect(historian.status.error).toContain('hist-2025-06.db has schema version 2')
})

test('a full buffer loses its oldest samples, and is written in turns once writes work again', async () => {
  // A directory at the path of the month's file keeps it from being opened. It is empty, so
  // `rmdirSync` can clear the way later.
  mkdirSync(monthFile('2025-06'))
  historian.configure([tag('T')])
  const start = now
  for (let index = 0; index <= MAX_BUFFERED_SAMPLES; index++, now++) record('T', index)
  historian.flush()
  expect(historian.status).toMatchObject({ ok: false, buffered: MAX_BUFFERED_SAMPLES, lost: 1 })

  rmdirSync(monthFile('2025-06'))
  // One run of the timer writes a part only, so that a long buffer does not block the engine in
  // one piece.
  onTimer()
  expect(historian.written).toBeGreaterThan(0)
  expect(historian.written).toBeLessThan(MAX_BUFFERED_SAMPLES)
  // Values that arrive between the turns are kept, and a query sees all of them.
  record('T', -1)
  const stats = await historian.stats('T', start, now)
  // Of the values 0 to MAX_BUFFERED_SAMPLES the 0 was lost. The others and the -1 make one more
  // than the buffer holds, whether they are in the file yet or not.
  expect(stats).toMatchObject({ count: MAX_BUFFERED_SAMPLES + 1, min: -1, last: -1 })
  expect(health.map((status) => [status.ok, status.lost])).toEqual([
    [false, 1],
    [true, 1],
  ])
})
