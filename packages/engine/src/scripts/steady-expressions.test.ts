import { expect, test } from 'vitest'
import { isSteady } from './steady-expressions.ts'

test('an expression is steady when only the tags that it names can change it', () => {
  const steady = [
    'tag("Tank.Level") * 2 + tags.read( \'Tank.Inflow\' ) / 3.5',
    'tags.quality("A") === "good" ? Math.max(tag("A"), vars.LIMIT) : null',
    'Number(tag("A")).toFixed(1) + " °C; now() // 5"',
    '!(tag("A") && tag("B"))',
  ]
  const restless = [
    'now() - tag("A")',
    'alarms.activeCount() > 0',
    'runtime.get("x") + tag("A")',
    'Math.random() * tag("A")',
    'Math["random"]() * tag("A")',
    'new Date().getHours()',
    'tag("A" + 1)',
    'tag(vars.NAME)',
    'tag("\\x41")',
    'tag(`A`)',
    'tag("A", 1)',
    'mytag("A")',
    '(0).constructor.constructor("return now()")()',
    'Math.max.constructor("return now()")()',
    // Quotes in comments and patterns must not hide what is between them.
    'tag("A") /*"*/ + now() /*"*/',
    'tag("A") //"\n + now() //"',
    '/"/.length + now() + /"/.length',
    '(1) + /"/ + now() + /"/',
  ]
  expect(steady.filter((expr) => !isSteady(expr))).toEqual([])
  expect(restless.filter(isSteady)).toEqual([])
})

test('a text that no expression would have is judged at once', () => {
  expect(isSteady(`${'1'.repeat(50_000)}${' '.repeat(50_000)}#`)).toBe(false)
})
