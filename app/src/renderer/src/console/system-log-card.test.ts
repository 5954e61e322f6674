/*
 * Tests the pure functions behind the system log: merging polled entries, filtering them and
 * writing them as CSV. Two small builders make entries whose number, time and message follow from
 * `seq`, so that expected results can be built the same way as the input.
 */
import type { LogEntry } from '@zelmora/plugin-api'
import { expect, test } from 'vitest'
import { EMPTY_LOG, filterLog, logCsv, withNewEntries } from './system-log-card.tsx'

/**
 * The time is fixed, since the CSV test compares whole lines. Months count from 0 in `Date.UTC`,
 * so 2 is March.
 */
const entry = (seq: number, fields: Partial<LogEntry> = {}): LogEntry => ({
  seq,
  ts: Date.UTC(2026, 2, 4, 5, 6, 7, 89),
  source: 'engine',
  level: 'info',
  msg: `Message ${seq}`,
  ...fields,
})
const entries = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => entry(first + index))

test('the newest 2000 entries are kept, each once', () => {
  const first = withNewEntries(EMPTY_LOG, { entries: entries(1, 1500), last: 1500 })
  // `toBe` asks for the same object: an answer without news must not make a new log.
  expect(withNewEntries(first, { entries: entries(1400, 1500), last: 1500 })).toBe(first)
  // Entries 1400 to 1500 overlap and are dropped. 1500 kept and 600 fresh ones make 2100, of which
  // the first 100 go, so 101 is the oldest left.
  const { entries: kept, last } = withNewEntries(first, { entries: entries(1400, 2100), last: 2100 })
  expect([kept.map(({ seq }) => seq), last]).toEqual([entries(101, 2100).map(({ seq }) => seq), 2100])
})

test('a line that came again takes the place of the entry before', () => {
  const [first, other] = entries(1, 2) as [LogEntry, LogEntry]
  // `since` stays at the time of the first line while `ts` moves on, which is how a repetition is
  // matched with its predecessor.
  const again = (seq: number, times: number) =>
    entry(seq, { msg: first.msg, ts: first.ts + seq, repeated: { times, since: first.ts } })
  let log = withNewEntries(EMPTY_LOG, { entries: [first, other], last: 2 })
  for (const [seq, times] of [
    [3, 2],
    [9, 8],
  ] as const) {
    log = withNewEntries(log, { entries: [again(seq, times)], last: seq })
    // The repeated line moves to the end, behind `other`, and its earlier form is gone.
    expect(log.entries).toEqual([other, again(seq, times)])
  }
  expect(logCsv(log.entries)).toMatch(/Message 1 \(8 times since .*\)$/)
})

test('a line is found by source, level and text', () => {
  const log = [
    entry(1, { msg: 'Pump starts' }),
    entry(2, { source: 'driver', level: 'warn', msg: 'PUMP slow' }),
    entry(3, { source: 'database', level: 'error' }),
  ]
  // The level is a threshold, so `warn` finds errors too, and the text is compared without regard
  // to case.
  const cases: [source: string, level: string, text: string, found: number[]][] = [
    ['all', 'all', '', [1, 2, 3]],
    ['all', 'warn', '', [2, 3]],
    ['all', 'error', '', [3]],
    ['driver', 'all', '', [2]],
    ['engine', 'warn', '', []],
    ['all', 'all', 'pUmp', [1, 2]],
  ]
  for (const [source, level, text, found] of cases) {
    expect(filterLog(log, { source, level, text }).map(({ seq }) => seq)).toEqual(found)
  }
})

test('a message keeps its one column in a spreadsheet', () => {
  const messages = ['abc', 'a, "b"', '=1+A1']
  expect(logCsv(messages.map((msg, index) => entry(index, { msg }))).split('\n')).toEqual([
    'time,source,level,message',
    '2026-03-04T05:06:07.089Z,engine,info,abc',
    '2026-03-04T05:06:07.089Z,engine,info,"a, ""b"""',
    "2026-03-04T05:06:07.089Z,engine,info,'=1+A1",
  ])
})
