import type { ReportDef } from '@zelmora/project-schema'
import { localTime, zonedTime } from './zoned-time.ts'

/** The periods that end now, in ms. */
const ROLLING = {
  lastHour: 3_600_000,
  last24h: 86_400_000,
  last7d: 7 * 86_400_000,
  last30d: 30 * 86_400_000,
}

/** Hours of the station's local time. */
const DEFAULT_SHIFT_STARTS = [6, 14, 22]

/** What a report covers, in ms since 1970. Days and shifts are those of the zone's calendar. */
export function reportPeriod(
  { period, shiftStarts }: Pick<ReportDef, 'period' | 'shiftStarts'>,
  now: number,
  zone: string,
): { from: number; to: number } {
  const { year, month, day } = localTime(now, zone)
  const midnight = (ofDay: number) => zonedTime(year, month, ofDay, 0, zone)
  switch (period) {
    case 'today':
      return { from: midnight(day), to: now }
    case 'yesterday':
      return { from: midnight(day - 1), to: midnight(day) }
    case 'shift':
    case 'lastShift': {
      const hours = shiftStarts?.length ? shiftStarts : DEFAULT_SHIFT_STARTS
      const starts = [-2, -1, 0, 1]
        .flatMap((offset) => hours.map((hour) => zonedTime(year, month, day + offset, hour, zone)))
        .filter((start) => start <= now)
      // Two hours may fall on one instant when a clock change skips one of them.
      const [current, previous] = [...new Set(starts)].sort((a, b) => b - a)
      return period === 'shift' ? { from: current!, to: now } : { from: previous!, to: current! }
    }
    default:
      return { from: now - ROLLING[period], to: now }
  }
}
