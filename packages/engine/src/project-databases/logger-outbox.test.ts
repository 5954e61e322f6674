/*
 * Runs the queue against real SQLite files in temporary folders. A second `Outbox` on the same
 * folder plays the next engine, while a plain connection to the file alters rows behind the
 * queue's back or holds the write lock to make its writes fail. Most checks read the values back
 * through `peek` and compare them with the counts that the queue keeps in memory.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { atOnce } from '../base/slices.ts'
import { type NewRow, Outbox, openOutbox } from './logger-outbox.ts'
import { OUTBOX_FILE } from './logger-outbox-file.ts'

const open = (folder = temporaryFolder(), maxBytes?: number) => {
  const outbox = new Outbox(folder, maxBytes)
  onTestFinished(() => outbox.close())
  return outbox
}
/**
 * With one column and one value per row, a test can tell rows apart by their value alone.
 */
const row = (loggerId: string, value: NewRow['values'][number], queueMaxRows = 1000): NewRow => ({
  loggerId,
  databaseId: 'plant',
  ts: 5,
  columns: ['v'],
  values: [value],
  queueMaxRows,
})
const queued = (outbox: Outbox, loggerId: string) =>
  outbox.peek(loggerId, 2000).map(({ values }) => values[0])

test('rows keep their order, their values and their counts, also in the next engine', () => {
  const folder = temporaryFolder()
  const outbox = open(folder)
  const values = [1.5, true, null, 'é"', { $ts: 7 }]
  for (const value of values) outbox.enqueue(row('a', value))
  outbox.enqueue(row('b', 1))
  const later = open(folder)
  expect(queued(later, 'a')).toEqual(values)
  // Ids start at 1, so the two rows after id 1 are 2 and 3.
  expect(later.peek('a', 2, 1)).toMatchObject([{ id: 2, ts: 5, columns: ['v'] }, { id: 3 }])
  expect([later.queue('a'), later.queuedLoggers(), later.totalBytes]).toEqual([
    5,
    ['a', 'b'],
    outbox.totalBytes,
  ])
  // No row has id 99: it must not lower the counts.
  later.ack('a', [1, 2, 99], 30)
  // Row 3 belongs to `a`. An id acknowledged for the wrong logger removes nothing, so `a` loses
  // just its first two rows.
  later.ack('b', [3], 30)
  expect(queued(later, 'a')).toEqual(values.slice(2))
  expect(later.record('a')).toEqual({ dropped: 0, lastOkTs: 30, databaseId: 'plant' })
})

test('the last engine may have been killed after any of its rows was written', () => {
  const folder = temporaryFolder()
  const killed = open(folder)
  for (let value = 0; value < 3000; value += 1) killed.enqueue(row('a', value, 10_000))
  const later = open(folder)
  later.enqueue(row('b', 1))
  // The first 3000 rows were in the file when `later` opened it, so they are in doubt. The row of
  // `b` got id 3001 and is not.
  const rows = [...later.peek('a', 3000), ...later.peek('b', 1)]
  expect(rows.filter((queued) => !later.mayBeWritten(queued))).toEqual(later.peek('b', 1))
})

test('texts have a length, and long ones of older versions are read a few at a time', () => {
  const folder = temporaryFolder()
  const outbox = open(folder)
  for (let count = 0; count < 4; count += 1) outbox.enqueue(row('a', 'x'.repeat(200_000)))
  expect(queued(outbox, 'a')).toEqual(Array(4).fill(`${'x'.repeat(100_000)}…`))
  const older = new Database(join(folder, OUTBOX_FILE))
  // `enqueue` clips long texts, so large sizes are set directly. Two rows make 14,000,000 bytes,
  // under the limit of 16,777,216 for one read; a third would make 21,000,000. Row 4 exceeds the
  // limit alone, but is still returned when it comes first, or the queue would never get past it.
  older.exec(
    'UPDATE outbox SET bytes = 7000000 WHERE id < 4; UPDATE outbox SET bytes = 99000000 WHERE id = 4',
  )
  older.close()
  expect(outbox.peek('a', 2000).map(({ id }) => id)).toEqual([1, 2])
  expect(outbox.peek('a', 2000, 3).map(({ id }) => id)).toEqual([4])
})

test('a full queue loses its oldest rows', () => {
  const outbox = open()
  for (let value = 0; value < 10; value += 1) expect(outbox.enqueue(row('a', value, 10))).toBe(0)
  expect(outbox.enqueue(row('a', 10, 10))).toBe(1)
  // The limit comes with each row and may shrink: 10 queued rows and the new one make 11, so 8 go
  // to leave 3. With the one dropped before, the record says 9.
  expect(outbox.enqueue(row('a', 11, 3))).toBe(8)
  expect(queued(outbox, 'a')).toEqual([9, 10, 11])
  expect(outbox.record('a').dropped).toBe(9)
})

