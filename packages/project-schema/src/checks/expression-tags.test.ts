/*
 * Pins down which tags an expression is seen to read, which cycles are listed in what order, and
 * how faults are worded.
 */
import { expect, test } from 'vitest'
import { Variable } from '../records/vocabulary.ts'
import { expressionCycles, expressionTagError, fmtCycle, tagReads } from './expression-tags.ts'

function cyclesOf(expressions: Record<string, string>) {
  const tags = Object.entries(expressions).map(([name, expr]) => ({
    name,
    source: { type: 'expression' as const, expr },
  }))
  return expressionCycles(tags).map((cycle) => cycle.join(' '))
}

test('an expression reads the tags that it names literally', () => {
  // A appears twice but is listed once. The others drop out: "mytag" is another word, `name` is
  // not a literal, and `write` does not read.
  const code = `tag('A') + tags.read( "B" ) + tag.quality('A') + mytag('C') + tag(name) + tags.write('D')`
  expect(tagReads(code)).toEqual(['A', 'B'])
})

test('cycles are found from the first tag on, each set of tags once', () => {
  expect(cyclesOf({ a: "tag('b')", b: "tag('a') + tag('gone')", c: "tag('c')" })).toEqual(['a b a', 'c c'])
  // From x the search runs a, b, c and closes at a. Going on, c reads b, and then b reads a, which
  // gives the two shorter cycles in that order.
  expect(
    cyclesOf({ x: "tag('a')", a: "tag('b')", b: "tag('c') + tag('a')", c: "tag('a') + tag('b')" }),
  ).toEqual(['a b c a', 'b c b', 'a b a'])
  expect(cyclesOf({ a: "tag('b') + tag('c')", b: "tag('d')", c: "tag('d')", d: '1' })).toEqual([])
  expect(fmtCycle(['a', 'b', 'a'])).toBe('Expression cycle: a → b → a')
})

test('a long chain of tags in countless cycles is searched to an end', () => {
  const chain = Array.from({ length: 20_000 }, (_, index) => [
    `t${index}`,
    `tag('t${index + 1}') + tag('t0')`,
  ])
  // The first cycle found has 20,001 names and each next one is a name shorter, so the sixth
  // passes the limit of 100,000 and ends the search.
  expect(cyclesOf(Object.fromEntries(chain)).length).toBeGreaterThan(0)
})

/**
 * N stands for 0, so `${N} +` is checked as "0 +" and ends at character 4. The quote in T's
 * default must not close the string that it is filled into.
 */
const variables = [
  { name: 'N', type: 'number' },
  { name: 'T', default: 'x"y' },
].map((variable) => Variable.parse(variable))

test.each([
  ['${N} + ${constructor}', 'Unknown variable ${constructor}'],
  ['${N} + ${T}.length + "${T}"', null],
  ['${N} +', 'Unexpected end of expression (character 4)'],
  ['1 +\n* ${N}', 'Unexpected token (character 1, line 2)'],
])('the expression tag %j', (expr, error) => {
  expect(expressionTagError(expr, variables)).toBe(error)
})
