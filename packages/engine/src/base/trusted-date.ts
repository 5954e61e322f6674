import { existsSync, readFileSync } from 'node:fs'
import { writeDurably } from '@zelmora/project-schema/node'
import type { Clock } from './clock.ts'

/** Longer than any trial as text. */
const FILE_LENGTH = 200
/** A wrong date that is put right within so much running time deletes nothing. */
const TRIAL_MS = 86_400_000

/** All dates in milliseconds since 1970. */
interface Trial {
  /** The latest date that has proved itself; 0 before the first one. */
  trusted: number
  /** The next one, and how long the station has run without its clock standing before it. */
  candidate: number
  ranMs: number
}

/**
 * The date by which old data is deleted: what goes does not come back, and a panel's clock may be years ahead. A date is
 * trusted once the station has run for a whole day in which its clock never stood before that date. It therefore lags a
 * day or two behind the clock, and a few days where the station runs only some hours a day. Time without power counts
 * for nothing.
 *
 * It has a file of its own that never grows: a full disk, which gets room by what is deleted, takes it too.
 */
export class TrustedDate {
  readonly #file: string
  readonly #clock: Clock
  #trial: Trial
  #lookedAt: number

  constructor(file: string, clock: Clock) {
    this.#file = file
    this.#clock = clock
    this.#lookedAt = clock.monotonic()
    this.#trial = readTrial(file)
    this.#save()
  }

  /** Looks at the clock, which must happen every hour or so, and answers the date. */
  follow(): number {
    const now = this.#clock.now()
    const lookedAt = this.#clock.monotonic()
    const { trusted, candidate } = this.#trial
    const ranMs = this.#trial.ranMs + lookedAt - this.#lookedAt
    this.#lookedAt = lookedAt
    if (now < candidate) this.#trial = { trusted: Math.min(trusted, now), candidate: now, ranMs: 0 }
    else if (ranMs >= TRIAL_MS) this.#trial = { trusted: candidate, candidate: now, ranMs: 0 }
    else this.#trial = { trusted, candidate, ranMs }
    this.#save()
    return this.#trial.trusted
  }

  #save(): void {
    const text = JSON.stringify(this.#trial).padEnd(FILE_LENGTH)
    try {
      writeDurably(this.#file, text, existsSync(this.#file) ? 'r+' : 'w')
    } catch {
      // Until the next start the date is known here.
    }
  }
}

function readTrial(file: string): Trial {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    // The first start, or a power cut while the file was made.
    return { trusted: 0, candidate: 0, ranMs: 0 }
  }
}
