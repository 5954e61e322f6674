import { describe, expect, it } from 'vitest'
import { evalExpr, exprTags, type ReadTag } from './expression.ts'

const TAGS = new Map<string, number | boolean | string | null>([
  ['Level', 10],
  ['On', true],
  ['None', null],
])
const read: ReadTag = (tag) => TAGS.get(tag)

function resultOf(source: string) {
  const result = evalExpr(source, read)
  if (!result.ok) throw new Error(result.error)
  return result.value
}

describe('expressions', () => {
  it.each([
    ["tag('Level') * 2 + 1", 21],
    ["tag('Unknown') * 2", Number.NaN],
    ["'Level: ' + tag('Unknown')", 'Level: undefined'],
    ['\'On: \' + tag ( "On" )', 'On: true'],
    ['1e-3', 0.001],
    ['1e+3 - .5', 999.5],
    ['1.2.3', Number.NaN],
    ['1e', Number.NaN],
    ['-2 * 3 - -1', -5],
    ['!0 == true', true],
    ['true ? 1 : 2 ? 3 : 4', 1],
    ['false ? 1 : false ? 3 : 4', 4],
    ["0 || 'x'", 'x'],
    ['1 && 0', 0],
    ['2 + 3 * 4 > 13 && 1 < 2', true],
    ["'10' < '9'", true],
    ["'10' < 9", false],
    ['null == 0', false],
    ['null >= 0', true],
    ["tag('None') == tag('Unknown')", true],
    ["tag('None') === tag('Unknown')", false],
    ["'' == 0", true],
    ["'1' == true", true],
    ["'true' == true", false],
    ['Math.max()', Number.NEGATIVE_INFINITY],
    ['Math.round(-2.5)', -2],
    ["Math.min(1, tag('Unknown'))", Number.NaN],
    ['Math.abs(-3, 7)', 3],
    ["'5' * '2'", 10],
    ['-7 % 3', -1],
    ["'it\\'s'", "it's"],
    ['"never closed', 'never closed'],
    ['"a\\', 'a'],
    ["'a' + '+' + 'b'", 'a+b'],
    ["'Sum: ' + (0.1 + 0.2) + ' kg'", 'Sum: 0.3 kg'],
  ])('%s', (source, value) => {
    expect(resultOf(source)).toEqual(value)
  })

  it.each([
    ['', 'Unexpected end'],
    ['1 +', 'Unexpected end'],
    ['a > 1', 'Unexpected "a"'],
    ['tag(L)', 'tag() needs a string'],
    ['tag', 'Expected "("'],
    ["tag('A'", 'Expected ")"'],
    ['Math.sqrt(4)', 'Unexpected "Math.sqrt"'],
    ["constructor('x')", 'Unexpected "constructor"'],
    ['1 = 1', 'Unexpected "="'],
    ['(1 + 2', 'Expected ")"'],
    ['1 ? 2', 'Expected ":"'],
    ['1 2', 'Unexpected "2"'],
    ["1 ')'", 'Unexpected ")"'],
    ['Math.max(1,)', 'Unexpected ")"'],
    // This template was left in the text, since nothing has filled it in.
    ['{speed} * 2', 'Unexpected "{"'],
  ])('refuses %s', (source, error) => {
    expect(evalExpr(source, read)).toEqual({ ok: false, error })
  })

  it('reads only the tags of the branch that it takes', () => {
    const asked: string[] = []
    evalExpr("tag('A') ? tag('B') : tag('C') || tag('D')", (tag) => {
      asked.push(tag)
      return false
    })
    expect(asked).toEqual(['A', 'C', 'D'])
  })

  it('survives texts that are too deep to compile or to evaluate, and a reader that fails', () => {
    expect(evalExpr('('.repeat(100_000), read).ok).toBe(false)
    expect(evalExpr(`1${'+1'.repeat(100_000)}`, read).ok).toBe(false)
    const failing = () => {
      throw new Error('no values')
    }
    expect(evalExpr("tag('A')", failing)).toEqual({ ok: false, error: 'no values' })
  })

  it('names the tags that a text reads, repeats and blanks included', () => {
    expect(exprTags(`tag('A') + tag( "B" ) + tag ('A') + 'tag("C")'`)).toEqual(['A', 'B', 'A', 'C'])
    expect(exprTags("'Level'")).toEqual([])
  })
})
