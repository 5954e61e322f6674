/*
 * Compares the historian with hand-written SQLite for recording samples and for querying a trend.
 * Both sides get the same times and values, and both store in files of one temporary folder.
 * Recording is measured in three shapes, from many tags with one sample to one tag with many. The
 * trend then fills both stores outside the clock and measures the reading alone.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Historian } from '@zelmora/engine'
import { Tag } from '@zelmora/project-schema'
import Database from 'better-sqlite3'
import { amount, compareAsyncTimes, compareTimes } from './measure.ts'

/**
 * Months count from 0, so this is 1 March 2025.
 */
const START = Date.UTC(2025, 2, 1)
const folder = mkdtempSync(join(tmpdir(), 'benchmark-historian-'))

/**
 * The key puts a tag's samples in order of time, and WITHOUT ROWID stores the rows in that order,
 * so a time range of one tag is read in one stretch.
 */
function openRaw(name: string) {
  const db = new Database(join(folder, name))
  db.pragma('journal_mode = WAL')
  db.pragma('synchronous = NORMAL')
  db.exec(
    `CREATE TABLE samples (tag_id INTEGER NOT NULL, ts INTEGER NOT NULL, v REAL, q INTEGER NOT NULL,
       PRIMARY KEY (tag_id, ts)) WITHOUT ROWID`,
  )
  return db
}

function openHistorian(name: string, tags: string[], now: () => number) {
  // 2 ** 30 ms is more than 12 days, so a flush by time does not get into the runs. The callers
  // flush themselves.
  const historian = new Historian(join(folder, name), { flushMs: 2 ** 30, now })
  historian.configure(
    tags.map((tag) =>
      Tag.parse({
        name: tag,
        dataType: 'float64',
        source: { type: 'memory' },
        historian: { enabled: true, heartbeatMs: 0 },
      }),
    ),
  )
  return historian
}

/** Writes `seconds` transactions, each with `perTag` samples of every tag. */
function compareRecording(name: string, tagCount: number, perTag: number, seconds: number): void {
  const tags = Array.from({ length: tagCount }, (_, index) => `Pump${index}.Speed`)
  const db = openRaw(`${tagCount}-${perTag}.db`)
  const insert = db.prepare('INSERT OR REPLACE INTO samples VALUES (?, ?, ?, ?)')
  // One sample gives a step of 1000 ms and ten give 100 ms. For 10,000 the step stays at 1 ms, as
  // times are whole milliseconds, so that round covers 10 seconds.
  const step = Math.max(1, 1000 / perTag)
  // Both times live outside the measured functions and go on from run to run, so repeated runs add
  // new rows and do not replace old ones.
  let rawTime = START
  let time = START
  let now = START
  const historian = openHistorian(`${tagCount}-${perTag}`, tags, () => now)
  compareTimes(
    name,
    () => {
      for (let second = 0; second < seconds; second++, time += perTag * step) {
        for (const tag of tags) {
          for (let index = 0; index < perTag; index++) {
            now = time + index * step
            historian.record(tag, { v: (time + index) % 977, q: 'good', ts: now })
          }
        }
        // One flush for each round matches the one transaction of the raw side.
        historian.flush()
      }
    },
    () => {
      for (let second = 0; second < seconds; second++, rawTime += perTag * step) {
        db.exec('BEGIN')
        for (let id = 1; id <= tagCount; id++) {
          for (let index = 0; index < perTag; index++) {
            insert.run(id, rawTime + index * step, (rawTime + index) % 977, 192)
          }
        }
        db.exec('COMMIT')
      }
    },
  )
  historian.close()
  db.close()
}

async function compareTrend(): Promise<void> {
  const samples = amount(1_000_000, 10_000)
  const to = START + (samples - 1) * 1000
  const db = openRaw('trend.db')
  const insert = db.prepare('INSERT INTO samples VALUES (1, ?, ?, 192)')
  let ts = START
  const historian = openHistorian('trend', ['Speed'], () => ts)
  db.transaction(() => {
    for (; ts <= to; ts += 1000) {
      const v = (ts / 1000) % 977
      insert.run(ts, v)
      historian.record('Speed', { v, q: 'good', ts })
    }
  })()
  historian.flush()

  // 750 ranges with a minimum and a maximum each match the 1500 points asked of the historian. For
  // 1,000,000 samples a range is 1,333,332 ms wide.
  const width = Math.ceil((to - START) / 750)
  const extremes = db.prepare(
    'SELECT MIN(v), MAX(v), COUNT(*) FROM samples WHERE tag_id = 1 AND ts >= ? AND ts < ? AND q > 0',
  )
  await compareAsyncTimes(
    'a trend of 1500 points over 1,000,000 samples, against raw SQLite',
    () => historian.query(['Speed'], START, to, 1500),
    () => {
      // The upper bound is exclusive, so to + 1 keeps the last sample in.
      for (let ts = START; ts <= to; ts += width) extremes.get(ts, Math.min(ts + width, to + 1))
    },
  )
  historian.close()
  db.close()
}

try {
  compareRecording('recording 500 tags once a second, 20 s, against raw SQLite', 500, 1, 20)
  compareRecording('recording 500 tags ten times a second, 5 s, against raw SQLite', 500, 10, 5)
  compareRecording('recording 10,000 samples of one tag at once, against raw SQLite', 1, 10_000, 1)
  await compareTrend()
} finally {
  rmSync(folder, { recursive: true })
}
