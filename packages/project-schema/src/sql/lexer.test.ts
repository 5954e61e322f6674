/*
 * Checks that the lexer hides just the comments and quoted texts that each database would hide, by
 * counting the statements left between semicolons. The same scan yields the parameter marks and
 * the blanked text.
 */
import { expect, test } from 'vitest'
import { lex, sqlNamedParams, sqlPositionalCount, sqlStatementCount } from './lexer.ts'

// The same text can count differently by database. In [a]];b] SQL Server reads the doubled bracket
// as part of the name, so the semicolon is hidden and the count is 1; SQLite closes at the first
// bracket and gets 2.
test.each([
  ['postgres', 'SELECT 1;', 1],
  ['postgres', 'SELECT 1;;', 1],
  ['postgres', '-- only\n/* comments */ ;', 0],
  ['postgres', "SELECT ';'; SELECT 2", 2],
  ['postgres', '/* a /* b */ c */ SELECT 1', 1],
  ['postgres', '/* a /* ; */ ; */ SELECT 1', 1],
  ['mysql', '/* a /* */ x; */ SELECT 1', 2],
  ['mssql', "SELECT 1 /* /* */ ' */; DELETE t --'", 2],
  ['postgres', "SELECT 'a\\'; SELECT 2 --'", 2],
  ['postgres', "SELECT E'a\\'; SELECT 2 --'", 1],
  ['postgres', "SELECT note'a\\'; SELECT 2 --'", 2],
  ['mysql', "SELECT 'it\\'s; fine'", 1],
  ['mysql', 'SELECT 1 --x\n; SELECT 2', 2],
  ['mysql', "SELECT 1 --x'\n; SELECT 2 -- '", 1],
  ['mysql', "SELECT 1 --\u0001'\n; SELECT 2 -- '", 2],
  ['mysql', 'SELECT 1 # ; x', 1],
  ['postgres', 'SELECT 1 # 2; SELECT 3', 2],
  ['mssql', 'SELECT [a]];b]', 1],
  ['sqlite', 'SELECT [a]];b]', 2],
  // A "$" inside a name opens no quoted text, whatever letters the name has.
  ['postgres', 'SELECT 1 AS a$$$ ; COMMIT; CREATE TABLE t(i int); --$$', 3],
  ['postgres', 'SELECT 1 AS é$$ ; COMMIT; --$$', 2],
  ['postgres', "SELECT $é$ ' $é$ ; COMMIT; --'", 2],
  ['postgres', `SELECT $${'x'.repeat(70)}$ ' $${'x'.repeat(70)}$ ; COMMIT; --'`, 2],
  // A quoted text on the next line continues the one before, with that one's escapes.
  ['postgres', "SELECT E'a'\n'\\'' ; COMMIT; --'", 2],
  ['postgres', "SELECT E'a' -- note\n -- more\n '\\'' ; COMMIT; --'", 2],
  ['postgres', "SELECT E'a' '\\' ; COMMIT; --'", 2],
  ['postgres', 'SELECT 1 -- x\r; COMMIT', 2],
  ['sqlite', "SELECT 1 --\r'\n; ATTACH 'x' AS y --'", 2],
  ['mysql', "SELECT 1 -- \u2028'\n; SELECT 2 -- '", 2],
] as const)('%s: %s', (kind, sql, count) => {
  expect(sqlStatementCount(sql, kind)).toBe(count)
})

// A double colon is skipped as a pair, and the third colon of :::c follows another colon, so it
// starts no name. A name cannot begin with a digit, which rules out :9.
test.each([
  ['postgres', 'SELECT $x$ ; ? :a $x$', 0, []],
  ['postgres', 'SELECT a::int, :b, x := 1, :::c, :9, b:d', 0, ['b', 'd']],
  ['sqlite', "SELECT ?, '?', :line, :line -- :x", 1, ['line', 'line']],
] as const)('%s: marks of %s', (kind, sql, positional, named) => {
  expect(sqlPositionalCount(sql, kind)).toBe(positional)
  expect(sqlNamedParams(sql, kind)).toEqual(named)
})

// Each hidden character becomes one blank, so the offsets 24 and 28 also hold in the original
// text.
test('blanked text keeps positions and line breaks', () => {
  const { code, tokens } = lex("SELECT 'a\nb', /* x\r\n */ :tag; --c", 'postgres')
  expect(code).toBe('SELECT   \n  ,     \r\n    :tag;    ')
  expect(tokens).toEqual([
    { type: 'named', at: 24, end: 28, name: 'tag' },
    { type: 'semicolon', at: 28 },
  ])
})
