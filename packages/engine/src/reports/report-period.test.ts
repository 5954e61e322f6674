/*
 * Pins down how report periods and local times behave around clock changes, in zones with
 * different rules. The first tests check the conversion between instants and local time in both
 * directions; the period tests rest on it, since they compare periods as text written by fmtZoned.
 */
import type { ReportDef } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { reportPeriod } from './report-period.ts'
import { fmtZoned, timeLabel, zonedTime } from './zoned-time.ts'

// Offsets need not be full hours. Milliseconds are cut and not rounded, and before 1970 that goes
// down to the earlier second: -1 is 23:59:59.
test.each([
  ['Asia/Kolkata', 0, '1970-01-01 05:30:00 +05:30'],
  ['America/St_Johns', 0, '1969-12-31 20:30:00 -03:30'],
  ['UTC', Date.UTC(2024, 1, 29, 0, 0, 5, 999), '2024-02-29 00:00:05 +00:00'],
  ['UTC', -1, '1969-12-31 23:59:59 +00:00'],
])('writes an instant as %s shows it', (zone, instant, text) => {
  expect(fmtZoned(instant, zone)).toBe(text)
})

// Months count from 1, and February 30 runs over into March 1. An hour that the clocks skip moves
// to 03:00 in Berlin but back to 01:00 in New York, and in Santiago to the evening before. Of an
// hour that comes twice, Berlin gets the second and New York the first.
test.each([
  ['Europe/Berlin', [2024, 2, 30, 0], '2024-03-01 00:00:00 +01:00'],
  ['Europe/Berlin', [2024, 3, 31, 2], '2024-03-31 03:00:00 +02:00'],
  ['America/New_York', [2024, 3, 10, 2], '2024-03-10 01:00:00 -05:00'],
  ['Europe/Berlin', [2024, 10, 27, 2], '2024-10-27 02:00:00 +01:00'],
  ['America/New_York', [2024, 11, 3, 1], '2024-11-03 01:00:00 -04:00'],
  ['America/Santiago', [2024, 9, 8, 0], '2024-09-07 23:00:00 -04:00'],
] as const)('finds the instant of a full hour in %s: %j', (zone, [year, month, day, hour], text) => {
  expect(fmtZoned(zonedTime(year, month, day, hour, zone), zone)).toBe(text)
})

const berlin = 'Europe/Berlin'

// Without shift starts of its own, a report takes 6, 14 and 22. At 03:00 the current shift is thus
// the one from 22:00 of the day before, and at exactly 06:00 a new one has begun with no length
// yet. Starts may be unsorted and repeated, as in 22, 6, 6. In the last case the shift from 2 has
// no length, so the last shift is the one that began at 03:00 the day before.
test.each<[ReportDef['period'], string, string, string, number[]?]>([
  ['lastHour', '2024-05-01T12:00:00+02:00', '2024-05-01 11:00:00 +02:00', '2024-05-01 12:00:00 +02:00'],
  ['today', '2024-03-31T12:00:00+02:00', '2024-03-31 00:00:00 +01:00', '2024-03-31 12:00:00 +02:00'],
  ['yesterday', '2024-10-27T07:30:00+01:00', '2024-10-26 00:00:00 +02:00', '2024-10-27 00:00:00 +02:00'],
  ['yesterday', '2024-01-01T07:30:00+01:00', '2023-12-31 00:00:00 +01:00', '2024-01-01 00:00:00 +01:00'],
  ['lastShift', '2024-03-31T12:00:00+02:00', '2024-03-30 22:00:00 +01:00', '2024-03-31 06:00:00 +02:00'],
  ['lastShift', '2024-05-01T03:00:00+02:00', '2024-04-30 14:00:00 +02:00', '2024-04-30 22:00:00 +02:00'],
  ['shift', '2024-05-01T03:00:00+02:00', '2024-04-30 22:00:00 +02:00', '2024-05-01 03:00:00 +02:00'],
  ['shift', '2024-05-01T06:00:00+02:00', '2024-05-01 06:00:00 +02:00', '2024-05-01 06:00:00 +02:00'],
  [
    'lastShift',
    '2024-05-01T07:00:00+02:00',
    '2024-04-30 22:00:00 +02:00',
    '2024-05-01 06:00:00 +02:00',
    [22, 6, 6],
  ],
  // At 02:00 the clocks went to 03:00, so both shifts began at once.
  [
    'lastShift',
    '2024-03-31T04:00:00+02:00',
    '2024-03-30 03:00:00 +01:00',
    '2024-03-31 03:00:00 +02:00',
    [2, 3],
  ],
])('%s at %s', (period, now, from, to, shiftStarts) => {
  const span = reportPeriod({ period, shiftStarts }, Date.parse(now), berlin)
  // The text includes the offset, so a boundary on the wrong side of a clock change fails too.
  expect([fmtZoned(span.from, berlin), fmtZoned(span.to, berlin)]).toEqual([from, to])
})

test('the label shows a clock change in the period', () => {
  const noon = Date.parse('2024-03-31T12:00:00+02:00')
  // Twelve hours before noon is 23:00 of the day before, still at +01:00, so the label names both
  // offsets.
  expect(timeLabel(noon - 43_200_000, noon, berlin)).toBe('Local time (UTC+01:00 → UTC+02:00)')
  expect(timeLabel(noon, noon, berlin)).toBe('Local time (UTC+02:00)')
})
