/*
 * Checks the SQL text and bound values that the statement builders give for each kind of database.
 * Whole statements are compared, including line breaks and indentation, so a change in layout
 * fails here as well as a change in meaning. Nothing is run against a database.
 */
import { expect, test } from 'vitest'
import {
  dbParamFor,
  dbTimestamp,
  loggerCreateTableSql,
  loggerInsertSql,
  loggerRowsPerStatement,
  quoteIdent,
  recipeCreateTableSql,
} from './statements.ts'

test('names are quoted part by part, and nothing else is let through', () => {
  expect(quoteIdent('mysql', 'plant.tank_log')).toBe('`plant`.`tank_log`')
  expect(quoteIdent('mssql', 'plant.tank_log')).toBe('[plant].[tank_log]')
  // A third dotted part, a quote, a line break at the end and an empty name are all refused. The
  // message shows the name as JSON, so that the line break can be read.
  for (const name of ['tank-log', 'a.b.c', 'a"b', 'a\n', '']) {
    expect(() => quoteIdent('postgres', name)).toThrow(`Not a valid SQL name: ${JSON.stringify(name)}`)
  }
})

test('an insert numbers its placeholders through all rows', () => {
  expect(loggerInsertSql('mssql', 'log', ['ts', 'v'], 2)).toBe(
    'INSERT INTO [log] ([ts], [v]) VALUES (@zmp1, @zmp2), (@zmp3, @zmp4)',
  )
  expect(loggerInsertSql('sqlite', 'log', ['v'], 2)).toBe('INSERT INTO "log" ("v") VALUES (?), (?)')
  expect(() => loggerInsertSql('sqlite', 'log', [], 1)).toThrow('at least one column')
  expect(() => loggerInsertSql('sqlite', 'log', ['v'], 1.5)).toThrow('positive integer')
})

test('rows per statement stay within what a server takes', () => {
  // 2000 parameters over 3 columns give 666 whole rows. With one column the row caps of 1000 and
  // 5000 decide, and 40,000 columns would give 0 rows, which is raised to 1.
  expect(loggerRowsPerStatement('mssql', 3)).toBe(666)
  expect(loggerRowsPerStatement('mssql', 1)).toBe(1000)
  expect(loggerRowsPerStatement('postgres', 1)).toBe(5000)
  expect(loggerRowsPerStatement('sqlite', 40_000)).toBe(1)
})

test('a logger table has the types of its tags', () => {
  // "constructor" and "toString" exist on every plain object, so a lookup by tag name must not
  // find inherited members. No tag is called "toString" here, so its column falls back to double
  // precision.
  const columns = [
    { column: 'ts', source: 'timestamp' },
    { column: 'total', source: 'value', tag: 'constructor' },
    { column: 'gone', source: 'value', tag: 'toString' },
    { column: 'line', source: 'const', value: 'L1' },
  ] as const
  const tags = [{ name: 'constructor', dataType: 'uint32' } as const]
  expect(loggerCreateTableSql('postgres', { table: 'h.log', columns: [...columns] }, tags)).toBe(
    `CREATE TABLE "h"."log" (
  "ts" timestamptz NOT NULL,
  "total" bigint,
  "gone" double precision,
  "line" varchar(1024)
)`,
  )
})

test('a recipe table has its name column first', () => {
  const fields = [{ id: 'temp', label: '', tag: 'T' }]
  const store = {
    databaseId: 'd',
    table: 'dbo.recipes',
    nameColumn: 'name',
    columns: { temp: 'temperature' },
  }
  // The table name appears twice: as plain text for OBJECT_ID and quoted part by part for CREATE
  // TABLE.
  expect(recipeCreateTableSql('mssql', { fields, store }, { ifNotExists: true })).toBe(
    `IF OBJECT_ID(N'dbo.recipes', N'U') IS NULL CREATE TABLE [dbo].[recipes] (
  [name] nvarchar(200) NOT NULL PRIMARY KEY,
  [temperature] float
)`,
  )
  // The field's label is empty, so the message names it by its id.
  expect(() => recipeCreateTableSql('mssql', { fields, store: { ...store, columns: {} } })).toThrow(
    'Field temp has no column',
  )
  expect(() => recipeCreateTableSql('mssql', { fields })).toThrow('no database store')
})

test('values take the form that each driver binds', () => {
  expect(dbTimestamp('postgres', 0)).toBe('1970-01-01T00:00:00.000Z')
  expect(dbTimestamp('mysql', 0)).toBe('1970-01-01 00:00:00.000')
  expect(dbTimestamp('mssql', 0)).toBe('1970-01-01T00:00:00.000')
  expect(dbParamFor('postgres', true)).toBe(true)
  expect(dbParamFor('mysql', true)).toBe(1)
  expect(dbParamFor('sqlite', null)).toBe(null)
})
