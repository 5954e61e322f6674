import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { moveDurably } from '@zelmora/basics/node'
import type { Clock } from './clock.ts'

const PREFIX = 'trusted-date'
/** A wrong date deletes nothing if it is put right within so much running time. */
const TRIAL_MS = 86_400_000
/** The date is looked at more often than this: a longer time was one in which the machine slept. */
const LONGEST_LOOK_MS = 3_600_000
/** A clock that shows an earlier time was never set: without a battery, each start begins with one. */
const NEVER_SET = Date.UTC(2025, 0, 1)

/** All dates in milliseconds since 1970. */
interface Trial {
  /** The latest date that has proved itself; 0 before the first one. */
  trusted: number
  /** The next date to be trusted, and how long the station has run without its clock standing before that date. */
  candidate: number
  ranMs: number
}

/**
 * The date by which old data is deleted. Deleted data does not come back, and a panel's clock may be years ahead. So a
 * date is trusted only once the station has run for a whole day in which its clock never stood before that date. The
 * trusted date lags a day or two behind the clock, and a few days where the station runs only some hours a day. Time
 * without power does not count.
 *
 * The dates are kept in the name of an empty file: even a full disk takes that, and it gets room only by deleting.
 */
export class TrustedDate {
  readonly #folder: string
  #file: string | undefined
  readonly #clock: Clock
  #trial: Trial
  #lookedAt: number

  constructor(folder: string, clock: Clock) {
    this.#folder = folder
    this.#clock = clock
    this.#lookedAt = clock.monotonic()
    this.#file = readdirSync(folder).find((name) => name.startsWith(`${PREFIX}_`))
    this.#trial = trialIn(this.#file)
    this.#save()
  }

  /**
   * Looks at the clock and answers the date. The time that the station runs between the last look and its stop does not
   * count.
   */
  follow(): number {
    const now = this.#clock.now()
    const lookedAt = this.#clock.monotonic()
    const { trusted, candidate } = this.#trial
    const ranMs = this.#trial.ranMs + Math.min(lookedAt - this.#lookedAt, LONGEST_LOOK_MS)
    this.#lookedAt = lookedAt
    if (now < NEVER_SET) return trusted
    if (now < candidate) this.#trial = { trusted: Math.min(trusted, now), candidate: now, ranMs: 0 }
    else if (ranMs >= TRIAL_MS) this.#trial = { trusted: candidate, candidate: now, ranMs: 0 }
    else this.#trial = { trusted, candidate, ranMs }
    this.#save()
    return this.#trial.trusted
  }

  #save(): void {
    const { trusted, candidate, ranMs } = this.#trial
    const file = [PREFIX, trusted, candidate, Math.round(ranMs)].join('_')
    try {
      if (this.#file === undefined) writeFileSync(join(this.#folder, file), '')
      else if (file !== this.#file) moveDurably(join(this.#folder, this.#file), join(this.#folder, file))
      this.#file = file
    } catch {
      // The date could not be stored, but is known here until the next start.
    }
  }
}

function trialIn(file = ''): Trial {
  const [trusted = 0, candidate = 0, ranMs = 0] = file.split('_').slice(1).map(Number)
  return { trusted, candidate, ranMs }
}
