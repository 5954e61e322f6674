import { join } from 'node:path'
import { messageOf } from '@zelmora/basics'
import type { Quality, Series, TagValue, Vqt } from '@zelmora/plugin-api'
import type { Tag, TagHistorian } from '@zelmora/project-schema'
import { atOnce, inSlices, type Steps } from '../base/slices.ts'
import { damagedFiles, type ReadBack, readBackDamaged } from './damaged-months.ts'
import { type HistorianSample, monthKey, monthSpan } from './month-file.ts'
import { MonthFiles } from './month-files.ts'
import { OffTime } from './off-time.ts'
import { pruneMonths, type RetentionAction } from './retention.ts'
import { ONE_CLOCK_MS, SampleTimes } from './sample-times.ts'
import { querySeries, type TagStats, tagStats } from './trend-query.ts'

export const DEFAULT_RETENTION_FLOOR_DAYS = 365
/** How many points a series is reduced to. */
export const DEFAULT_POINTS = 1500
/** While writes fail, older samples than these are lost. */
export const MAX_BUFFERED_SAMPLES = 200_000
/** Samples of as many tags take some 20 ms to write. */
const SAMPLES_PER_TRANSACTION = 2000

/** The quality codes of stored samples. */
const QUALITY_CODES: Record<Quality, number> = { good: 192, uncertain: 64, bad: 0 }

export interface HistorianStatus {
  ok: boolean
  /** Samples that waited when this was set. */
  buffered: number
  /** Samples lost, and flushes failed, since the historian was made. */
  lost: number
  failures: number
  /** While writes fail: the latest reason, and since when. */
  error?: string | undefined
  since?: number | undefined
}

/** What is known of a tag that is, or once was, historized. */
interface RecordedTag {
  readonly name: string
  /** Absent while the tag is not historized. */
  settings: TagHistorian | undefined
  /** The last recorded sample. */
  last?: HistorianSample | undefined
  /** The latest time of any sample, also of earlier runs: that of the last one, unless the clock was set back since. */
  latest: number
  /** While writes fail: the time of its first sample that was lost. */
  lostSince?: number | undefined
  readonly times: SampleTimes
}

interface HistorianOptions {
  flushMs?: number
  /** Milliseconds since 1970. */
  now?: () => number
  repeat?: typeof setInterval
}

/** Records tag values in one file a month. */
export class Historian {
  onHealth: ((status: HistorianStatus) => void) | undefined
  onRetention: ((action: RetentionAction) => void) | undefined
  onReadBack: ((result: ReadBack) => void) | undefined

  readonly #files: MonthFiles
  readonly #now: () => number
  readonly #timer: NodeJS.Timeout
  readonly #offTime: OffTime
  readonly #tags = new Map<string, RecordedTag>()
  #buffer: HistorianSample[] = []
  /** A flush that pauses between two of its transactions. */
  #writing: Steps<void> | undefined
  #status: HistorianStatus = { ok: true, buffered: 0, lost: 0, failures: 0 }
  #readingBack: Promise<void> | undefined
  #written = 0
  #isMeasuring = false
  #retentionFloorDays = DEFAULT_RETENTION_FLOOR_DAYS

