/*
 * Pins the texts of the clock: first patterns and formats in the station's own time, then midnight
 * in another zone.
 */
import { expect, test } from 'vitest'
import { type ClockOptions, clockZone, formatClock } from './clock.tsx'

/**
 * Built from local parts, so the expected hour holds in whatever zone the test runs.
 */
const afternoon = new Date(2026, 0, 1, 15, 34)
const options: ClockOptions = { format: 'both', pattern: '', hours: '24', seconds: true, locale: 'en' }

// In the first case the colon before "ss" goes together with the seconds. "Hmm" stays as typed
// because a single H is no token.
test.each<[Partial<ClockOptions>, string]>([
  [{ pattern: 'HH:mm:ss', seconds: false }, '15:34'],
  [{ pattern: 'dd.MM.yyyy HHmm' }, '01.01.2026 1534'],
  [{ pattern: 'HH:mm a', hours: '12' }, '03:34 PM'],
  [{ pattern: "'a' HH" }, 'a 15'],
  [{ pattern: "a HH 'o''clock" }, "PM 15 o'clock"],
  [{ pattern: 'HH  -  mm Uhr, Hmm' }, '15 - 34 Uhr, Hmm'],
  [{ pattern: 'EEEdd MMM yy', locale: 'de-DE' }, 'Do01 Jan 26'],
  [{ format: 'time', pattern: '  ' }, '15:34:00'],
  [{ format: 'time', hours: '12', seconds: false }, '03:34 PM'],
])('a clock with %o shows "%s"', (given, time) => {
  expect(formatClock(afternoon, { ...options, ...given })).toEqual({ time })
})

test('a clock shows midnight as hour 0, also in another time zone', () => {
  // 15:00 UTC is 00:00 on 2 January in Tokyo, so the date has to move along with the hour.
  const midnight = new Date(Date.UTC(2026, 0, 1, 15))
  const tokyo = { ...options, timeZone: clockZone(' Asia/Tokyo ') }
  expect(formatClock(midnight, tokyo)).toEqual({ time: '00:00:00', date: 'Fri, Jan 02' })
  expect(formatClock(midnight, { ...tokyo, pattern: 'dd HH:mm' })).toEqual({ time: '02 00:00' })
  expect(clockZone('Asia/Tokio')).toBeUndefined()
})
