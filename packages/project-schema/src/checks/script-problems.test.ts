import { expect, test } from 'vitest'
import { RecipeType, ReportDef } from '../records/automation.ts'
import { recipeProblems, reportProblems, scriptProblems } from './script-problems.ts'

const tags = [
  { name: 'Speed', access: 'R' },
  { name: 'Set', access: 'RW' },
] as const
const databases = [{ id: 'main', access: 'read' }] as const

/** Each finding as "level line: text". */
function findings(code: string) {
  return scriptProblems(code, tags, databases).map(({ level, line, text }) => `${level} ${line}: ${text}`)
}

test.each([
  ['return 1', []],
  ['// only a note', ['warning undefined: Script is empty']],
  [
    "tags.write('Speed', 5)\ntags.write('Set', tags.read('constructor'))",
    ['error 1: “Speed” is read-only', 'error 2: Unknown tag “constructor”'],
  ],
  [
    "db.execute('main', 'UPDATE t SET a=' + x, {a: 1})\ndb.query('other', 'SELECT 1')",
    [
      'warning 1: Build SQL with ? parameters, not by joining strings',
      'error 1: db.execute: parameters must be an array, e.g. [value1, value2]',
      'error 1: Database “main” is read-only: db.execute needs access read and write',
      'warning 2: Unknown database “other”',
    ],
  ],
  // What does not parse is still searched for tags; the scanner names the bracket.
  ["if (a) {\n  tag('X') // tag('Y')", ['error 1: Unclosed “{”', 'error 2: Unknown tag “X”']],
  ['foo(1]', ['error 1: Unexpected “]”', 'error 1: Unclosed “(”']],
  ["a = 'x\nb", ['error 1: Unterminated string']],
  ['a = "\\\n" `\n` +* 2', ['error 3: Syntax error: Unexpected token']],
  ['/* {\n', ['warning undefined: Script is empty', 'error 1: Syntax error: Unterminated comment']],
])('findings of the script %j', (code, expected) => {
  expect(findings(code)).toEqual(expected)
})

test('a script of nothing but open brackets is a list of findings, not a crash', () => {
  expect(scriptProblems('('.repeat(200_000), tags)).toHaveLength(200_000)
})

test('without a list of databases their ids are not checked', () => {
  expect(scriptProblems("db.execute('other', 'SELECT 1')", tags)).toEqual([])
})

test('findings of a recipe type', () => {
  const recipe = RecipeType.parse({
    id: 'r',
    name: ' ',
    fields: [
      { id: 'a', tag: 'Set', label: 'A', min: 10, max: 5 },
      { id: 'toString', tag: 'Set', label: 'B', max: 1 },
      { id: 'c', tag: 'Speed', label: 'C' },
    ],
    records: [
      { name: 'One', values: { a: 7, c: 1, toString: 1.5 } },
      { name: 'One ', values: { a: 10, c: 1 } },
    ],
  })
  expect(recipeProblems(recipe, { tags }).map(({ text }) => text)).toEqual([
    'Recipe type needs a name',
    'Field “A”: min is above max',
    'Record “One”: A = 7 is outside the limits',
    'Record “One ”: A = 10 is outside the limits',
    'Tag Set is used by two fields',
    'Record “One”: B = 1.5 is outside the limits',
    'Record “One ”: B is empty',
    'Field “C”: Speed is read-only',
    'Two records share a name',
  ])
})

test('findings of a report', () => {
  const blocks = [
    { type: 'alarmSummary' },
    { type: 'tagStats', title: 'Flow', tags: [] },
    { type: 'tagStats', tags: ['Speed', 'Gone'] },
  ]
  const report = ReportDef.parse({ id: 'r', name: 'R', blocks })
  expect(reportProblems(report, { tags })).toEqual([
    { level: 'warning', text: 'Block 2 “Flow”: no tags' },
    { level: 'error', text: 'Block 3: unknown tag Gone' },
  ])
})
