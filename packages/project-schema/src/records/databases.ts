import * as z from 'zod'
import { id, ident, limitedText, tagName, wholeNumber } from './vocabulary.ts'

export const DATABASES_MAX = 16
export const DB_QUERIES_MAX = 256
export const DB_LOGGERS_MAX = 32

export const DB_KINDS = ['postgres', 'mysql', 'mssql', 'sqlite'] as const
export const DbKind = z.enum(DB_KINDS)
export type DbKind = z.infer<typeof DbKind>

export const DbTls = z.enum(['off', 'on', 'verify'])
export type DbTls = z.infer<typeof DbTls>

/** Column names. */
export const DB_IDENT_RE = /^[A-Za-z_][A-Za-z0-9_]{0,62}$/
/** A table, or a schema and a table. */
export const DB_TABLE_RE = /^[A-Za-z_][A-Za-z0-9_]{0,62}(?:\.[A-Za-z_][A-Za-z0-9_]{0,62})?$/
/** A file in the station's databases folder: no folders, no way out of it. */
export const SQLITE_FILE_RE = /^(?!.*\.\.)[A-Za-z0-9_][A-Za-z0-9_.-]{0,99}\.(?:db|sqlite|sqlite3)$/

const columnName = z.string().regex(DB_IDENT_RE)
const tableName = z.string().regex(DB_TABLE_RE)
const displayName = limitedText(1, 120)
const description = limitedText(0, 500).optional()

const networkParams = {
  host: limitedText(1, 255),
  /** Absent: the standard port of the kind. */
  port: wholeNumber.min(1).max(65_535).optional(),
  database: limitedText(1, 128),
  user: limitedText(1, 128),
  /** The name of the password in the station's password store; absent or empty: "database:<id>". */
  secretRef: z.string().optional(),
  /** "on" encrypts without checking the server's certificate. */
  tls: DbTls.default('verify'),
  /** The certificate of a private certificate authority, in PEM form. */
  caCert: limitedText(0, 16_384).optional(),
}

const everyDatabase = {
  id,
  name: displayName,
  description,
  /** A disabled database is never started. */
  enabled: z.boolean().default(true),
  /** "readwrite" also allows statements of scripts, loggers and recipe saves. */
  access: z.enum(['read', 'readwrite']).default('read'),
  /** Settings that take the value of a project variable: the setting's name to the variable's name. */
  vars: z.record(z.string(), ident).optional(),
  poolMax: wholeNumber.min(1).max(20).default(4),
  connectTimeoutMs: wholeNumber.min(1000).max(60_000).default(10_000),
  queryTimeoutMs: wholeNumber.min(100).max(300_000).default(10_000),
  /** The most rows that a query from a script returns. */
  maxRows: wholeNumber.min(1).max(10_000).default(1000),
}

export const Database = z.discriminatedUnion('kind', [
  z.object({ ...everyDatabase, kind: z.literal('postgres'), params: z.object(networkParams) }),
  z.object({ ...everyDatabase, kind: z.literal('mysql'), params: z.object(networkParams) }),
  z.object({
    ...everyDatabase,
    kind: z.literal('mssql'),
    /** A named instance is found by its name; the port is then not used. */
    params: z.object({ ...networkParams, instanceName: limitedText(0, 128).optional() }),
  }),
  z.object({
    ...everyDatabase,
    kind: z.literal('sqlite'),
    params: z.object({ file: z.string().regex(SQLITE_FILE_RE), autoCreate: z.boolean().default(true) }),
  }),
])
export type Database = z.infer<typeof Database>

/** A named query, whose rows a table widget shows. */
export const DbQuery = z.object({
  id,
  name: displayName,
  description,
  databaseId: id,
  /** One statement; values enter only as named parameters ":name". */
  sql: limitedText(1, 65_536),
  /** Each parameter takes the current value of its tag. */
  params: z
    .array(z.object({ name: ident, tag: tagName }))
    .max(32)
    .default([]),
  maxRows: wholeNumber.min(1).max(10_000).default(500),
  /** How long a result is reused while the parameter values stay the same. */
  refreshMs: wholeNumber.min(1000).max(3_600_000).default(5000),
  timeoutMs: wholeNumber.min(100).max(60_000).default(5000),
})
export type DbQuery = z.infer<typeof DbQuery>

export const DbLogColumn = z.discriminatedUnion('source', [
  z.object({ column: columnName, source: z.literal('timestamp') }),
  z.object({ column: columnName, source: z.literal('station') }),
  z.object({ column: columnName, source: z.literal('value'), tag: tagName }),
  z.object({ column: columnName, source: z.literal('quality'), tag: tagName }),
  z.object({ column: columnName, source: z.literal('tagTimestamp'), tag: tagName }),
  z.object({
    column: columnName,
    source: z.literal('const'),
    value: z.union([limitedText(0, 1024), z.number(), z.boolean()]),
  }),
])
export type DbLogColumn = z.infer<typeof DbLogColumn>

/** When a logger writes a row. */
export const DbLoggerMode = z.discriminatedUnion('type', [
  z.object({ type: z.literal('interval'), ms: wholeNumber.min(1000).max(86_400_000) }),
  z.object({
    type: z.literal('onChange'),
    /** The tags whose changes write a row. Absent or empty for the tags of the "value" columns. */
    tags: z.array(tagName).max(128).optional(),
    minIntervalMs: wholeNumber.min(0).max(3_600_000).default(1000),
  }),
  z.object({
    type: z.literal('trigger'),
    tag: tagName,
    edge: z.enum(['rising', 'change']).default('rising'),
  }),
])
export type DbLoggerMode = z.infer<typeof DbLoggerMode>

/** Writes rows of tag values into a database table. */
export const DbLogger = z.object({
  id,
  name: displayName,
  description,
  enabled: z.boolean().default(true),
  databaseId: id,
  table: tableName,
  columns: z.array(DbLogColumn).min(1).max(128),
  mode: DbLoggerMode,
  /** Rows kept while the database cannot take them; beyond it the oldest are dropped. */
  queueMaxRows: wholeNumber.min(1000).max(5_000_000).default(100_000),
})
export type DbLogger = z.infer<typeof DbLogger>

/** Where the recipes of a type live as rows of a database table. */
export const RecipeStore = z.object({
  databaseId: id,
  table: tableName,
  nameColumn: columnName,
  /** From a recipe field's id to the column of its value. */
  columns: z.record(z.string(), columnName),
})
export type RecipeStore = z.infer<typeof RecipeStore>
