/*
 * Builds the SQL text for logger and recipe tables and for logger inserts, in the dialect of each
 * database kind. Table and column names go through quoteIdent, which throws on a bad one, so no
 * statement is returned with it. Both table builders turn their records into column definitions
 * and leave the rest to createTable. Inserts hold placeholders only: the values are bound
 * separately, row by row in column order. loggerRowsPerStatement gives the row count that suits
 * one such insert, and dbTimestamp and dbParamFor shape single values for binding.
 */
import { ownValue } from '@zelmora/basics'
import type { RecipeType } from '../records/automation.ts'
import { DB_KINDS, DB_TABLE_RE, type DbKind, type DbLogColumn, type DbLogger } from '../records/databases.ts'
import type { Tag } from '../records/tags.ts'
import type { DataType } from '../records/vocabulary.ts'
import { sqlPlaceholder } from './parameters.ts'

/**
 * Each row must name a type for every DbKind, or it does not compile. SQL Server's float has eight
 * bytes and so stands for double, while MySQL's FLOAT has four and stands for real.
 */
const SQL_TYPES = {
  timestamp: { postgres: 'timestamptz', mysql: 'DATETIME(3)', mssql: 'datetime2(3)', sqlite: 'TEXT' },
  text: { postgres: 'varchar(1024)', mysql: 'VARCHAR(1024)', mssql: 'nvarchar(1024)', sqlite: 'TEXT' },
  short: { postgres: 'varchar(128)', mysql: 'VARCHAR(128)', mssql: 'nvarchar(128)', sqlite: 'TEXT' },
  name: { postgres: 'varchar(200)', mysql: 'VARCHAR(200)', mssql: 'nvarchar(200)', sqlite: 'TEXT' },
  bool: { postgres: 'boolean', mysql: 'BOOLEAN', mssql: 'bit', sqlite: 'INTEGER' },
  int: { postgres: 'integer', mysql: 'INT', mssql: 'int', sqlite: 'INTEGER' },
  bigint: { postgres: 'bigint', mysql: 'BIGINT', mssql: 'bigint', sqlite: 'INTEGER' },
  real: { postgres: 'real', mysql: 'FLOAT', mssql: 'real', sqlite: 'REAL' },
  double: { postgres: 'double precision', mysql: 'DOUBLE', mssql: 'float', sqlite: 'REAL' },
  longtext: { postgres: 'text', mysql: 'TEXT', mssql: 'nvarchar(max)', sqlite: 'TEXT' },
} as const satisfies Record<string, Record<DbKind, string>>
type SqlType = keyof typeof SQL_TYPES

/**
 * The integer types are signed. A uint16 ends at 65,535 and fits 32 bits, but a uint32 reaches
 * 4,294,967,295, past the 2,147,483,647 of an int, and so needs bigint.
 */
const TYPE_OF_DATA: Record<DataType, SqlType> = {
  bool: 'bool',
  int16: 'int',
  uint16: 'int',
  int32: 'int',
  uint32: 'bigint',
  float32: 'real',
  float64: 'double',
  string: 'longtext',
}

/** The most parameters that each server takes in a statement, with some room. */
const DB_MAX_STATEMENT_PARAMS: Record<DbKind, number> = {
  postgres: 65_000,
  mysql: 65_000,
  mssql: 2000,
  sqlite: 32_000,
}

/**
 * Quotes the name of a column, or of a table with or without its schema. Names that pass the check hold no quote
 * characters.
 */
export function quoteIdent(kind: DbKind, name: string): string {
  // The type is checked first because test() turns its argument into text: undefined would be
  // tested as the word "undefined".
  if (typeof name !== 'string' || !DB_TABLE_RE.test(name)) {
    throw new Error(`Not a valid SQL name: ${JSON.stringify(name)}`)
  }
  if (!DB_KINDS.includes(kind)) throw new Error(`Unknown database kind ${kind}`)
  // Taking a two-character text apart gives the opening and the closing quote.
  const [open, close] = kind === 'mysql' ? '``' : kind === 'mssql' ? '[]' : '""'
  return name
    .split('.')
    .map((part) => open + part + close)
    .join('.')
}

export function loggerInsertSql(
  kind: DbKind,
  table: string,
  columns: readonly string[],
  rows: number,
): string {
  if (columns.length === 0) throw new Error('A logger row needs at least one column')
  if (!Number.isInteger(rows) || rows < 1) throw new Error('rows must be a positive integer')
  const names = columns.map((column) => quoteIdent(kind, column)).join(', ')
  const groups = Array.from({ length: rows }, (_, row) => {
    // Numbers run on through the rows: with 2 columns, the first mark of the second row is 1 * 2 +
    // 0 + 1 = 3. Kinds that use a plain "?" rely on the order of the values alone.
    const marks = columns.map((_, column) => sqlPlaceholder(kind, row * columns.length + column + 1))
    return `(${marks.join(', ')})`
  })
  return `INSERT INTO ${quoteIdent(kind, table)} (${names}) VALUES ${groups.join(', ')}`
}

