import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { Steps } from '../base/slices.ts'
import type { HistorianSample } from './month-file.ts'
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
  #notedAt = 0
  #followedAt = Number.POSITIVE_INFINITY
  /** The first samples since the start of tags whose earlier course has no end yet. */
  readonly #begun = new Set<HistorianSample>()

  constructor(files: MonthFiles, file: string) {
    this.#files = files
    this.#file = file
    this.#earlierEnd = readTime(file)
  }

  /** Every second: if the power is cut, the off time begins now. */
  follow(now: number, isMeasuring: boolean): void {
    this.#followedAt = now
    if (isMeasuring && Math.abs(now - this.#notedAt) >= NOTED_EVERY_MS) this.begin(now)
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

  begin(now: number): void {
    this.#notedAt = now
    try {
      // In place, for which a full disk has room. The samples of the last seconds are not flushed either.
      writeFileSync(this.#file, String(now), { flag: existsSync(this.#file) ? 'r+' : 'w' })
    } catch {
      // Then the last sample of each tag has to tell it.
    }
  }

  /** A tag has its first sample since the start. */
  endFor(first: HistorianSample): void {
    this.#begun.add(first)
  }

  /** The samples that end the earlier courses. It never throws. */
  *gaps(): Steps<HistorianSample[]> {
    const gaps: HistorianSample[] = []
    if (this.#begun.size === 0) return gaps
    let current: HistorianSample | undefined
    try {
      const months = this.#files.keys().reverse()
      for (current of this.#begun) {
        const end = this.#courseEnd(months, current)
        if (end !== undefined) gaps.push({ tag: current.tag, ts: end, v: null, q: 0 })
        this.#begun.delete(current)
        yield
      }
    } catch {
      // A file is locked, or a full disk has no room to open it. Next time the other tags come first.
      if (current && this.#begun.delete(current)) this.#begun.add(current)
    }
    return gaps
  }

  /** What lies ahead is from before the clock was set back. */
  #earlierEndBefore(time: number): number {
    return this.#earlierEnd < time ? this.#earlierEnd : 0
  }

  #courseEnd(months: readonly string[], { tag, ts: begin }: HistorianSample): number | undefined {
    for (const month of months) {
      const last = this.#files.read(month, (file) => file.end(tag, Number.NEGATIVE_INFINITY, begin))
      if (!last) continue
      const end = Math.max(last.ts + 1, this.#earlierEndBefore(begin))
      return last.isGap || end >= begin ? undefined : end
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
