import type { Vqt } from '@zelmora/plugin-api'
import { describe, expect, it } from 'vitest'
import { fmtValue, truthy, worstMark } from './value-format.ts'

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
