import type { DbKind } from '../records/databases.ts'
import { lex, type SqlToken, sqlStatementCount } from './lexer.ts'

/** UTF-16 units of one SQL text. */
const SQL_MAX_CHARS = 65_536
/** Marks of a query, or values of a script statement. */
const SQL_MAX_PARAMS = 100
/** UTF-16 units of one text parameter. */
const SQL_PARAM_MAX_CHARS = 65_536

/** What a database call may report to a client. */
export const DB_ERROR_CODES = [
  'not_found',
  'disabled',
  'read_only',
  'forbidden',
  'session_ended',
  'preview_unavailable',
  'timeout',
  'too_large',
  'param_count',
  'param_type',
  'multi_statement',
  'sql_too_long',
  'busy',
  'unavailable',
  'tls',
  'auth',
  'db_error',
] as const
export type DbErrorCode = (typeof DB_ERROR_CODES)[number]

export type SqlValue = string | number | boolean | null

export interface PreparedSql {
  text: string
  values: SqlValue[]
}

export interface SqlRefusal {
  error: DbErrorCode
  message: string
}

/** Placeholder `n` of a statement, counting from 1, as the database's driver wants it. */
export function sqlPlaceholder(kind: DbKind, n: number): string {
  if (kind === 'postgres') return `$${n}`
  if (kind === 'mssql') return `@zmp${n}`
  return '?'
}

/** Why a value cannot be a parameter, or `null`. `index` counts from 0. */
function sqlParamProblem(value: unknown, index: number): string | null {
  const name = `Parameter ${index + 1}`
  if (value === null || typeof value === 'boolean') return null
  if (typeof value === 'number') return Number.isFinite(value) ? null : `${name} is not a finite number`
  if (typeof value === 'string') {
    return value.length <= SQL_PARAM_MAX_CHARS
      ? null
      : `${name} has more than ${SQL_PARAM_MAX_CHARS} characters`
  }
  const what = Array.isArray(value) ? 'an array' : typeof value
  return `${name} is ${what}; use text, a number, true/false or null`
}

/** Why a text is not one statement of a bearable length, or `null`. */
function checkText(sql: unknown, kind: DbKind): SqlRefusal | null {
  if (typeof sql !== 'string') return refusal('param_type', 'The SQL must be text')
  if (sql.length > SQL_MAX_CHARS) {
    return refusal('sql_too_long', `The SQL has more than ${SQL_MAX_CHARS} characters`)
  }
  if (sqlStatementCount(sql, kind) === 0) return refusal('db_error', 'The SQL is empty')
  return severalStatements(sql, kind)
}

/** A script's statement: "?" marks and a list of values. */
export function preparePositional(sql: unknown, params: unknown, kind: DbKind): PreparedSql | SqlRefusal {
  const textProblem = checkText(sql, kind)
  if (textProblem) return textProblem
  if (!Array.isArray(params)) return refusal('param_type', 'Parameters must be an array')
  if (params.length > SQL_MAX_PARAMS) return refusal('param_count', `At most ${SQL_MAX_PARAMS} parameters`)
  for (let index = 0; index < params.length; index += 1) {
    const problem = sqlParamProblem(params[index], index)
    if (problem) return refusal('param_type', problem)
  }
  const marks = lex(sql as string, kind).tokens.filter((token) => token.type === 'positional')
  if (marks.length !== params.length) {
    return refusal(
      'param_count',
      `The SQL has ${marks.length} ? placeholder(s) but ${params.length} parameter(s) were given`,
    )
  }
  return rewrite(sql as string, marks, params, kind)
}

/** A project's query: ":name" marks, each used mark with a value of its own. */
export function prepareNamed(
  sql: unknown,
  values: Readonly<Record<string, unknown>>,
  kind: DbKind,
): PreparedSql | SqlRefusal {
  const textProblem = checkText(sql, kind)
  if (textProblem) return textProblem
  const { tokens } = lex(sql as string, kind)
  if (tokens.some((token) => token.type === 'positional')) {
    return refusal('param_count', 'A query uses :name parameters; a ? placeholder has no value here')
  }
  const marks = tokens.filter((token) => token.type === 'named')
  if (marks.length > SQL_MAX_PARAMS) return refusal('param_count', `At most ${SQL_MAX_PARAMS} parameters`)
  const output: SqlValue[] = []
  for (const { name } of marks) {
    if (!Object.hasOwn(values, name)) return refusal('param_count', `No value for :${name}`)
    const value = values[name]
    const problem = sqlParamProblem(value, output.length)
    if (problem) return refusal('param_type', `:${name}: ${problem}`)
    output.push(value as SqlValue)
  }
  return rewrite(sql as string, marks, output, kind)
}

function rewrite(
  sql: string,
  marks: readonly SqlToken[],
  values: SqlValue[],
  kind: DbKind,
): PreparedSql | SqlRefusal {
  let text = ''
  let copied = 0
  marks.forEach((mark, index) => {
    text += sql.slice(copied, mark.at) + sqlPlaceholder(kind, index + 1)
    copied = mark.type === 'named' ? mark.end : mark.at + 1
  })
  text += sql.slice(copied)
  // A placeholder may join the word before it ("a?$$" becomes "a$1$$"), which turns quoted text into code. So the
  // statements are counted again.
  return severalStatements(text, kind) ?? { text, values }
}

function severalStatements(sql: string, kind: DbKind): SqlRefusal | null {
  const count = sqlStatementCount(sql, kind)
  if (count <= 1) return null
  return refusal('multi_statement', `One statement per call (found ${count}); use db.batch for several`)
}

function refusal(error: DbErrorCode, message: string): SqlRefusal {
  return { error, message }
}
