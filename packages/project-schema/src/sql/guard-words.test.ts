/*
 * Runs SQL Server texts through the lexer and checks which write word, if any, is found in the
 * code that remains.
 */
import { expect, test } from 'vitest'
import { mssqlWriteWord } from './guard-words.ts'
import { lex } from './lexer.ts'

// A digit run may touch the word, as in 1DELETE, but a1delete is one name. Receive counts only
// when a column list, a star or top follows.
test.each([
  ["SELECT 'DELETE', [drop], deleted, updates FROM t", null],
  ['select a into b from c; drop table d', 'INTO'],
  ['SELECT 1DELETE t WHERE a=1COMMIT', 'DELETE'],
  ['SELECT 1e5exec p', 'EXEC'],
  ['SELECT 1exec p', 'EXEC'],
  ['SELECT 0xUPDATE t SET a=1', 'UPDATE'],
  ['SELECT a1delete FROM t', null],
  ['SELECT 1 xp_cmdshell', 'XP_CMDSHELL'],
  ['WITH x AS (SELECT 1) disable\n trigger t', 'DISABLE'],
  ['SELECT enable FROM t', null],
  ['SELECT 1 receive top (5) * from q', 'RECEIVE'],
  ['SELECT 1 receive message_body from q', 'RECEIVE'],
  ['SELECT receive FROM t', null],
  ["SELECT 1 /* /* */ ' */ DELETE t COMMIT --'", 'DELETE'],
])('%s holds %s', (sql, word) => {
  expect(mssqlWriteWord(lex(sql, 'mssql').code)).toBe(word)
})
