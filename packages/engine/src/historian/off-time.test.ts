/*
 * Checks that a curve has a gap wherever nothing was measured: after a stop, a power cut, sleep or
 * a jump of the clock. The tests move `now` by hand: run() lets the historian tick second by
 * second, while a bare `now +=` lets time pass without a tick. start() opens a new historian on
 * `folder` with the same clock, and gaps() reads the curves back as pairs of minutes since START.
 */
import { cpSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { testTag } from '../../test-support/test-project.ts'
import { Historian } from './historian.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/**
 * This is 28 May: five days later it is 2 June, so a long run spans two month files.
 */
const START = Date.UTC(2025, 4, 28)

let folder: string
let now: number
let historian: Historian
/** The function that the historian runs by its timer. */
let onTimer: () => void

beforeEach(() => {
  folder = temporaryFolder()
  now = START
  start()
})

afterEach(() => historian.close())

const lively = testTag('lively', { historian: { enabled: true } })
const quiet = testTag('quiet', { historian: { enabled: true, heartbeatMs: 0 } })

function start(tags = [lively, quiet]) {
  historian = new Historian(folder, {
    now: () => now,
    repeat: ((run: () => void) => {
      onTimer = run
      // This timer does nothing itself; the historian's ticks come from run(), which calls
      // `onTimer`.
      return setTimeout(() => {}, 0)
    }) as typeof setInterval,
  })
  historian.configure(tags)
}

async function run(ms: number) {
  // The tick comes before the step: an hour gives 3600 ticks, the last at 59:59, and leaves `now`
  // at 60:00.
  for (const end = now + ms; now < end; now += 1000) {
    onTimer()
    await nextTurn()
  }
}

function record(v: number | null) {
  for (const name of ['lively', 'quiet'])
    historian.record(name, { v, q: v === null ? 'bad' : 'good', ts: now })
}

const stops = {
  'it was stopped': () => historian.close(),
  'its power was cut': () => {
    const left = temporaryFolder()
    // Copied before close(), since what closing still writes must not reach the folder with which
    // the next start goes on.
    cpSync(folder, left, { recursive: true })
    historian.close()
    folder = left
  },
}

/** The gaps of a tag's curve, each from one minute to another. */
async function gaps(name: string) {
  const [series] = await historian.query([name], 0, now, 1e6)
  const { ts, v } = series!
  const minute = (index: number) => Math.round((ts[index]! - START) / MINUTE)
  const endAfter = (index: number) => v.findIndex((value, later) => later > index && value !== null)
  return v.flatMap((value, index) =>
    value === null && v[index - 1] !== null ? [[minute(index), minute(endAfter(index))]] : [],
  )
}

test.each(Object.entries(stops))(
  'nothing was measured while the station was off after %s',
  async (_how, stop) => {
    record(120)
    // The station runs past the end of the month.
    await run(5 * DAY)
    stop()
    now += 8 * HOUR
    start()
    record(120)
    await run(HOUR)
    record(120)
    const off = [5 * 24 * 60, (5 * 24 + 8) * 60]
    expect(await gaps('lively')).toEqual([off])
    expect(await gaps('quiet')).toEqual([off])
    // The gap does not change the figures.
    expect(await historian.stats('quiet', 0, now)).toMatchObject({ count: 2, min: 120, avg: 120, last: 120 })
  },
)

test.each([
  // A machine without a clock of its own goes on at the time at which it stopped, until the network tells it the right
  // one.
  ['the machine slept', HOUR],
  ['its clock was put right', 8 * HOUR],
])('nor was it while %s', async (_why, ms) => {
  record(120)
  await run(HOUR)
  now += ms
  // Some values come before the next second.
  historian.record('lively', { v: 130, q: 'good', ts: now })
  await run(HOUR)
  const off = [60, 60 + ms / MINUTE]
  expect(await gaps('lively')).toEqual([off])
  expect(await gaps('quiet')).toEqual([off])
})

test('nor was it in a run of which nothing came to the disk', async () => {
  record(120)
  await run(HOUR)
  stops['its power was cut']()
  now += HOUR
  start()
  record(120)
  const other = new Database(join(folder, 'hist-2025-05.db'))
  // The write lock keeps the historian from storing its samples, and is held until the copy is
  // made.
  other.exec('BEGIN IMMEDIATE')
  // Fifteen seconds outlast the ten between two notes. Had this run noted its end, the gap would
  // begin at minute 120 and not at 60.
  await run(15_000)
  stops['its power was cut']()
  other.close()
  now += HOUR
  start()
  record(120)
  expect(await gaps('lively')).toEqual([[60, 180]])
  expect(await gaps('quiet')).toEqual([[60, 180]])
})

test('it was until the last sample of any tag, where no note tells it', async () => {
  record(120)
  await run(5 * HOUR)
  historian.close()
  rmSync(join(folder, 'measured-until'))
  now += HOUR
  start()
  record(120)
  // The last heartbeat came in the minute before the gap.
  expect(await gaps('lively')).toEqual([[299, 360]])
  // The one earlier sample of `quiet` is from minute 0. Its gap still begins at 299, since the
  // latest sample of any tag stands in for the note.
  expect(await gaps('quiet')).toEqual([[299, 360]])
})

test.each(Object.entries(stops))(
  'nor was it before a clock without a battery had been told the time after %s',
  async (_how, stop) => {
    record(120)
    await run(3 * HOUR)
    // This value comes later than the last note of how long was measured.
    now += 5000
    record(130)
    await run(1000)
    stop()
    now -= HOUR / 2
    start()
    record(130)
    await run(MINUTE)
    now += 8 * HOUR
    await run(MINUTE)
    // The clock stood at minute 180 and went back by 30; one minute of running makes 151, and the
    // jump adds 480. The samples from the slow clock must not split the gap.
    expect(await gaps('quiet')).toEqual([[180, 8 * 60 + 151]])
    expect(await gaps('lively')).toEqual([[180, 8 * 60 + 151]])
  },
)

test('nor while the machine slept and was stopped as soon as it woke', async () => {
  record(1)
  await run(HOUR)
  now += 8 * HOUR
  // No tick comes between the jump and this call, so closing must not count the eight hours as
  // measured.
  historian.close()
  start()
  record(1)
  await run(MINUTE)
  expect(await gaps('quiet')).toEqual([[60, 9 * 60]])
})

test('nor while the machine slept as a damaged file was read back', async () => {
  historian.close()
  writeFileSync(join(folder, 'hist-2025-04.damaged-2025-04-30T00-00-00-000Z.db'), 'damaged')
  start()
  const readBack = new Promise((resolve) => {
    historian.onReadBack = resolve
  })
  record(1)
  await run(HOUR)
  now += 8 * HOUR
  await readBack
  await run(MINUTE)
  expect(await gaps('quiet')).toEqual([[60, 9 * 60]])
})

test('what was lost before the station stopped stays one gap, and a new tag has none', async () => {
  record(1)
  await run(HOUR)
  record(null)
  await run(HOUR)
  historian.close()
  now += HOUR
  start([lively, quiet, testTag('new', { historian: { enabled: true } })])
  record(2)
  historian.record('new', { v: 3, q: 'good', ts: now })
  await run(MINUTE)
  // The null at minute 60 has already ended the course, so the stop at 120 adds no second gap.
  expect(await gaps('lively')).toEqual([[60, 180]])
  expect(await gaps('quiet')).toEqual([[60, 180]])
  expect(await gaps('new')).toEqual([])
})

test('another project ends the tags that it lacks, and no others', async () => {
  record(1)
  await run(HOUR)
  historian.configure([lively])
  await run(HOUR)
  historian.configure([lively, quiet])
  record(1)
  expect(await gaps('lively')).toEqual([])
  expect(await gaps('quiet')).toEqual([[60, 120]])
})