function createTable(
  kind: DbKind,
  table: string,
  columnDefinitions: readonly string[],
  ifNotExists = false,
): string {
  const quoted = quoteIdent(kind, table)
  const body = `(\n${columnDefinitions.map((definition) => `  ${definition}`).join(',\n')}\n)`
  if (!ifNotExists) return `CREATE TABLE ${quoted} ${body}`
  // SQL Server has no CREATE TABLE IF NOT EXISTS. The name stands here inside a text literal
  // without quoteIdent's brackets, so the quoteIdent call above must come first: it has thrown by
  // now if the name fails the check.
  if (kind === 'mssql') return `IF OBJECT_ID(N'${table}', N'U') IS NULL CREATE TABLE ${quoted} ${body}`
  return `CREATE TABLE IF NOT EXISTS ${quoted} ${body}`
}

export function loggerCreateTableSql(
  kind: DbKind,
  logger: Pick<DbLogger, 'table' | 'columns'>,
  tags: readonly Pick<Tag, 'name' | 'dataType'>[],
  { ifNotExists = false } = {},
): string {
  const dataTypes = new Map(tags.map((tag) => [tag.name, tag.dataType]))
  const definitions = logger.columns.map((column) => {
    const type = SQL_TYPES[columnType(column, dataTypes)][kind]
    // Only the row's own time stamp is required. Other columns, tagTimestamp among them, may hold
    // null.
    return `${quoteIdent(kind, column.column)} ${type}${column.source === 'timestamp' ? ' NOT NULL' : ''}`
  })
  return createTable(kind, logger.table, definitions, ifNotExists)
}

function columnType(column: DbLogColumn, dataTypes: ReadonlyMap<string, DataType>): SqlType {
  switch (column.source) {
    case 'timestamp':
    case 'tagTimestamp':
      return 'timestamp'
    case 'station':
    case 'quality':
      return 'short'
    case 'value': {
      // A column may name a tag that is not in the list. It still gets a type, double, so the
      // table can be created.
      const dataType = dataTypes.get(column.tag)
      return dataType ? TYPE_OF_DATA[dataType] : 'double'
    }
    case 'const':
      // A constant number is stored as double even if it is whole. Whatever is neither number nor
      // boolean becomes text.
      if (typeof column.value === 'number') return 'double'
      return typeof column.value === 'boolean' ? 'bool' : 'text'
  }
}

export function recipeCreateTableSql(
  kind: DbKind,
  recipeType: Pick<RecipeType, 'fields' | 'store'>,
  { ifNotExists = false } = {},
): string {
  const { store, fields } = recipeType
  if (!store) throw new Error('This recipe type keeps its records on the station (no database store)')
  // Every recipe field gets a double column, whatever the type of its tag. One field without a
  // column stops the whole statement.
  const values = fields.map((field) => {
    const column = ownValue(store.columns, field.id)
    if (!column) throw new Error(`Field ${field.label || field.id} has no column`)
    return `${quoteIdent(kind, column)} ${SQL_TYPES.double[kind]}`
  })
  // As the primary key, the name can occur once in the table, so a second record with the same
  // name is rejected by the database.
  const name = `${quoteIdent(kind, store.nameColumn)} ${SQL_TYPES.name[kind]} NOT NULL PRIMARY KEY`
  return createTable(kind, store.table, [name, ...values], ifNotExists)
}

export function loggerRowsPerStatement(kind: DbKind, columnCount: number): number {
  // Rounded down, since a row cannot be split between statements: 2000 / 3 gives 666 rows and 1998
  // parameters.
  const rows = Math.floor(DB_MAX_STATEMENT_PARAMS[kind] / Math.max(1, columnCount))
  // SQL Server takes at most 1000 rows in one VALUES list, however few parameters they need. The
  // result is at least 1 because loggerInsertSql throws on less.
  return Math.max(1, Math.min(rows, kind === 'mssql' ? 1000 : 5000))
}

/** A time in milliseconds as UTC text, in the form that the database's time-stamp column reads. */
export function dbTimestamp(kind: DbKind, ms: number): string {
  // toISOString throws a RangeError if the time is not a valid date, such as NaN.
  const text = new Date(ms).toISOString()
  if (kind === 'mysql') return text.replace('T', ' ').replace('Z', '')
  return kind === 'mssql' ? text.replace('Z', '') : text
}

/** The value as the database takes it. SQLite and MySQL have no boolean type. */
export function dbParamFor<Value>(kind: DbKind, value: Value): Value | number {
  // PostgreSQL's boolean and SQL Server's bit columns get the boolean as it is. Values of other
  // types, null included, pass unchanged for every kind.
  if (typeof value !== 'boolean' || kind === 'postgres' || kind === 'mssql') return value
  return value ? 1 : 0
}