  constructor(
    folder: string,
    { flushMs = 1000, now = Date.now, repeat = setInterval }: HistorianOptions = {},
  ) {
    this.#files = new MonthFiles(folder, (kept, damage) => {
      this.#keepWaiting([], new Error(damage))
      this.#readBack(kept)
    })
    this.#offTime = new OffTime(this.#files, join(folder, 'measured-until'))
    this.#now = now
    this.#timer = repeat(() => {
      this.#endStandstill(now())
      this.#offTime.follow(now())
      this.heartbeat()
      void inSlices(this.#flush())
    }, flushMs).unref()
    for (const file of damagedFiles(folder)) this.#readBack(file)
  }

  get status(): HistorianStatus {
    return this.#status
  }

  /** Samples written to files since the historian was made. */
  get written(): number {
    return this.#written
  }

  get retentionFloorDays(): number {
    return this.#retentionFloorDays
  }

  /** Takes over a project's tags. Their last samples stay known. */
  configure(tags: readonly Tag[], options: { retentionFloorDays?: number | undefined } = {}): void {
    if (options.retentionFloorDays !== undefined) {
      this.#retentionFloorDays = Math.max(1, Math.floor(options.retentionFloorDays))
    }
    const historized = tags.filter(({ historian, dataType }) => historian.enabled && dataType !== 'string')
    const names = new Set(historized.map(({ name }) => name))
    for (const tag of this.#tags.values()) {
      if (!tag.settings || names.has(tag.name)) continue
      // Its value is not known from now on.
      if (tag.last) this.record(tag.name, { v: null, q: 'bad', ts: this.#now() })
      tag.settings = undefined
    }
    for (const { name, historian } of historized) {
      const known = this.#tags.get(name)
      if (known) known.settings = historian
      else this.#tags.set(name, { name, settings: historian, latest: 0, times: new SampleTimes() })
    }
    this.#isMeasuring = historized.length > 0
  }

  /** Buffers a value, unless it is as good as the last recorded one and its heartbeat is not due. */
  record(name: string, value: Vqt): void {
    const tag = this.#tags.get(name)
    if (!tag?.settings) return
    const now = this.#now()
    this.#endStandstill(now)
    const { last, settings } = tag
    const v = sampleValue(value.v)
    const q = QUALITY_CODES[value.q]
    const ts = tag.times.next(value, now, last?.ts)
    const isAsGood = last?.q === q && withinDeadband(v, last.v, settings.deadband)
    if (isAsGood && !isHeartbeatDue(tag, now)) return
    this.#add(tag, { tag: name, ts, v, q })
  }

  /** Repeats the last sample of every tag that was silent for its heartbeat. */
  heartbeat(): void {
    const now = this.#now()
    for (const tag of this.#tags.values()) {
      if (tag.last && isHeartbeatDue(tag, now)) this.#add(tag, { ...tag.last, ts: now })
    }
  }

  /** After a standstill, each tag goes on with its last value. The time in between becomes a gap. */
  #endStandstill(now: number): void {
    if (!this.#offTime.takeStandstill(now)) return
    for (const tag of this.#tags.values()) {
      const { last, settings } = tag
      if (!settings || !last || last.ts >= now) continue
      const first = { ...last, ts: now }
      this.#offTime.endFor(first, last)
      this.#add(tag, first)
    }
  }

  #add(tag: RecordedTag, sample: HistorianSample): void {
    if (!tag.last) this.#offTime.endFor(sample)
    tag.last = sample
    tag.latest = Math.max(tag.latest, sample.ts)
    this.#buffer.push(sample)
  }

  /** Writes everything that waits. Samples that cannot be written go on waiting; it never throws. */
  flush(): void {
    atOnce(this.#flush())
  }

  /** Ends the flush that is under way, if one is, and writes what has come since it began. */
  *#flush(): Steps<void> {
    this.#endStandstill(this.#now())
    yield* this.#goOnWriting()
    this.#writing ??= this.#writeBuffer()
    yield* this.#goOnWriting()
  }

  /** Several callers may wait for one flush; each of them drives it. */
  *#goOnWriting(): Steps<void> {
    const writing = this.#writing
    while (writing?.next().done === false) yield
    if (this.#writing === writing) this.#writing = undefined
  }

  /** Pauses between two transactions. */
  *#writeBuffer(): Steps<void> {
    const { failures } = this.#status
    // What a damaged file still holds has to be there first.
    const gaps = this.#readingBack
      ? []
      : yield* this.#offTime.gaps((name, latest) => {
          const tag = this.#tags.get(name)!
          tag.latest = Math.max(tag.latest, latest)
        })
    const until = this.#now()
    // A power cut between two transactions must not leave the new samples without the gaps before them.
    const samples = gaps.concat(this.#buffer)
    this.#buffer = []
    const waiting: HistorianSample[] = []
    const errors: unknown[] = []
    let first = true
    for (const [month, ofMonth] of groupByMonth(samples)) {
      for (let done = 0; done < ofMonth.length; done += SAMPLES_PER_TRANSACTION) {
        if (!first) yield
        first = false
        const portion = ofMonth.slice(done, done + SAMPLES_PER_TRANSACTION)
        try {
          this.#files.write(month, portion)
        } catch (error) {
          errors.push(error)
          for (const sample of ofMonth.slice(done)) waiting.push(sample)
          break
        }
        this.#written += portion.length
      }
    }
    if (errors.length > 0) {
      this.#keepWaiting(waiting, errors.at(-1))
      return
    }
    if (this.#isMeasuring) this.#offTime.noteEnd(until)
    if (this.#status.ok || this.#status.failures !== failures) return
    const { lost } = this.#status
    this.#endLosses()
    this.#status = { ok: true, buffered: this.#buffer.length, lost, failures }
    this.onHealth?.(this.#status)
  }

  /** Puts a gap where samples of a tag were lost, and its last value after the gap. */
  #endLosses(): void {
    for (const tag of this.#tags.values()) {
      const { last, lostSince } = tag
      if (last && lostSince !== undefined) {
        this.#add(tag, { tag: tag.name, ts: lostSince, v: null, q: QUALITY_CODES.bad })
        this.#add(tag, { ...last, ts: this.#now() })
      }
      tag.lostSince = undefined
    }
  }

  #keepWaiting(waiting: HistorianSample[], error: unknown): void {
    const { ok, since, failures, lost } = this.#status
    const buffer = waiting.concat(this.#buffer)
    const surplus = Math.max(0, buffer.length - MAX_BUFFERED_SAMPLES)
    for (const { tag, ts } of buffer.slice(0, surplus)) this.#tags.get(tag)!.lostSince ??= ts
    this.#buffer = surplus > 0 ? buffer.slice(surplus) : buffer
    this.#status = {
      ok: false,
      buffered: this.#buffer.length,
      lost: lost + surplus,
      failures: failures + 1,
      error: messageOf(error),
      since: since ?? this.#now(),
    }
    if (ok) this.onHealth?.(this.#status)
  }

  /** One file after the other. What a stop interrupts is done after the next start. */
  #readBack(file: string): void {
    const done = Promise.resolve(this.#readingBack).then(async () => {
      const result = await readBackDamaged(this.#files, file)
      if (!this.#files.isClosed) {
        this.#repeatLast()
        this.onReadBack?.(result)
      }
      if (this.#readingBack === done) this.#readingBack = undefined
    })
    this.#readingBack = done
  }

  /** What is lost may be the sample of a value that still stands. */
  #repeatLast(): void {
    const now = this.#now()
    this.#endStandstill(now)
    for (const tag of this.#tags.values()) {
      if (tag.settings && tag.last) this.#add(tag, { ...tag.last, ts: now })
    }
  }

  /** Everything recorded so far from `from` to `to`, as `querySeries` tells. */
  async query(
    tags: readonly string[],
    from: number,
    to: number,
    maxPoints = DEFAULT_POINTS,
    withEnds = false,
  ): Promise<Series[]> {
    await inSlices(this.#flush())
    return inSlices(querySeries(this.#files, tags, from, to, maxPoints, withEnds))
  }

  async stats(tag: string, from: number, to: number): Promise<TagStats> {
    await inSlices(this.#flush())
    const stats = () => inSlices(tagStats(this.#files, tag, from, to))
    const found = await stats()
    if (!this.#readingBack) return found
    // A report is made once: it waits for what a damaged file still holds.
    await this.#readingBack
    return stats()
  }

  /** Deletes what has expired at a date that can be trusted, and returns the names of the files that went as a whole. */
  async applyRetention(date: number): Promise<string[]> {
    const days = new Map<string, number>()
    for (const { name, settings } of this.#tags.values()) if (settings) days.set(name, settings.retentionDays)
    // Without a project nothing says what is still wanted.
    if (days.size === 0) return []
    await inSlices(this.#flush())
    const floorDays = this.#retentionFloorDays
    const daysOf = (tag: string) => Math.max(floorDays, days.get(tag) ?? 0)
    const longestDays = Math.max(floorDays, ...days.values())
    return inSlices(
      pruneMonths(this.#files, { floorDays, longestDays, daysOf }, date, (action) =>
        this.onRetention?.(action),
      ),
    )
  }

  close(): void {
    clearInterval(this.#timer)
    this.flush()
    if (this.#isMeasuring && this.#status.ok) this.#offTime.noteEnd(this.#now(), 0)
    this.#files.close()
  }
}

/**
 * Also due where the clock was set back and has now passed the tag's latest sample: the value of that sample would else
 * go on from there.
 */
function isHeartbeatDue({ settings, last, latest }: RecordedTag, now: number): boolean {
  if (!last) return false
  if (last.ts < latest && latest < now) return true
  if (!settings?.heartbeatMs) return false
  return now - last.ts >= settings.heartbeatMs || last.ts - now > ONE_CLOCK_MS
}

function sampleValue(value: TagValue): number | null {
  if (value === null) return null
  const number = Number(value)
  return Number.isNaN(number) ? null : number
}

function withinDeadband(value: number | null, last: number | null, deadband: number): boolean {
  return value === last || (value !== null && last !== null && Math.abs(value - last) <= deadband)
}

/** Months in the order in which they first occur. */
function groupByMonth(samples: readonly HistorianSample[]): Map<string, HistorianSample[]> {
  const months = new Map<string, HistorianSample[]>()
  let month: HistorianSample[] = []
  let span = { start: 0, end: 0 }
  for (const sample of samples) {
    if (sample.ts < span.start || sample.ts >= span.end) {
      const key = monthKey(sample.ts)
      span = monthSpan(key)
      month = months.get(key) ?? []
      months.set(key, month)
    }
    month.push(sample)
  }
  return months
}
