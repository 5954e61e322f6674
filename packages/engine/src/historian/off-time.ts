import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { Steps } from '../base/slices.ts'
import type { CourseEnd, HistorianSample } from './month-file.ts'
import type { MonthFiles } from './month-files.ts'

/** How often the end of the measured time is noted: so much of it may show as not measured after a power cut. */
const NOTED_EVERY_MS = 10_000

/** No work holds up the engine for so long. */
const STANDSTILL_MS = 60_000

/** A tag's first sample since a break, with what is known of the time before it. */
interface Beginning {
  first: HistorianSample
  /** The tag's last sample from this run, which may not be on the disk yet. */
  last: CourseEnd | undefined
  /** Until when the station had measured, in milliseconds since 1970; 0 where that is not known. */
  measuredUntil: number
}

/**
 * Nobody measures while the station is off or asleep, nor in the time over which its clock is set ahead. After such a
 * break, the course of each tag ends where its last stored sample is. A tag that stays as it is may have had that one
 * long before: a file tells until when the station measured.
 */
export class OffTime {
  readonly #files: MonthFiles
  readonly #file: string
  #measuredUntil: number
  /** The latest sample of any tag from before the break. */
  #latestSample = 0
  #notedAt = 0
  #followedAt = Number.POSITIVE_INFINITY
  /** The beginnings before which a tag's earlier course has no end yet. */
  readonly #begun = new Set<Beginning>()

  constructor(files: MonthFiles, file: string) {
    this.#files = files
    this.#file = file
    this.#measuredUntil = readTime(file)
  }

  /** To be called every second. */
  follow(now: number): void {
    this.#followedAt = now
  }

  /**
   * Answers once that nobody measured for a while, if the machine has slept or its clock has been set ahead: without a
   * battery, a clock goes on where it was switched off or earlier, until the network tells it the time.
   */
  takeStandstill(now: number): boolean {
    if (now - this.#followedAt <= STANDSTILL_MS) return false
    // The run before may have measured until later than this one, by the clock as it was.
    const earlierEnd = this.#measuredUntil < now ? this.#measuredUntil : 0
    this.#measuredUntil = Math.max(this.#followedAt, earlierEnd)
    this.#followedAt = now
    return true
  }

  /** All that was measured until `time` is on the disk. If the power is cut now, the off time begins there. */
  noteEnd(time: number, every = NOTED_EVERY_MS): void {
    // While earlier courses have no end yet, the note still has to tell until when the earlier run measured.
    if (this.#begun.size > 0 || Math.abs(time - this.#notedAt) < every) return
    this.#notedAt = time
    try {
      // The file is written over in place, for which even a full disk has room.
      writeFileSync(this.#file, String(time), { flag: existsSync(this.#file) ? 'r+' : 'w' })
    } catch {
      // Without a note, the last samples tell until when was measured.
    }
  }

  /** A tag has its first sample since the start, or since a standstill, before which it had its `last` one. */
  endFor(first: HistorianSample, last?: HistorianSample): void {
    this.#begun.add({
      first,
      last: last && { ts: last.ts, v: last.q === 0 ? null : last.v },
      measuredUntil: this.#measuredUntil,
    })
  }

  /**
   * The samples that end the earlier courses. `isAhead` is told the latest sample of a tag that is stored under a later
   * time than its first one, since the clock was set back. It never throws.
   */
  *gaps(isAhead: (tag: string, latest: number) => void): Steps<HistorianSample[]> {
    const ended: (Beginning & { last: CourseEnd })[] = []
    if (this.#begun.size === 0) return []
    let beginning: Beginning | undefined
    try {
      const months = this.#files.keys().reverse()
      for (beginning of this.#begun) {
        const { tag, ts } = beginning.first
        let stored = yield* this.#lastBefore(months, tag, Number.POSITIVE_INFINITY)
        if (stored && stored.ts >= ts) {
          isAhead(tag, stored.ts)
          stored = yield* this.#lastBefore(months, tag, ts)
        }
        const known = beginning.last
        const last = known && known.ts > (stored?.ts ?? 0) ? known : stored
        if (last) {
          ended.push({ ...beginning, last })
          this.#latestSample = Math.max(this.#latestSample, last.ts)
        }
        this.#begun.delete(beginning)
      }
    } catch {
      // A file is locked, or a full disk has no room to open it. Next time the other tags come first.
      if (beginning && this.#begun.delete(beginning)) this.#begun.add(beginning)
    }
    return ended.flatMap(({ first: { tag, ts: begin }, last, measuredUntil }) => {
      const latestSample = this.#latestSample < begin ? this.#latestSample : 0
      // Where the clock was set back, the station had measured at this time already.
      const end = Math.max(last.ts + 1, latestSample, measuredUntil)
      return last.v === null || end >= begin ? [] : [{ tag, ts: end, v: null, q: 0 }]
    })
  }

  /** Pauses after each file: opening one with many tags takes a while. */
  *#lastBefore(months: readonly string[], tag: string, time: number): Steps<CourseEnd | undefined> {
    for (const month of months) {
      const last = this.#files.read(month, (file) => file.end(tag, Number.NEGATIVE_INFINITY, time))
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
