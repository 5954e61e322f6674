import type { Vqt } from '@zelmora/plugin-api'
import { describe, expect, it } from 'vitest'
import {
  clampDecimals,
  fmtValue,
  formatNumber,
  parseFormattedNumber,
  parseUngroupedNumber,
  safeLocale,
  truthy,
  worstMark,
} from './value-format.ts'

const BAR = { decimals: 2, units: ' bar ' }

describe('shown values', () => {
  it.each<[string, Partial<Parameters<typeof fmtValue>>, string]>([
    ['no value', [undefined, BAR], '– – –'],
    ['null', [{ v: null }, BAR], '– – –'],
    ['no decimals anywhere', [{ v: 12 }], '12.0'],
    ['the tag', [{ v: 1234.567 }, BAR], '1,234.57 bar'],
    ['a German screen', [{ v: 1234.567 }, undefined, 2, undefined, 'de-DE'], '1.234,57'],
    ['a format in whole digits', [{ v: 1234.567 }, undefined, 2, '000', 'de-DE'], '1235'],
    ['a format like %.0f', [{ v: 1234.567 }, undefined, 2, '%.0f'], '1,235'],
    ['a format with a point', [{ v: 2 }, BAR, 0, '#,##0.000 bar'], '2.000 bar'],
    ['a format that says nothing', [{ v: 2 }, BAR, 0, 'bar'], '2 bar'],
    ['units left out', [{ v: 2 }, BAR, 0, undefined, undefined, { units: '' }], '2'],
    ['on', [{ v: true }, BAR], 'ON'],
    ['own on text', [{ v: true }, BAR, 0, '', 'en', { onText: ' Open ' }], 'Open'],
    ['blank off text', [{ v: false }, BAR, 0, '', 'en', { offText: '  ' }], 'OFF'],
    ['text', [{ v: 'Running' }, BAR], 'Running'],
    ['units from the right', [{ v: -2 }, BAR, 0, '', 'en', { units: 'بار' }], '\u2066-2 بار\u2069'],
  ])('%s', (_, given, shown) => {
    expect(fmtValue(...(given as Parameters<typeof fmtValue>))).toBe(shown)
  })

  it('rounds the exact binary value, halves away from zero', () => {
    const shown = (value: number, decimals: number) => formatNumber('en-US', value, { decimals })
    expect([shown(1.005, 2), shown(2.5, 0), shown(-2.5, 0), shown(-0.04, 1), shown(-0, 1)]).toEqual([
      '1.00',
      '3',
      '-3',
      '-0.0',
      '-0.0',
    ])
    expect([shown(Number.NaN, 1), shown(Number.NEGATIVE_INFINITY, 1), shown(1e21, 0)]).toEqual([
      'NaN',
      '-∞',
      '1,000,000,000,000,000,000,000',
    ])
    expect(formatNumber(undefined, 1.23456)).toBe('1.235')
  })

  it('takes decimals and languages as projects hold them', () => {
    expect([-3, 2.5, 30, Number.NaN, '2'].map(clampDecimals)).toEqual([0, 3, 20, undefined, undefined])
    expect(['EN-us', 'en_US', ' ', null, ' de '].map((tag) => safeLocale(tag))).toEqual([
      'en-US',
      'en',
      'en',
      'en',
      'de',
    ])
  })
})

describe('typed numbers', () => {
  it.each<[string, string, number | undefined]>([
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
    // These languages group only from 10,000 on.
    ['it-IT', '12.000', 12_000],
    ['es', '12.500', 12_500],
    ['no locale', '12.5', 12.5],
    ['no locale', '12,5', undefined],
  ])('%s: %s', (locale, text, value) => {
    expect(parseFormattedNumber(text, locale)).toBe(value)
  })

  it.each<[string, number | undefined, number | undefined]>([
    ['1.5', 1.5, 1.5],
    ['12,75', undefined, 12.75],
    // Fields show no groups, so that the point of their keyboard is always a decimal one.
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

  it('reads back what the language itself writes', () => {
    for (const locale of ['en-US', 'de-DE', 'de-CH', 'it', 'es', 'pl', 'pt-PT', 'fr']) {
      for (const value of [1234.5, 12_345.5, -1_234_567.25]) {
        const shown = formatNumber(locale, value, { decimals: 2 })
        expect([locale, shown, parseFormattedNumber(shown, locale)]).toEqual([locale, shown, value])
      }
    }
  })
})

describe('quality', () => {
  const vqt = (q: Vqt['q'], sub?: string): Vqt => ({ v: 1, q, ts: 0, sub })

  it('is marked by the worst of several values', () => {
    const failed = vqt('bad', 'CommFailure')
    expect(worstMark([vqt('uncertain'), vqt('bad', 'Sensor'), failed])).toEqual({
      mark: 'COMM',
      title: 'CommFailure',
    })
    expect(worstMark([vqt('good'), undefined])).toBeUndefined()
  })

  it('lets no bad value fulfil a condition', () => {
    expect([vqt('good'), vqt('uncertain'), vqt('bad'), undefined].map(truthy)).toEqual([
      true,
      true,
      false,
      false,
    ])
  })
})
