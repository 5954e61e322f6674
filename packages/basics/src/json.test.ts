/*
 * Compares canonicalJson with exact texts, for order, numbers, escapes and deep nesting.
 */
import { expect, test } from 'vitest'
import { canonicalJson } from './json.ts'

// By UTF-16 units the emoji, which begins with 0xd83d, would come before 0xffff; by code points
// 0x1f600 comes after it.
test.each([
  [{ b: 1, a: { d: null, c: 'é' } }, '{"a":{"c":"é","d":null},"b":1}'],
  [[1.0, 100, 1e21, -0, 1e-7, 123456789012345680000], '[1,100,1e+21,0,1e-7,123456789012345680000]'],
  [{ b: 0, a: 0, B: 0, ab: 0 }, '{"B":0,"a":0,"ab":0,"b":0}'],
  [{ '\u{1f600}': 1, '\uffff': 2 }, '{"\uffff":2,"\u{1f600}":1}'],
  ['\b\t\n\f\r\u0001"\\/\u2028\ud800', '"\\b\\t\\n\\f\\r\\u0001\\"\\\\/\u2028\\ud800"'],
  [{ gone: undefined, list: [undefined, Number.NaN] }, '{"list":[null,null]}'],
  [undefined, 'null'],
])('%j is written canonically', (value, text) => {
  expect(canonicalJson(value)).toBe(text)
})

test('nesting beyond the call stack is written all the same', () => {
  const text = '['.repeat(100_000) + ']'.repeat(100_000)
  // Only canonicalJson's own stack of pieces holds the 100,000 levels.
  expect(canonicalJson(JSON.parse(text))).toBe(text)
})
