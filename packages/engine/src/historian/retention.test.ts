/*
 * Checks which samples and files applyRetention deletes on 15 June 2025, and what it reports
 * through onRetention. record() sets the clock back to the age of its sample and stores that age
 * as the value, so kept() answers with the ages that are left. configure() returns the clock to
 * NOW and sets a floor of 30 days, which overrides a shorter retention of a tag.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { testTag } from '../../test-support/test-project.ts'
import { Historian } from './historian.ts'
import type { RetentionAction } from './retention.ts'

const DAY = 86_400_000
const NOW = Date.UTC(2025, 5, 15)

let folder: string
let historian: Historian
let now: number
let actions: RetentionAction[]

beforeEach(() => {
  folder = temporaryFolder()
  now = NOW
  historian = new Historian(folder, { now: () => now, flushMs: DAY })
  actions = []
  historian.onRetention = (action) => actions.push(action)
})

afterEach(() => {
  historian.close()
})

function configure(days: Record<string, number>, retentionFloorDays = 30) {
  now = NOW
  historian.configure(
    Object.entries(days).map(([name, retentionDays]) =>
      testTag(name, { historian: { enabled: true, retentionDays } }),
    ),
    { retentionFloorDays },
  )
}

function record(tag: string, daysAgo: number) {
  now = NOW - daysAgo * DAY
  historian.record(tag, { v: daysAgo, q: 'good', ts: now })
}

const kept = async (tag: string) => (await historian.query([tag], 0, NOW))[0]!.v

test('deletes what expired per tag and drops a file once nothing in it is wanted', async () => {
  configure({ short: 1, long: 100, renamed: 365 })
  // Age 70 falls on 6 April; ages 31 and 29 fall on 15 and 17 May, on either side of the 30-day
  // cutoff of 16 May.
  for (const daysAgo of [0, 29, 31, 70]) for (const tag of ['short', 'long', 'renamed']) record(tag, daysAgo)
  // The project no longer has `renamed`, so its 365 days give way to the floor.
  configure({ short: 1, long: 100 })
  expect(await historian.applyRetention(NOW)).toEqual([])
  const notes = [
    { tag: 'short', retentionDays: 30, rows: 1 },
    { tag: 'renamed', retentionDays: 30, rows: 1 },
  ]
  expect(actions).toEqual([
    { file: 'hist-2025-04.db', action: 'delete', tags: notes },
    { file: 'hist-2025-05.db', action: 'delete', tags: notes },
  ])
  expect(await kept('short')).toEqual([29, 0])
  expect(await kept('long')).toEqual([70, 31, 29, 0])

  actions.length = 0
  // 45 days before NOW is 1 May, so all of April has now expired for `long` too.
  configure({ long: 45 })
  expect(await historian.applyRetention(NOW)).toEqual(['hist-2025-04.db'])
  expect(actions).toEqual([
    {
      file: 'hist-2025-04.db',
      action: 'drop',
      tags: [
        { tag: 'short', retentionDays: 30 },
        { tag: 'long', retentionDays: 45 },
        { tag: 'renamed', retentionDays: 30 },
      ],
    },
  ])
  // The prefix also covers the files that SQLite may keep beside a database, such as its
  // write-ahead log.
  expect(readdirSync(folder).filter((name) => name.startsWith('hist-2025-04'))).toEqual([])
})

test('deletes more samples than fit in one portion', async () => {
  configure({ T: 1, keeper: 400 })
  // Kept for 400 days, this sample prevents April's file from being dropped whole. The rows of T
  // therefore go in portions of 20,000, 20,000 and 5,000, reported as one sum.
  record('keeper', 70)
  for (let index = 0; index < 45_000; index++) {
    now = NOW - 70 * DAY + index
    historian.record('T', { v: index, q: 'good', ts: now })
  }
  await historian.applyRetention(NOW)
  expect(actions.map((action) => action.tags)).toEqual([[{ tag: 'T', retentionDays: 30, rows: 45_000 }]])
})

test('without a project nothing is deleted', async () => {
  configure({ T: 1 })
  record('T', 100)
  configure({})
  expect(await historian.applyRetention(NOW)).toEqual([])
  // The null ends the course of T, which the empty project lacks.
  expect(await kept('T')).toEqual([100, null])
})

test('a file that cannot be opened goes once no tag can still want it', async () => {
  configure({ T: 1, keeper: 100 })
  for (const month of ['2025-01', '2025-03']) {
    const newer = new Database(join(folder, `hist-${month}.db`))
    newer.pragma('user_version = 2')
    newer.close()
  }
  // 100 days reach back to 7 March: March may still be wanted, so its failure is thrown, while
  // January is dropped without its tags being known.
  await expect(historian.applyRetention(NOW)).rejects.toThrow('hist-2025-03.db has schema version 2')
  expect(actions).toEqual([{ file: 'hist-2025-01.db', action: 'drop', tags: [] }])
  expect(readdirSync(folder)).not.toContain('hist-2025-01.db')
})

test('a damaged file and foreign names do not stop the others', async () => {
  configure({ T: 1, keeper: 400 })
  record('T', 100)
  record('T', 70)
  const foreign = ['hist-2020-1.db', 'hist-2020-01.db.bak']
  for (const name of foreign) writeFileSync(join(folder, name), '')
  writeFileSync(join(folder, 'hist-2025-01.db'), 'not a database at all '.repeat(100))
  await historian.applyRetention(NOW)
  expect(actions.map((action) => action.file)).toEqual(['hist-2025-03.db', 'hist-2025-04.db'])
  // Both names speak of a time more than 400 days ago, but neither has the form of a month file's
  // name.
  for (const name of foreign) expect(existsSync(join(folder, name))).toBe(true)
})
