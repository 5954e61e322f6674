import { expect, test } from 'vitest'
import { mssqlReadOnlyProblem, mysqlReadOnlyProblem, pgReadOnlyProblem } from './query-guards.ts'

const cannot = (word: string) => `A read-only query on SQL Server cannot contain ${word}`

test.each([
  ['SELECT load FROM t', cannot('LOAD')],
  ["SELECT [load], 'delete' FROM t -- drop", null],
  ['SELECT * INTO copy FROM t', cannot('INTO')],
  ['WITH a AS (SELECT 1 AS b) DELETE FROM t', cannot('DELETE')],
  ['/* why */ ;( SELECT 1)', null],
  ['SELECT 1; disable  trigger x ON t', cannot('DISABLE')],
  ['SELECT setting, updated FROM t', null],
  ['EXEC p', 'A read-only query on SQL Server starts with SELECT or WITH'],
  ['', 'A read-only query on SQL Server starts with SELECT or WITH'],
])('SQL Server: %s', (sql, problem) => {
  expect(mssqlReadOnlyProblem(sql)).toBe(problem)
})

test.each([
  [pgReadOnlyProblem, "COPY (SELECT 1) TO PROGRAM 'sh'", 'COPY'],
  [pgReadOnlyProblem, "DO $$ BEGIN EXECUTE 'COPY t TO PROGRAM ''sh'''; END $$", 'DO'],
  [pgReadOnlyProblem, 'SELECT lo_unlink(7)', 'LO_UNLINK'],
  [pgReadOnlyProblem, 'SELECT pg_catalog."lo_from_bytea" (0, $1)', 'LO_FROM_BYTEA'],
  [pgReadOnlyProblem, 'SELECT lo_truncate/* */(0, 1)', 'LO_TRUNCATE'],
  [pgReadOnlyProblem, 'SELECT U&"lo!005funlink" UESCAPE \'!\' (7)', 'U&'],
  [pgReadOnlyProblem, "SELECT query_to_xmlschema('select lo_un' || 'link(7)')", 'QUERY_TO_XMLSCHEMA'],
  [pgReadOnlyProblem, 'SELECT pg_terminate_backend(pid) FROM pg_stat_activity', 'PG_TERMINATE_BACKEND'],
  [pgReadOnlyProblem, 'SELECT (7::oid) . "lo_unlink"', 'LO_UNLINK'],
  [pgReadOnlyProblem, 'SELECT $1.lo_unlink', 'LO_UNLINK'],
  [
    pgReadOnlyProblem,
    'WITH a AS (SELECT ts_stat, t."crosstab" FROM t) SELECT ts_stat AS "dblink" FROM a',
    null,
  ],
  [
    pgReadOnlyProblem,
    "SELECT * FROM crosstab('select a from t where b = ''x''', $$values (1)$$) p(a int)",
    null,
  ],
  [pgReadOnlyProblem, "SELECT * FROM crosstab('select ''x'', lo_unlink(7)') p(a int)", 'CROSSTAB'],
  [pgReadOnlyProblem, "SELECT * FROM crosstab('select 1; copy t to program ''sh''') p(a int)", 'CROSSTAB'],
  [pgReadOnlyProblem, 'SELECT * FROM crosstab($$select lo_un$$ || $$link(7)$$) p(a int)', 'CROSSTAB'],
  [pgReadOnlyProblem, `SELECT copy, 'lo_unlink', "do", menu&"mask", lo_get(7) FROM t -- dblink`, null],
  [mysqlReadOnlyProblem, "SELECT 1 INTO OUTFILE '/tmp/x'", 'OUTFILE'],
  [mysqlReadOnlyProblem, "SELECT 1 /*!50000 INTO DUMPFILE '/tmp/x' */", 'DUMPFILE'],
  [mysqlReadOnlyProblem, '/* now */ shutdown', 'SHUTDOWN'],
  [mysqlReadOnlyProblem, 'SET @a = 1, GLOBAL max_connections = 1', 'GLOBAL'],
  [mysqlReadOnlyProblem, 'SET @@persist_only.max_connections = 1', 'PERSIST_ONLY'],
  [mysqlReadOnlyProblem, "SET @a = 'global'", null],
  [mysqlReadOnlyProblem, 'label: BEGIN NOT ATOMIC COMMIT; DELETE FROM t; END', 'BEGIN'],
  [mysqlReadOnlyProblem, 'SET STATEMENT `tx_read_only` = 0 FOR DROP TABLE t', 'SET STATEMENT'],
  [mysqlReadOnlyProblem, 'set /**/\nstatement max_statement_time = 0 FOR SHUTDOWN', 'SET STATEMENT'],
  [mysqlReadOnlyProblem, "SELECT 'into outfile', start FROM t", null],
])('what a transaction that only reads lets through: %o %s', (problemOf, sql, word) => {
  expect(problemOf(sql)).toBe(word && `A read-only query cannot contain ${word}`)
})
