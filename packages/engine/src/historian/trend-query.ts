import { setImmediate as loopTurn } from 'node:timers/promises'
import type { Series } from '@zelmora/plugin-api'
import { type MonthFiles, monthSpan } from './month-files.ts'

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

const DAY = 86_400_000
/** After reading so many samples, some 20 ms of work, the engine's other work has its turn. */
const SAMPLES_PER_TURN = 200_000

/** Gives way to the engine's loop between the parts of a long read. */
class Pace {
  #read = 0

  async after(samples: number): Promise<void> {
    this.#read += samples
    if (this.#read < SAMPLES_PER_TURN) return
    this.#read = 0
    await loopTurn()
  }
}

/** One series a tag: every sample, or about `maxPoints` points when the span holds more samples than that. */
export async function querySeries(
  files: MonthFiles,
  tags: readonly string[],
  from: number,
  to: number,
  maxPoints: number,
): Promise<Series[]> {
  const months = files.keysBetween(from, to)
  const pace = new Pace()
  const all: Series[] = []
  for (const tag of tags) {
    const decimated = holdsMoreThan(files, months, tag, from, to, Math.floor(maxPoints))
    const series: Series = { tag, ts: [], v: [], decimated }
    for (const month of months) {
      if (decimated) await appendExtremes(files, month, series, from, to, maxPoints, pace)
      else appendSamples(files, month, series, from, to)
    }
    all.push(series)
  }
  return all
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
    count += files.find(month)?.count(tag, from, to, limit + 1) ?? 0
    if (count > limit) return true
  }
  return false
}

/** Bad samples become gaps. */
function appendSamples(files: MonthFiles, month: string, series: Series, from: number, to: number): void {
  for (const [ts, v, q] of files.find(month)?.samples(series.tag, from, to) ?? []) {
    series.ts.push(ts)
    series.v.push(q === 0 ? null : v)
  }
}

/**
 * Cuts the span into buckets and gives the lowest value of each at its start and the highest at its middle. A range
 * read per bucket follows the table's key; grouping all samples by bucket would sort them first.
 */
async function appendExtremes(
  files: MonthFiles,
  month: string,
  series: Series,
  from: number,
  to: number,
  maxPoints: number,
  pace: Pace,
): Promise<void> {
  const file = () => files.find(month)
  const width = Math.max(1, Math.ceil((to - from) / Math.max(1, Math.floor(maxPoints / 2))))
  const { start, end } = monthSpan(month)
  const afterLast = Math.min(end, Math.floor(to) + 1)
  const firstBucket = Math.max(0, Math.floor((start - from) / width))
  for (let at = from + firstBucket * width; at < afterLast; at += width) {
    const [low, high, count] = file()?.extremes(series.tag, at, Math.min(at + width, afterLast)) ?? []
    if (!count) continue
    series.ts.push(at, at + width / 2)
    series.v.push(low!, high!)
    await pace.after(count)
  }
}

export async function tagStats(files: MonthFiles, tag: string, from: number, to: number): Promise<TagStats> {
  const pace = new Pace()
  const stats: TagStats = { tag, count: 0, min: null, max: null, avg: null, last: null, lastTs: null }
  let sum = 0
  for (const month of files.keysBetween(from, to)) {
    const { start, end } = monthSpan(month)
    const until = Math.min(to, end - 1)
    // A day at a time, since a month of samples would take too long in one go.
    for (let at = Math.max(from, start); at <= until; at += DAY) {
      const day = files.find(month)?.figures(tag, at, Math.min(at + DAY - 1, until))
      if (!day?.count) continue
      stats.count += day.count
      sum += day.sum!
      stats.min = Math.min(stats.min ?? day.min!, day.min!)
      stats.max = Math.max(stats.max ?? day.max!, day.max!)
      await pace.after(day.count)
    }
    const last = files.find(month)?.last(tag, from, to)
    if (last) {
      stats.last = last.v
      stats.lastTs = last.ts
    }
  }
  if (stats.count > 0) stats.avg = sum / stats.count
  return stats
}
