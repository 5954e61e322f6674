/*
 * Pins down how numbers are written for people and how typed text is read back, by literal inputs
 * and expected results. Writing and reading are first checked apart, then joined in a round trip
 * through several languages. The later cases cover trend values, journal readings, limits and
 * audit texts, which differ in how many digits they keep.
 */
import { expect, test } from 'vitest'
import {
  formatNumber,
  formatPenValue,
  limitsText,
  parseFormattedNumber,
  parseUngroupedNumber,
  readingText,
  recordedText,
  safeLocale,
} from './number-text.ts'

test('a number is rounded by its exact binary value, halves away from zero', () => {
  const shown = (value: number, decimals: number) => formatNumber('en-US', value, { decimals })
  expect([shown(1.005, 2), shown(2.5, 0), shown(-2.5, 0), shown(-0.04, 1), shown(-0, 1)]).toEqual([
    '1.00',
    '3',
    '-3',
    '-0.0',
    '-0.0',
  ])
  // None of these is below 1e21 in size, the bound for rounding by `toFixed`, so they reach the
  // formatter as numbers and not as texts.
  expect([shown(Number.NaN, 1), shown(Number.NEGATIVE_INFINITY, 1), shown(1e21, 0)]).toEqual([
    'NaN',
    '-∞',
    '1,000,000,000,000,000,000,000',
  ])
  expect(formatNumber(undefined, 1.23456)).toBe('1.235')
})

test('decimals and languages are taken as projects hold them', () => {
  // Decimals are rounded, then clamped to 0 … 20: -3 becomes 0, 2.5 becomes 3 and 30 becomes 20.
  const shown = [-3, 2.5, 30].map((decimals) => formatNumber('en', 0.5, { decimals }))
  expect(shown).toEqual(['1', '0.500', '0.50000000000000000000'])
  expect(['EN-us', 'en_US', ' ', null, ' de '].map((tag) => safeLocale(tag))).toEqual([
    'en-US',
    'en',
    'en',
    'en',
    'de',
  ])
})

// In German "28.5" holds the group sign but no group of three digits, so its point is taken as a
// decimal one. "1.5,5" fails both ways.
test.each<[string, string, number | undefined]>([
  ['en-US', '1,234.5', 1234.5],
  ['en-US', '12,34', undefined],
  ['en-US', '1234,567', undefined],
  ['en-US', '-1,234', -1234],
  ['en-US', ' 42 ', 42],
  ['en-US', '1e3', 1000],
  ['en-US', '.5', 0.5],
  ['en-US', '', undefined],
  ['en-US', 'abc', undefined],
  ['de-DE', '1.234,5', 1234.5],
  ['de-DE', '1,5', 1.5],
  ['de-DE', '28.5', 28.5],
  ['de-DE', '0.500', 0.5],
  ['de-DE', '1.5,5', undefined],
  ['de-DE', '5,', 5],
  ['de-DE', ',', undefined],
  // These group from 10,000 on only.
  ['it-IT', '12.000', 12_000],
  ['es', '12.500', 12_500],
  ['no locale', '12.5', 12.5],
  ['no locale', '12,5', undefined],
])('%s: %s', (locale, text, value) => {
  expect(parseFormattedNumber(text, locale)).toBe(value)
})

// Only the first comma becomes a point, and only in a text without one: in German "1,2,3" turns
// into "1.2,3" and "1.234,5" stays as it is, so neither is a number.
test.each<[string, number | undefined, number | undefined]>([
  ['1.5', 1.5, 1.5],
  ['12,75', undefined, 12.75],
  // Fields show no groups, so the point of their keyboard is always a decimal one.
  ['1.500', 1.5, 1.5],
  ['1,500', undefined, 1.5],
  ['1.234,5', undefined, undefined],
  ['1,2,3', undefined, undefined],
  [' -5 ', -5, -5],
  ['.5', 0.5, 0.5],
  ['1e3', 1000, 1000],
  ['0x10', undefined, undefined],
  ['1e999', undefined, undefined],
  ['-', undefined, undefined],
  ['', undefined, undefined],
])('"%s" in a field is %s in English and %s in German', (text, english, german) => {
  expect([parseUngroupedNumber(text, 'en'), parseUngroupedNumber(text, 'de')]).toEqual([english, german])
})

test('reads back what the language itself writes', () => {
  for (const locale of ['en-US', 'de-DE', 'de-CH', 'it', 'es', 'pl', 'pt-PT', 'fr']) {
    // Two decimals hold these values in full, so reading must return exactly the same number.
    for (const value of [1234.5, 12_345.5, -1_234_567.25]) {
      const shown = formatNumber(locale, value, { decimals: 2 })
      expect([locale, shown, parseFormattedNumber(shown, locale)]).toEqual([locale, shown, value])
    }
  }
})

// The size picks the notation: two decimals from 0.1, up to three from a million, three
// significant digits below 0.1, and an exponent from 1e12 or below 1e-6.
test.each([
  [0, '0'],
  [3, '3'],
  [12.345, '12.35'],
  [999_999.994, '999,999.99'],
  [1_234_567.987, '1,234,567.987'],
  [-3.4e38, '-3.40e+38'],
  [0.0043, '0.0043'],
  [-0.000_243_21, '-0.000243'],
  [5e-7, '5.00e-7'],
  [null, '—'],
  [Number.NaN, '—'],
])('%s is read out as %s', (value, text) => {
  expect(formatPenValue(value, 'en')).toBe(text)
})

test('a reading in a list is short, and other texts say what they said', () => {
  // Only a text that equals its number written out is shortened. "1.50" is not "1.5", so it keeps
  // its zero and changes just the sign.
  const values = [1234.5678912, '46.3773148148148', '0042', '1.50', 'Batch 7', 'NaN', true, null, undefined]
  expect(values.map((value) => readingText(value, 'es'))).toEqual([
    '1234,568',
    '46,377',
    '0042',
    '1,50',
    'Batch 7',
    'NaN',
    'true',
    '',
    '',
  ])
})

test('limits are told with their units, also where there is only one or none', () => {
  expect([
    limitsText({ min: 0.5, max: 2000 }, 'bar', 'de'),
    limitsText({ max: 7 }, '', 'de'),
    limitsText({}, '', undefined),
  ]).toEqual(['0,5 … 2000 bar', '−∞ … 7', '−∞ … ∞'])
})

test('a recorded number keeps all that somebody may have entered', () => {
  const texts = [
    '12.126980000000003',
    '25.123456789',
    '1234567890123456',
    '0042',
    'Batch 7',
    '',
    'true',
    'NaN',
  ]
  expect(texts.map(recordedText)).toEqual(['12.12698', ...texts.slice(1)])
})
