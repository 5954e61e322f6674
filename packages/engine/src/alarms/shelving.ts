import type { AlarmShelve } from '@zelmora/plugin-api'
import { clip, LONGEST_LINE } from '../base/text.ts'
import type { Moment } from './alarm-record.ts'

const MINUTE = 60_000
/** Seven days. */
export const MAX_SHELVE_MS = 7 * 24 * 60 * MINUTE
/** In ms. Where the wall clock strays further from the monotonic one, somebody has corrected it. */
const CORRECTION_MS = 1000

/** People are told `until`. The shelve ends at `endsAt`, in monotonic time, so that no corrected clock ends it. */
export interface Shelve extends AlarmShelve {
  endsAt: number
  /** In ms, what was left when last saved: on a panel that starts in 1970 every morning, no date would end a shelve. */
  savedLeft: number
}

/** Throws for a shelve that nobody could explain or that never ends. */
export function newShelve(minutes: number, reason: string, by: string, now: Moment): Shelve {
  if (!reason?.trim()) throw new Error('Shelving requires a reason')
  const ms = minutes * MINUTE
  if (!Number.isFinite(minutes) || ms < MINUTE || ms > MAX_SHELVE_MS) {
    throw new Error('Shelve duration must be 1 min .. 7 days')
  }
  return {
    until: now.wall + ms,
    endsAt: now.monotonic + ms,
    savedLeft: ms,
    by,
    reason: clip(reason, LONGEST_LINE),
  }
}

/**
 * Notes what is left of a shelve, once a minute. After a correction of the clock, people are told its end by the new
 * time. Answers what has to follow.
 */
export function followShelve(shelve: Shelve, now: Moment): 'end' | 'tell' | 'save' | undefined {
  if (shelve.endsAt <= now.monotonic) return 'end'
  const left = Math.round(shelve.endsAt - now.monotonic)
  const isCorrected = Math.abs(now.wall + left - shelve.until) >= CORRECTION_MS
  if (!isCorrected && shelve.savedLeft - left < MINUTE) return undefined
  shelve.savedLeft = left
  if (!isCorrected) return 'save'
  shelve.until = now.wall + left
  return 'tell'
}
