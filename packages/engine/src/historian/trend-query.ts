import type { Series } from '@zelmora/plugin-api'
import type { Steps } from '../base/slices.ts'
import { type MonthFile, monthSpan } from './month-file.ts'
import type { MonthFiles } from './month-files.ts'

/** A tag's figures over a span, of its good and uncertain samples. */
export interface TagStats {
  tag: string
  count: number
  min: number | null
  max: number | null
  /** The plain mean of the samples. */
  avg: number | null
  last: number | null
  lastTs: number | null
}

/** How much of a tag's time is looked through in one step: a few milliseconds for a sample a second. */
const STEP_MS = 6 * 3_600_000
const SAMPLES_PER_STEP = 5000
/** How far from a span the samples are looked for that tell the values at its ends. */
const NEAR_MS = 31 * 86_400_000

/**
 * One series a tag: every sample, or about `maxPoints` points when the span holds more samples than that. `withEnds`
 * adds the values that stood at `from` and `to` where no sample lies there.
 */
export function* querySeries(
  files: MonthFiles,
  tags: readonly string[],
  from: number,
  to: number,
  maxPoints: number,
  withEnds = false,
): Steps<Series[]> {
  const months = files.keysBetween(from, to)
  const all: Series[] = []
  for (const tag of tags) {
    const decimated = holdsMoreThan(files, months, tag, from, to, Math.floor(maxPoints))
    const series: Series = { tag, ts: [], v: [], decimated }
    if (decimated) yield* appendExtremes(files, months, series, from, to, maxPoints)
    else for (const month of months) yield* appendSamples(files, month, series, from, to)
    if (withEnds) yield* addEnds(files, series, from, to)
    all.push(series)
  }
  return all
}

function* addEnds(files: MonthFiles, { tag, ts, v }: Series, from: number, to: number): Steps<void> {
  const earlier = files.keysBetween(from - NEAR_MS, from).reverse()
  const before = yield* firstAnswer(files, earlier, (file) => file.end(tag, from - NEAR_MS, from))
  if (before && ts[0] !== from) {
    ts.unshift(from)
    v.unshift(before.v)
  }
  // Without a later sample, nobody knows how long the last value stood.
  const later = files.keysBetween(to, to + NEAR_MS)
  const isFollowed = yield* firstAnswer(files, later, (file) => file.count(tag, to, to + NEAR_MS, 1))
  if (isFollowed && ts.length > 0 && ts.at(-1) !== to) {
    ts.push(to)
    v.push(v.at(-1)!)
  }
}

function* firstAnswer<Answer>(
  files: MonthFiles,
  months: readonly string[],
  question: (file: MonthFile) => Answer,
): Steps<Answer | undefined> {
  for (const month of months) {
    const answer = files.read(month, question)
    yield
    if (answer) return answer
  }
  return undefined
}

function holdsMoreThan(
  files: MonthFiles,
  months: readonly string[],
  tag: string,
  from: number,
  to: number,
  limit: number,
): boolean {
  let count = 0
  for (const month of months) {
    count += files.read(month, (file) => file.count(tag, from, to, limit + 1)) ?? 0
    if (count > limit) return true
  }
  return false
}

/** Bad samples become gaps. */
function* appendSamples(
  files: MonthFiles,
  month: string,
  series: Series,
  from: number,
  to: number,
): Steps<void> {
  for (let start = from; ; ) {
    const samples = files.read(month, (file) => file.samples(series.tag, start, to, SAMPLES_PER_STEP)) ?? []
    for (const [ts, v, q] of samples) {
      series.ts.push(ts)
      series.v.push(q === 0 ? null : v)
      start = ts + 1
    }
    yield
    if (samples.length < SAMPLES_PER_STEP) return
  }
}

/** A bucket of a longer span, or the part of it that lies in one month. */
interface Section {
  month: string
  start: number
  /** Exclusive. */
  end: number
}

/** Those of the months that have a file. */
function* sectionsOf(months: readonly string[], from: number, to: number, width: number): Generator<Section> {
  const afterLast = Math.floor(to) + 1
  for (const month of months) {
    const span = monthSpan(month)
    const end = Math.min(span.end, afterLast)
    const firstBucket = Math.max(0, Math.floor((span.start - from) / width))
    for (let at = from + firstBucket * width; at < end; at += width) {
      yield { month, start: Math.max(at, span.start), end: Math.min(at + width, end) }
    }
  }
}

/**
 * Cuts the span into sections and gives the lowest and the highest value of each at its start and its middle, in the
 * order in which they came: a value that only falls has no rises. Where a section ends without a value, a gap follows.
 * Where nothing was recorded in the next one, the last value follows, since that is the one that stayed.
 */
function* appendExtremes(
  files: MonthFiles,
  months: readonly string[],
  series: Series,
  from: number,
  to: number,
  maxPoints: number,
): Steps<void> {
  const width = Math.max(1, Math.ceil((to - from) / Math.max(1, Math.floor(maxPoints / 2))))
  const add = ({ start, end }: Section, share: number, value: number | null) => {
    series.ts.push(start + share * (end - start))
    series.v.push(value)
  }
  let stayed: { section: Section; value: number } | undefined
  const addStayed = () => {
    if (stayed && stayed.value !== series.v.at(-1)) add(stayed.section, 0.75, stayed.value)
  }
  for (const section of sectionsOf(months, from, to, width)) {
    const { month, start, end } = section
    const last = files.read(month, (file) => file.end(series.tag, start, end))
    yield
    if (!last) continue
    if (stayed && stayed.section.end < start) addStayed()
    const extremes = yield* extremesOf(files, series.tag, section)
    for (const [index, value] of extremes.entries()) add(section, index / 2, value)
    if (last.v === null) add(section, extremes.length > 0 ? 0.75 : 0, null)
    stayed = last.v === null ? undefined : { section, value: last.v }
  }
  addStayed()
}

/** A range read per section follows the table's key; grouping all samples by section would sort them first. */
function* extremesOf(files: MonthFiles, tag: string, { month, start, end }: Section): Steps<number[]> {
  const course: number[] = []
  for (let step = start; step < end; step += STEP_MS) {
    const extremes = files.read(month, (file) => file.extremes(tag, step, Math.min(step + STEP_MS, end)))
    if (extremes) course.push(...extremes)
    yield
  }
  if (course.length === 0) return []
  const extremes = [Math.min(...course), Math.max(...course)]
  return extremes.sort((a, b) => course.indexOf(a) - course.indexOf(b))
}

export function* tagStats(files: MonthFiles, tag: string, from: number, to: number): Steps<TagStats> {
  const stats: TagStats = { tag, count: 0, min: null, max: null, avg: null, last: null, lastTs: null }
  let sum = 0
  for (const month of files.keysBetween(from, to)) {
    const { start, end } = monthSpan(month)
    const until = Math.min(to, end - 1)
    for (let at = Math.max(from, start); at <= until; at += STEP_MS) {
      const figures = files.read(month, (file) => file.figures(tag, at, Math.min(at + STEP_MS - 1, until)))
      yield
      if (!figures?.count) continue
      stats.count += figures.count
      sum += figures.sum!
      stats.min = Math.min(stats.min ?? figures.min!, figures.min!)
      stats.max = Math.max(stats.max ?? figures.max!, figures.max!)
    }
    const last = files.read(month, (file) => file.last(tag, from, to))
    if (last) {
      stats.last = last.v
      stats.lastTs = last.ts
    }
  }
  if (stats.count > 0) stats.avg = sum / stats.count
  return stats
}
