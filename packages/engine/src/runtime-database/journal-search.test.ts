/*
 * Compares `JournalSearch` with a plain filter over the same 12,000 rows, for many spans, tags and
 * limits. The rows are a minute apart except for three jumps of the clock, so the order of ids and
 * that of times differ.
 */
import { expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { atOnce } from '../base/slices.ts'
import { JournalSearch } from './journal-search.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

test('finds the newest rows of any span, also where the clock was set back and ahead', () => {
  const db = openMemoryDb()
  const insert = db.prepare(
    `INSERT INTO alarm_events (ts, akey, tag, alarm_id, class_id, priority, event, message)
     VALUES (?, 'k', ?, 'a', 'c', 1, 'ACTIVE', 'm')`,
  )
  const rows: { id: number; ts: number; tag: string }[] = []
  db.transaction(() => {
    let ts = Date.UTC(2024, 0, 1)
    for (let id = 1; id <= 12_000; id++) {
      // Back 30 hours, ahead 300 and back 300 again, so one span of time can cover several
      // separate runs of ids.
      ts += id === 4000 ? -30 * HOUR : id === 8000 ? 300 * HOUR : id === 8500 ? -300 * HOUR : MINUTE
      // Only the ids 1, 3001, 6001 and 9001 are 'rare'.
      const tag = id % 3000 === 1 ? 'rare' : 'usual'
      insert.run(ts, tag)
      rows.push({ id, ts, tag })
    }
  })()
  const search = new JournalSearch<{ tag: string }, { id: number }, number>(
    db,
    'alarm_events',
    'id',
    "(@tag = '' OR tag = @tag)",
    (row) => row.id,
  )

  const times = [0, 1, 3000, 3999, 4000, 7999, 8200, 8600, 11_999].map((index) => rows[index]!.ts)
  for (const from of [0, ...times]) {
    for (const to of [...times, 8.64e15]) {
      // 5500 is more than the 5000 rows of one step.
      for (const [tag, limit] of [
        ['', 3],
        ['rare', 2],
        ['usual', 5500],
      ] as const) {
        const expected = rows
          .filter((row) => row.ts >= from && row.ts <= to && (tag === '' || row.tag === tag))
          .slice(-limit)
          .map((row) => row.id)
          .reverse()
        expect(atOnce(search.newest({ from, to, tag, limit }))).toEqual(expected)
      }
    }
  }
})
