/*
 * Checks slugs and local time texts; the time zone is set through the `TZ` variable, so results
 * don't depend on the machine's own.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { fmtLocalDateTime, fmtShortMoment, slugify } from './display-text.ts'

afterEach(() => vi.unstubAllEnvs())

// In the last row the leading dash goes before the cut to 80 characters, so the cut keeps 79
// letters and the dot, which is not trimmed again.
test.each([
  ['Ölpumpe Süd', 'Olpumpe-Sud'],
  ['.. Line 7 ..', 'Line-7'],
  ['***', 'station'],
  [`-${'a'.repeat(79)}.b`, `${'a'.repeat(79)}.`],
])('slug of %s', (text, slug) => {
  expect(slugify(text)).toBe(slug)
})

test.each([
  ['Asia/Kolkata', '2026-01-05 08:34:09 +05:30'],
  ['UTC', '2026-01-05 03:04:09 +00:00'],
  ['America/Sao_Paulo', '2026-01-05 00:04:09 -03:00'],
])('local time in %s', (zone, text) => {
  vi.stubEnv('TZ', zone)
  const timestamp = Date.UTC(2026, 0, 5, 3, 4, 9)
  expect(fmtLocalDateTime(timestamp, true)).toBe(text)
  expect(fmtLocalDateTime(timestamp)).toBe(text.slice(0, 19))
})

test.each([
  ['en', 'Jan 5, 03:04'],
  ['de-AT', '5. Jän., 03:04'],
  ['no language', 'Jan 5, 03:04'],
])('a moment has its date in %s once its day is over', (locale, text) => {
  vi.stubEnv('TZ', 'UTC')
  const timestamp = Date.UTC(2026, 0, 5, 3, 4, 9)
  expect(fmtShortMoment(timestamp, Date.UTC(2026, 0, 5, 23, 59), locale)).toBe('03:04:09')
  // Midnight already belongs to the next day, so the date appears.
  expect(fmtShortMoment(timestamp, Date.UTC(2026, 0, 6), locale)).toBe(text)
})