test('rows that cannot be written now wait, and keep their order', () => {
  const folder = temporaryFolder()
  const outbox = open(folder)
  outbox.enqueue(row('a', 0))
  const obstacle = new Database(join(folder, OUTBOX_FILE))
  onTestFinished(() => {
    obstacle.close()
  })
  // Takes the write lock, so that writes of the queue fail while its reads still work.
  obstacle.exec('BEGIN IMMEDIATE')
  expect(() => outbox.enqueue(row('a', 1))).toThrow('locked')
  // Only the first row that has to wait throws; this one joins it quietly.
  outbox.enqueue(row('a', 2))
  expect(() => outbox.writeWaiting()).toThrow('locked')
  obstacle.exec('COMMIT')
  // The lock is gone, but this row still has to wait: written at once, it would get a lower id
  // than rows 1 and 2.
  outbox.enqueue(row('a', 3))
  expect([outbox.queue('a'), outbox.waiting('a')]).toEqual([1, 3])
  outbox.writeWaiting()
  expect(queued(outbox, 'a')).toEqual([0, 1, 2, 3])
  expect(outbox.waiting('a')).toBe(0)
})

test('a full station drops the oldest rows of forgotten loggers, then those of the logger that writes', () => {
  // All logger names here have four letters and all values one digit, so each row counts 5 + 3 + 4
  // + 16 = 28 bytes, and six rows fill the station exactly.
  const rowBytes = '["v"]'.length + '[0]'.length + 'mine'.length + 16
  const outbox = open(undefined, 6 * rowBytes)
  for (const [value, logger] of ['old1', 'live', 'old2', 'old1', 'mine', 'mine'].entries()) {
    outbox.enqueue(row(logger, value))
  }
  expect(outbox.totalBytes).toBe(6 * rowBytes)
  // Until this call no logger counts as forgotten, so none would give way to another.
  outbox.setLive(['live', 'mine'])
  // Each new row is 28 bytes too many and pushes out the oldest forgotten one: value 0 of `old1`,
  // then 2 of `old2`. The answers are 0, since `mine` lost nothing.
  expect([6, 7].map((value) => outbox.enqueue(row('mine', value)))).toEqual([0, 0])
  expect([queued(outbox, 'old1'), queued(outbox, 'old2')]).toEqual([[3], []])
  // The first takes the last forgotten row, value 3. The second finds none left, so `mine` gives
  // up its own oldest.
  expect([8, 9].map((value) => outbox.enqueue(row('mine', value)))).toEqual([0, 1])
  expect(Object.fromEntries(outbox.takeOrphanDrops())).toEqual({ old1: 2, old2: 1 })
  expect(outbox.record('old1').dropped).toBe(2)

  const large = 'x'.repeat(1000)
  // All five older rows of `mine` go, and the total is still above the limit. The new row stays,
  // and so does that of `live`.
  expect(outbox.enqueue(row('mine', large))).toBe(5)
  expect([queued(outbox, 'mine'), queued(outbox, 'live')]).toEqual([[large], [1]])
})

test('a discarded queue is forgotten, with what was queued before', () => {
  const outbox = open()
  for (let value = 0; value < 2500; value += 1) outbox.enqueue(row('a', value, 10_000))
  const discarding = outbox.discard('a')
  // The first step removes 2000 rows and pauses. The row queued now has an id above the bound
  // noted at the start, so the second step takes just the other 500.
  discarding.next()
  outbox.enqueue(row('a', 'new'))
  expect(atOnce(discarding)).toBe(2500)
  expect(queued(outbox, 'a')).toEqual(['new'])
  expect(atOnce(outbox.discard('none'))).toBe(0)
})

test('written rows that cannot be removed yet are kept in mind, and a failure changes nothing', () => {
  const folder = temporaryFolder()
  const outbox = open(folder)
  for (const value of [1, 2]) outbox.enqueue(row('a', value))
  const other = new Database(join(folder, OUTBOX_FILE))
  other.exec('BEGIN IMMEDIATE')
  // The ids are noted before the transaction starts, so they outlast its failure.
  expect(() => outbox.ack('a', [1], 9)).toThrow('locked')
  expect(() => outbox.enqueue(row('a', 3))).toThrow('locked')
  expect([outbox.queue('a'), queued(outbox, 'a')]).toEqual([2, [1, 2]])
  // Closing the connection rolls back its open transaction and so frees the lock. Row 3 still
  // waits in memory, which is why just row 2 is left below.
  other.close()
  outbox.removeWritten('a')
  expect([outbox.queue('a'), queued(outbox, 'a')]).toEqual([1, [2]])
})

test('a damaged file is moved aside, a newer one refused', () => {
  const folder = temporaryFolder()
  writeFileSync(
    join(folder, OUTBOX_FILE),
    'no database at all, but long enough to be taken for one'.repeat(10),
  )
  let kept = ''
  const outbox = openOutbox(folder, {
    damaged(name) {
      kept = name
    },
  })
  expect(outbox.queuedLoggers()).toEqual([])
  outbox.close()
  // Closing the last connection removes the WAL files, so the new file and the kept one are all
  // there is.
  expect(readdirSync(folder).sort()).toEqual([OUTBOX_FILE, kept].sort())
  expect(kept).toMatch(/^db-outbox\.db\.\d{4}-.*Z\.bak$/)

  const newer = new Database(join(folder, OUTBOX_FILE))
  newer.pragma('user_version = 2')
  newer.close()
  expect(() => open(folder)).toThrow('db-outbox.db has schema version 2')
})
