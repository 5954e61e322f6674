/*
 * Checks tag name patterns and the lists built from them, up to the rows of a tag table. The
 * matcher is tested with chosen examples and then against a simple recursive search on generated
 * patterns and names.
 */
import { randomText, seededRandom } from '@zelmora/basics/test-support'
import { expect, test } from 'vitest'
import {
  compileTagPattern,
  matchTags,
  tableListedTags,
  tableRowTags,
  tagPatternList,
  tagPatternProblem,
} from './tag-patterns.ts'

test.each([
  ['Pumps.*', ['Pumps.P01'], ['Pumps.P01.Speed', 'Pumps', 'pumps.P01']],
  ['Pumps.**', ['Pumps.P01', 'Pumps.P01.Speed'], ['Pumps']],
  ['*', ['A'], ['A.B']],
  ['**', ['A', 'A.B.C'], []],
  ['P?1', ['P01', 'PX1'], ['P.1', 'P001', 'P1']],
  ['a***b', ['ab', 'a.x.b'], ['ab.c']],
  ['a*?b*c', ['axbc', 'axxbxxc', 'abbc'], ['abc', 'a.bc', 'axb.c']],
  ['*.Speed', ['P1.Speed'], ['Area.P1.Speed', '.Speeds']],
  ['**.Speed', ['P1.Speed', 'Area.P1.Speed'], ['Speed']],
  ['a[1]/x', ['a[1]/x'], ['a1/x']],
])('%s', (pattern, matching, others) => {
  const matcher = compileTagPattern(pattern)
  // The matching names come first in the joined list, so one comparison shows that all of them
  // pass and none of the others does.
  expect([...matching, ...others].filter((name) => matcher.test(name))).toEqual(matching)
})

test('every name that a plain search finds is matched, and no other', () => {
  // The plainest definition of a match, which is too slow for long patterns.
  const found = (pattern: string, name: string): boolean => {
    if (pattern === '') return name === ''
    const stars = /^\*+/.exec(pattern)?.[0].length ?? 0
    if (stars > 0) {
      const rest = pattern.slice(stars)
      // A single star may take characters up to the first dot, two or more up to the end. For
      // "ab.a" that is a reach of 2 or 4, and every length from 0 to the reach is tried.
      const reach = stars > 1 ? name.length : (name.split('.')[0]?.length ?? 0)
      return Array.from({ length: reach + 1 }).some((_, length) => found(rest, name.slice(length)))
    }
    const fits = pattern[0] === '?' ? name !== '' && name[0] !== '.' : pattern[0] === name[0]
    return fits && found(pattern.slice(1), name.slice(1))
  }
  const random = seededRandom(1)
  for (let round = 0; round < 5000; round += 1) {
    // The pattern has at least one character because compileTagPattern throws on an empty one. The
    // name may be empty.
    const [pattern, name] = [
      randomText(random, [...'ab.?**'], 1 + random(7)),
      randomText(random, [...'ab.'], random(8)),
    ]
    // Pattern and name are part of the comparison, so a failure shows the pair that caused it.
    expect([pattern, name, compileTagPattern(pattern).test(name)]).toEqual([
      pattern,
      name,
      found(pattern, name),
    ])
  }
})

test('a refused pattern matches nothing but takes its place in the list', () => {
  expect(tagPatternProblem('x'.repeat(201))).toBe('A pattern has at most 200 characters')
  expect(() => compileTagPattern('')).toThrow('Enter a pattern')
  // With 31 refused patterns, "A" is the 32nd and last that counts, and "B" is ignored as the
  // 33rd.
  const refused = Array.from({ length: 31 }, () => '')
  expect(matchTags(['A', 'B', 'A'], [...refused, 'A', 'B'])).toEqual(['A'])
  expect(matchTags(['A'], refused)).toEqual([])
})

test('lists are read from texts, texts in lists and records', () => {
  expect(tagPatternList(' A* ,,B\r\nC')).toEqual(['A*', 'B', 'C'])
  expect(tagPatternList(['A*', '', 7, ' B '])).toEqual(['A*', 'B'])
  expect(tableListedTags('T1 ,T2\nT1')).toEqual(['T1', 'T2'])
  // The last entry has a name that String() would throw on, so objects as names must be dropped
  // before they are converted.
  expect(
    tableListedTags([{ name: 'T1' }, { tag: ' T2 ' }, 'T1', {}, null, { name: { toString: 1 } }]),
  ).toEqual(['T1', 'T2'])
})

// "P1*" excludes P1 but not P1.Speed, since one star stops at a dot. The instance P1 does not take
// in P10.Speed.Max, as a dot must follow the prefix. System tags appear only when their instance
// is asked for, and a typeInstance without an instance falls back to the listed tags, even one
// that does not exist.
test.each([
  [{ rowSource: 'query', tags: ['P1'] }, []],
  [{ rowSource: 'pattern', patterns: ['P1**', '$**'], exclude: '*.Speed' }, ['P1', 'P10.Speed.Max']],
  [{ rowSource: 'all', exclude: 'P1*,$System.*' }, ['P1.Speed', 'P10.Speed.Max']],
  [{ rowSource: 'typeInstance', instance: ' P1 ' }, ['P1', 'P1.Speed']],
  [{ rowSource: 'typeInstance', instance: '$System' }, ['$System.Time']],
  [{ rowSource: 'typeInstance', instance: ' ' }, []],
  [{ rowSource: 'typeInstance', tags: 'Gone' }, ['Gone']],
  [{ tags: 'P1.Speed, P1' }, ['P1.Speed', 'P1']],
])('rows of %j', (props, rows) => {
  expect(tableRowTags(props, ['$System.Time', 'P1', 'P1.Speed', 'P10.Speed.Max'])).toEqual(rows)
})
