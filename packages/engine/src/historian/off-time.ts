import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { Steps } from '../base/slices.ts'
import type { CourseEnd, HistorianSample } from './month-file.ts'
import type { MonthFiles } from './month-files.ts'

/** So much of what was measured before a power cut may show as not measured. */
const NOTED_EVERY_MS = 10_000

/** No work holds up the engine for so long. */
const STANDSTILL_MS = 60_000

/**
 * Nobody measures while the station is off. After a start, the course of each tag therefore ends where the earlier run
 * did. A file tells until when that was: a tag that stays as it is may have had its last sample long before.
 */
export class OffTime {
  readonly #files: MonthFiles
  readonly #file: string
  /** In milliseconds since 1970; 0 where it is not known. */
  readonly #earlierEnd: number
  /** The latest sample that any tag has from before the start. */
  #latestSample = 0
  #notedAt = 0
  #followedAt = Number.POSITIVE_INFINITY
  /** The first samples since the start of tags whose earlier course has no end yet. */
  readonly #begun = new Set<HistorianSample>()

  constructor(files: MonthFiles, file: string) {
    this.#files = files
    this.#file = file
    this.#earlierEnd = readTime(file)
  }

  /** To be called every second. */
  follow(now: number): void {
    this.#followedAt = now
  }

  /**
   * Answers once since when nobody measured, if the machine has slept or its clock has been set ahead: without a battery,
   * a clock goes on where it was switched off, until the network tells it the time.
   */
  takeStandstill(now: number): number | undefined {
    if (now - this.#followedAt <= STANDSTILL_MS) return undefined
    const since = Math.max(this.#followedAt, this.#earlierEndBefore(now))
    this.#followedAt = now
    return since
  }

  /** All that was measured until `time` is on the disk. If the power is cut now, the off time begins there. */
  noteEnd(time: number, every = NOTED_EVERY_MS): void {
    // Until then the courses of the earlier run may still need its end.
    if (this.#begun.size > 0 || Math.abs(time - this.#notedAt) < every) return
    this.#notedAt = time
    try {
      // In place, for which a full disk has room.
      writeFileSync(this.#file, String(time), { flag: existsSync(this.#file) ? 'r+' : 'w' })
    } catch {
      // Then the last samples have to tell it.
    }
  }

  /** A tag has its first sample since the start. */
  endFor(first: HistorianSample): void {
    this.#begun.add(first)
  }

  /** The samples that end the earlier courses. It never throws. */
  *gaps(): Steps<HistorianSample[]> {
    const earlier: { first: HistorianSample; last: CourseEnd }[] = []
    if (this.#begun.size === 0) return []
    let first: HistorianSample | undefined
    try {
      const months = this.#files.keys().reverse()
      for (first of this.#begun) {
        const last = yield* this.#lastBefore(months, first)
        if (last) {
          earlier.push({ first, last })
          this.#latestSample = Math.max(this.#latestSample, last.ts)
        }
        this.#begun.delete(first)
      }
    } catch {
      // A file is locked, or a full disk has no room to open it. Next time the other tags come first.
      if (first && this.#begun.delete(first)) this.#begun.add(first)
    }
    return earlier.flatMap(({ first: { tag, ts: begin }, last }) => {
      const end = Math.max(last.ts + 1, this.#latestSample, this.#earlierEndBefore(begin))
      return last.v === null || end >= begin ? [] : [{ tag, ts: end, v: null, q: 0 }]
    })
  }

  /** What lies ahead is from before the clock was set back. */
  #earlierEndBefore(time: number): number {
    return this.#earlierEnd < time ? this.#earlierEnd : 0
  }

  /** Pauses after each file: opening one with many tags takes a while. */
  *#lastBefore(months: readonly string[], { tag, ts }: HistorianSample): Steps<CourseEnd | undefined> {
    for (const month of months) {
      const last = this.#files.read(month, (file) => file.end(tag, Number.NEGATIVE_INFINITY, ts))
      yield
      if (last) return last
    }
    return undefined
  }
}

function readTime(file: string): number {
  try {
    return Number(readFileSync(file, 'utf8')) || 0
  } catch {
    return 0
  }
}
