/*
 * Checks how stored samples become the series and figures of a trend. store() sorts samples by
 * month into real files, and query() runs querySeries to its end and takes the one series of tag
 * T. A span that fits in `maxPoints` comes back sample by sample; a longer one is cut into
 * buckets, whose lowest and highest values are given in the order in which they came. Many samples
 * lie around JUNE, where the results of two files have to fit together.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { atOnce } from '../base/slices.ts'
import { type HistorianSample, monthKey } from './month-file.ts'
import { MonthFiles } from './month-files.ts'
import { querySeries, tagStats } from './trend-query.ts'

const JUNE = Date.UTC(2025, 5, 1)

let folder: string
let files: MonthFiles

beforeEach(() => {
  folder = temporaryFolder()
  files = new MonthFiles(folder, () => {})
})

afterEach(() => {
  files.close()
})

function store(samples: [ts: number, v: number | null, q?: number][]) {
  const byMonth = new Map<string, HistorianSample[]>()
  // Quality 0 is read back as a gap, while 64 and the default 192 keep their value.
  for (const [ts, v, q = 192] of samples) {
    const month = byMonth.get(monthKey(ts)) ?? []
    byMonth.set(monthKey(ts), [...month, { tag: 'T', ts, v, q }])
  }
  for (const [key, ofMonth] of byMonth) files.write(key, ofMonth)
}

const query = (from: number, to: number, maxPoints: number, withEnds = false) =>
  atOnce(querySeries(files, ['T'], from, to, maxPoints, withEnds))[0]!

test('a span that fits is returned sample by sample, with gaps where values were bad', () => {
  store([
    [JUNE - 1, 1],
    [JUNE, 2, 0],
    [JUNE + 1, 3, 64],
    [JUNE + 2, 4],
  ])
  expect(query(JUNE - 1, JUNE + 1, 3)).toEqual({
    tag: 'T',
    ts: [JUNE - 1, JUNE, JUNE + 1],
    v: [1, null, 3],
    decimated: false,
  })
  expect(query(JUNE - 1, JUNE + 1, 2).decimated).toBe(true)
})

test('a longer span gives the extremes of each bucket, month by month', () => {
  // Relative to JUNE, the buckets are -7 to 2 and 2 to 11. May's part of the first gives 1 and 7,
  // at its start and at its middle, -3.5; June's part gives 3 twice, at 0 and 1. The bad -9 is not
  // taken for the lowest value.
  store([
    [JUNE - 7, 5],
    [JUNE - 6, 1],
    [JUNE - 5, -9, 0],
    [JUNE - 1, 7],
    [JUNE, 3],
    [JUNE + 3, null],
    [JUNE + 10, 2],
  ])
  // Two buckets of 9 ms; the first spans the turn of the month and the last sample is the end of the second.
  expect(query(JUNE - 7, JUNE + 10, 4)).toEqual({
    tag: 'T',
    ts: [JUNE - 7, JUNE - 3.5, JUNE, JUNE + 1, JUNE + 2, JUNE + 6.5],
    v: [1, 7, 3, 3, 2, 2],
    decimated: true,
  })
  // There is at least one bucket, and each month gives its own pair. The null at JUNE + 3 is now
  // the last sample of the span and ends the curve.
  expect(query(JUNE - 7, JUNE + 9, 1).v).toEqual([1, 7, 3, 3, null])
})

test('buckets agree with grouping every sample', () => {
  const first = JUNE + 5000
  // 7919 and 1000 have no common factor, so all 500 values differ and a bucket has just one lowest
  // and one highest sample.
  const samples = Array.from({ length: 500 }, (_, index): [number, number] => [
    first + index * 7 + ((index * index) % 5),
    (index * 7919) % 1000,
  ])
  store(samples)
  // The spans hold all samples, end between whole milliseconds, or start a second early. In the
  // last one a bucket is 224 ms wide, so the first four are empty and must give no points.
  for (const [from, to] of [
    [first, first + 3500],
    [first + 0.5, first + 3000.25],
    [first - 1000, first + 1234],
  ] as const) {
    const width = Math.ceil((to - from) / 10)
    const buckets = new Map<number, number[]>()
    for (const [ts, v] of samples) {
      if (ts < from || ts > to) continue
      const bucket = Math.floor((ts - from) / width)
      buckets.set(bucket, [...(buckets.get(bucket) ?? []), v])
    }
    const series = query(from, to, 20)
    const extremes = [...buckets.values()].flatMap((values) => {
      const [low, high] = [Math.min(...values), Math.max(...values)]
      return values.indexOf(low) < values.indexOf(high) ? [low, high] : [high, low]
    })
    const last = samples.findLast(([ts]) => ts <= to)![1]
    expect(series.v).toEqual(extremes.at(-1) === last ? extremes : [...extremes, last])
    const starts = [...buckets.keys()].map((bucket) => from + bucket * width)
    // The first point of each pair stands at the start of its bucket; the limit on the index
    // leaves out the closing sample.
    expect(series.ts.filter((_, index) => index % 2 === 0 && index < extremes.length)).toEqual(starts)
  }
})

test('a longer span of a value that only falls has no rises', () => {
  const HOUR = 3_600_000
  const samples = Array.from({ length: 300 }, (_, hour): [number, number] => [JUNE + hour * HOUR, 300 - hour])
  store(samples)
  for (const maxPoints of [200, 20, 2]) {
    const { v, decimated } = query(JUNE, JUNE + 299 * HOUR, maxPoints)
    // Sorting downwards must change nothing: a pair given with its lowest value first would show
    // as a rise.
    expect({ v, decimated }).toEqual({ v: v.toSorted((a, b) => b! - a!), decimated: true })
  }
})

test.each([
  ['a day', 1],
  ['a week', 7],
  ['a year', 365],
])('over %s, the value that stayed is drawn, and not one that passed', (_span, days) => {
  const MAX_POINTS = 1500
  const span = days * 86_400_000
  // A section has two points, which makes 750 of them: 115.2 seconds each over a day, 11.68 hours
  // over a year.
  const section = span / (MAX_POINTS / 2)
  // Extremes are kept wherever they lie in their section and in the month: a busy time, a passing value, and then a
  // long silence.
  const from = JUNE - span / 2
  // The middle silence begins at JUNE itself, so the value that stays is in May's file and has to
  // hold on into June.
  const silences = [0.2, 0.5, 0.9].map((share) => from + share * span)
  store(
    silences.flatMap((end, index): [number, number | null, number?][] => [
      ...Array.from({ length: 600 }, (_, n): [number, number] => [end - 5000 + n, 50 + (n % 7)]),
      [end - 3, 50],
      [end - 2, 80],
      [end - 1, 60 + index],
      ...(index === 1 ? [[end + 20 * section, null, 0] as [number, null, number]] : []),
    ]),
  )
  const { ts, v, decimated } = query(from, from + span, MAX_POINTS)
  expect(decimated).toBe(true)
  expect(ts).toEqual(ts.toSorted((a, b) => a - b))
  const held = (time: number) => v[ts.findLastIndex((at) => at <= time)]
  const later = [1, 15, 22, 70].map((sections) => silences.map((end) => held(end + sections * section)))
  // Each row is a distance and each column a silence. The middle one turns to null after 20
  // sections, so between the rows for 15 and 22.
  expect(later).toEqual([
    [60, 61, 62],
    [60, 61, 62],
    [60, null, 62],
    [60, null, 62],
  ])
})

test('a longer span has its gaps where all of it has them, and none where a quiet tag told nothing', () => {
  const MINUTE = 60_000
  const samples = Array.from({ length: 600 }, (_, minute): [number, number, number?] => [
    JUNE + (minute - 300) * MINUTE,
    minute % 7,
    // Two outages: one over the turn of the month, which is repeated every minute, and one that is told only once.
    (minute > 250 && minute < 350) || minute === 450 ? 0 : 192,
  ])
  // The tag is silent before minute 500, and again in an hour after it.
  store(samples.filter((_, minute) => !(minute > 450 && minute < 500) && !(minute > 520 && minute < 580)))
  const [from, to] = [JUNE - 300 * MINUTE, JUNE + 299 * MINUTE]
  const gaps = (maxPoints: number) => {
    const { ts, v, decimated } = query(from, to, maxPoints)
    expect(ts).toEqual(ts.toSorted((a, b) => a - b))
    const held = (minute: number) => v[ts.findLastIndex((time) => time <= from + minute * MINUTE)]
    const inGap = [240, 255, 299, 301, 345, 360, 440, 460, 495, 510, 550].map((at) => held(at) === null)
    return { decimated, inGap }
  }
  // Minute 460 lies in a gap because the last sample before it, at 450, was bad; 550 does not,
  // because the one at 520 was good. The 492 stored samples fit in 1000 points but not in 300, and
  // both answers must agree.
  const inGap = [false, true, true, true, true, false, false, true, true, false, false]
  expect(gaps(1000)).toEqual({ decimated: false, inGap })
  // A month that does not know the tag changes nothing.
  files.write('2025-07', [{ tag: 'U', ts: JUNE + 31 * 86_400_000, v: 1, q: 192 }])
  expect(gaps(300)).toEqual({ decimated: true, inGap })
  // This span runs to 11 July and so takes in the file that holds U alone.
  expect(query(from, JUNE + 40 * 86_400_000, 300).decimated).toBe(true)
})

test.each([
  ['between two samples', 10, 20, [10, 20], [1, 1]],
  ['over the turn of the month', -10, 40, [-10, 0, 30, 40], [8, 1, null, null]],
  ['from one sample to the next', 0, 30, [0, 30], [1, null]],
  ['before the first sample', -100, -60, [], []],
  ['after the last sample', 60, 70, [60], [5]],
])('a span %s has the values that stood at its ends', (_, from, to, ts, v) => {
  store([
    [JUNE - 50, 8],
    [JUNE, 1],
    [JUNE + 30, 2, 0],
    [JUNE + 50, 5],
  ])
  // From 10 to 20 there is no sample, so the 1 stored at 0 is given at both ends. After the last
  // sample, the start of the span alone gets a point.
  const ends = query(JUNE + from, JUNE + to, 10, true)
  expect([ends.ts.map((time) => time - JUNE), ends.v]).toEqual([ts, v])
})

test('spans without samples give empty series', () => {
  store([[JUNE, 1]])
  const empty = { tag: 'T', ts: [], v: [], decimated: false }
  expect(query(JUNE + 1, JUNE - 1, 10)).toEqual(empty)
  expect(query(Number.NaN, JUNE, 10)).toEqual(empty)
  expect(atOnce(querySeries(files, ['U', 'T'], 0, JUNE - 1, 10))).toEqual([{ ...empty, tag: 'U' }, empty])
})

test('figures of a span leave out bad samples and empty values', () => {
  store([
    [JUNE - 86_400_000, 4],
    [JUNE - 1, 1],
    [JUNE, 7],
    [JUNE + 1, null],
    [JUNE + 2, 100, 0],
  ])
  const stats = { tag: 'T', count: 3, min: 1, max: 7, avg: 4 }
  // The average is (4 + 1 + 7) / 3 = 4 over both files; the mean of the monthly averages, 2.5 and
  // 7, would be 4.75. The empty value at JUNE + 1 does not count, yet it is the last one.
  expect(atOnce(tagStats(files, 'T', 0, JUNE + 5))).toEqual({ ...stats, last: null, lastTs: JUNE + 1 })
  expect(atOnce(tagStats(files, 'T', JUNE - 86_400_000, JUNE))).toEqual({ ...stats, last: 7, lastTs: JUNE })
  expect(atOnce(tagStats(files, 'T', JUNE + 2, JUNE + 5))).toEqual({
    tag: 'T',
    count: 0,
    min: null,
    max: null,
    avg: null,
    last: null,
    lastTs: null,
  })
})
