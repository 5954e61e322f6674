/*
 * Breaks month files on purpose and checks what a historian makes of them: recording goes on in a
 * new file, readable samples are copied into it, and a limited number of old files stays. The
 * helpers share `folder`, `now` and `historian`, so a test moves the time or changes the folder by
 * assigning them. The usual order is to record, close, damage, start again and query, while
 * `health` and `readBack` gather what the historian reports.
 */
import { closeSync, cpSync, openSync, readdirSync, statSync, writeFileSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { testTag } from '../../test-support/test-project.ts'
import { putAside, type ReadBack } from './damaged-months.ts'
import { Historian, type HistorianStatus } from './historian.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const JUNE = Date.UTC(2025, 5, 1)
const PAGE = 4096

let folder: string
let now: number
let historian: Historian
let health: (string | undefined)[]
let readBack: ReadBack[]

beforeEach(() => {
  folder = temporaryFolder()
  now = JUNE
  health = []
  readBack = []
  start()
})

// The test that goes through the pages has closed its last historian already, so `close` has to
// bear a second call.
afterEach(() => historian.close())

function start() {
  // The clock is read through a closure, so assigning `now` moves it. A flush interval of a day
  // does not pass during a test, which therefore flushes by itself.
  historian = new Historian(folder, { now: () => now, flushMs: DAY })
  historian.onHealth = ({ error }: HistorianStatus) => health.push(error)
  historian.onReadBack = (result) => readBack.push(result)
  historian.configure(['A', 'B'].map((name) => testTag(name, { historian: { enabled: true } })))
}

const record = (v: number) => {
  for (const name of ['A', 'B']) historian.record(name, { v, q: 'good', ts: now })
}

/** Two days of samples, one a minute. */
function recordDays(): number {
  for (; now < JUNE + 2 * DAY; now += MINUTE) record((now - JUNE) / MINUTE)
  historian.flush()
  return (2 * DAY) / MINUTE
}

/** Overwrites a part of the file, as a worn card does at a power cut. */
function damage(from: number, length = PAGE, file = 'hist-2025-06.db') {
  // `r+` writes into the file as it stands, while `w` would empty it first.
  const handle = openSync(join(folder, file), 'r+')
  writeSync(handle, Buffer.alloc(length, 0xa5), 0, length, from)
  closeSync(handle)
}

const numbers = async (name: string) => {
  const [series] = await historian.query([name], 0, now, 1e6)
  return series!.v.filter((v) => v !== null)
}
/**
 * Something must stand between the month and the ending, so hist-2025-06.db itself, which is in
 * use, does not count.
 */
const keptFiles = () => readdirSync(folder).filter((name) => /^hist-2025-06\..+\.db$/.test(name))

test('one bad page costs its samples, and recording goes on at once', async () => {
  const count = recordDays()
  historian.close()
  // The damaged page is none of the first ones, which name the tables, and none that the last samples go to.
  damage(10 * PAGE)
  start()
  now += MINUTE
  record(-1)
  historian.flush()
  expect(await numbers('A')).toContain(-1)
  // The damaged page is found by the next query that reads it.
  for (const name of ['A', 'B']) await historian.stats(name, 0, now)
  expect(health[0]).toMatch(
    /^hist-2025-06.db is damaged \(database disk image is malformed\) and kept as hist-2025-06.damaged-.+db$/,
  )
  const lost = 2 * count + 2 - (await numbers('A')).length - (await numbers('B')).length
  expect(lost).toBeGreaterThan(0)
  // More is lost than the page held, because time is given up in whole spans. The 43,200 minutes
  // of June are halved until a span is at most 15 minutes long, which gives about 10.5, and this
  // happens for both tags.
  expect(lost).toBeLessThan(400)
  expect(readBack).toEqual([{ file: expect.any(String), samples: expect.any(Number) }])
  expect(keptFiles()).toEqual([expect.stringContaining('read-back')])
  historian.flush()
  expect(health).toEqual([expect.any(String), undefined])
})

// The first 100 bytes are the header of an SQLite file. Without them it does not open as a
// database, so no sample can be copied.
test.each([
  ['its beginning', () => damage(0, 100)],
  ['all of it', () => damage(0, statSync(join(folder, 'hist-2025-06.db')).size)],
])('where %s is lost, a new file begins, and the old one is kept', async (_what, destroy) => {
  recordDays()
  historian.close()
  destroy()
  start()
  now += MINUTE
  record(-1)
  // The values are kept even if the station is switched off at once.
  historian.flush()
  historian.close()
  start()
  expect(await numbers('A')).toEqual([-1])
  // Reading back runs beside the queries, hence the wait. As it fails, the file keeps `damaged` in
  // its name: only a complete copy changes that to `read-back`.
  await vi.waitFor(() => expect(readBack).toMatchObject([{ samples: 0, error: { code: 'SQLITE_NOTADB' } }]))
  expect(keptFiles()).toEqual([expect.stringContaining('damaged')])
})

test('whichever page is lost, no value from before it is drawn as if it had stayed', async () => {
  // Makes two files. The later one is then damaged, page by page.
  now = JUNE - HOUR
  for (; now < JUNE + DAY; now += MINUTE) record((now - JUNE) / MINUTE)
  historian.close()
  const intact = folder
  const pages = statSync(join(intact, 'hist-2025-06.db')).size / PAGE
  for (let page = 0; page < pages; page++) {
    // `damage` and `start` use the shared `folder`, so pointing it at a fresh copy leaves the
    // intact files for the next page.
    folder = temporaryFolder()
    cpSync(intact, folder, { recursive: true })
    damage(page * PAGE)
    readBack = []
    start()
    record(0)
    for (const name of ['A', 'B']) await historian.stats(name, 0, now)
    for (const { tag, ts, v } of await historian.query(['A', 'B'], 0, now, 1e6)) {
      // Samples are a minute apart, so a value followed by a longer step would be drawn across the
      // hole. 10:00 and then 10:30 fails, while a null at 10:01 ends the value in time. If none is
      // found, the index is -1 and `v[-1]` is undefined, as expected below.
      const stayed = v.findIndex((value, index) => value !== null && ts[index + 1]! > ts[index]! + MINUTE)
      expect({ page, tag, stayed: v[stayed] }).toEqual({ page, tag, stayed: undefined })
    }
    historian.close()
  }
})

test('a value that stands since before the damage is there again after it', async () => {
  historian.configure([testTag('A', { historian: { enabled: true, heartbeatMs: 0 } })])
  record(7)
  historian.flush()
  // Writing to another table makes sure that neither the log nor the historian's memory holds any part of the file.
  const other = new Database(join(folder, 'hist-2025-06.db'))
  other.exec('CREATE TABLE other (id)')
  other.pragma('wal_checkpoint(TRUNCATE)')
  damage(0, statSync(join(folder, 'hist-2025-06.db')).size)
  now += DAY
  expect(await numbers('A')).toEqual([])
  await vi.waitFor(() => expect(readBack).toHaveLength(1))
  // All bytes of the file were overwritten, so this 7 cannot have been copied out of it.
  expect(await numbers('A')).toEqual([7])
  other.close()
})

test('the latest damage is kept, whatever its month', () => {
  // The months run backwards, so that keeping the latest months instead of the latest damage would
  // fail. The clock moves on by a second each time, since `putAside` takes the moment in the name
  // from it.
  for (const month of ['2025-06', '2025-05', '2025-04', '2025-03', '2025-02']) {
    writeFileSync(join(folder, `hist-${month}.db`), month)
    vi.setSystemTime(Date.now() + 1000)
    putAside(folder, month)
  }
  vi.useRealTimers()
  const kept = readdirSync(folder).filter((name) => name.includes('damaged'))
  expect(kept.map((name) => name.slice(5, 12))).toEqual(['2025-02', '2025-03', '2025-04'])
})

test('damage after damage does not fill the disk', () => {
  for (let time = 0; time < 6; time++) {
    now += MINUTE
    record(time)
    historian.flush()
    historian.close()
    damage(0, 100)
    start()
  }
  historian.flush()
  expect(keptFiles().length).toBeLessThanOrEqual(3)
})
