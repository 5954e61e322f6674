/*
 * Checks how SQL with marks becomes driver text plus a list of values, or a refusal with a code
 * and message. preparePositional is given "?" marks and an array, prepareNamed ":name" marks and a
 * record. The refusal tables compare the whole result, so they also fix which check speaks first
 * when an input breaks several rules.
 */
import { expect, test } from 'vitest'
import { prepareNamed, preparePositional } from './parameters.ts'

/**
 * One character over the limit of 65,536, which SQL texts and text parameters share, so it serves
 * below as both.
 */
const long = 'x'.repeat(65_537)

// The text is checked before the values: "A; B; C" comes with 7 as its parameters and is still
// refused for its three statements.
test.each([
  ['SELECT ?, ?', [1], 'param_count', 'The SQL has 2 ? placeholder(s) but 1 parameter(s) were given'],
  ['SELECT $1', [1], 'param_count', 'The SQL has 0 ? placeholder(s) but 1 parameter(s) were given'],
  ['SELECT ?', [{}], 'param_type', 'Parameter 1 is object; use text, a number, true/false or null'],
  ['SELECT ?', [[]], 'param_type', 'Parameter 1 is an array; use text, a number, true/false or null'],
  ['SELECT ?', [undefined], 'param_type', 'Parameter 1 is undefined; use text, a number, true/false or null'],
  ['SELECT ?', [Number.NaN], 'param_type', 'Parameter 1 is not a finite number'],
  ['SELECT ?', [long], 'param_type', 'Parameter 1 has more than 65536 characters'],
  ['SELECT ?', 7, 'param_type', 'Parameters must be an array'],
  ['SELECT 1', new Array(101).fill(1), 'param_count', 'At most 100 parameters'],
  [7, [], 'param_type', 'The SQL must be text'],
  [long, [], 'sql_too_long', 'The SQL has more than 65536 characters'],
  ['-- nothing', [], 'db_error', 'The SQL is empty'],
  ['A; B; C', 7, 'multi_statement', 'One statement per call (found 3); use db.batch for several'],
  // With the placeholder in place the text would hold a name "a$1$$" and three statements.
  ['SELECT 1 AS a?$$ ; COMMIT; DROP TABLE t; --$$', [1], 'multi_statement', expect.any(String)],
])('a script statement is refused: %.40s', (sql, params, error, message) => {
  expect(preparePositional(sql, params, 'postgres')).toEqual({ error, message })
})

test('marks become the placeholders of the dialect', () => {
  expect(preparePositional("SELECT ?, '?', ? -- ?", [1, null], 'mssql')).toEqual({
    text: "SELECT @zmp1, '?', @zmp2 -- ?",
    values: [1, null],
  })
  // Each use of a name gets a placeholder and a value of its own, so :a used twice gives $1 and $2
  // and "x" twice.
  expect(prepareNamed('SELECT * FROM t WHERE a = :a OR b = :a', { a: 'x' }, 'postgres')).toEqual({
    text: 'SELECT * FROM t WHERE a = $1 OR b = $2',
    values: ['x', 'x'],
  })
})

// "constructor" is inherited by every plain object, so only an own-property check refuses it. The
// 101 marks all name :a, which shows that the limit counts marks and not different names.
test.each([
  ['SELECT ?, :a', 'param_count', 'A query uses :name parameters; a ? placeholder has no value here'],
  ['SELECT :constructor', 'param_count', 'No value for :constructor'],
  ['SELECT :a, :bad', 'param_type', ':bad: Parameter 2 is object; use text, a number, true/false or null'],
  [`SELECT ${':a,'.repeat(101)}`, 'param_count', 'At most 100 parameters'],
])('a query is refused: %.40s', (sql, error, message) => {
  expect(prepareNamed(sql, { a: 1, bad: {} }, 'sqlite')).toEqual({ error, message })
})
