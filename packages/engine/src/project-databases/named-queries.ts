import { ownValue } from '@zelmora/basics'
import type { DbQueryResult, Vqt } from '@zelmora/plugin-api'
import { type DbQuery, type PreparedSql, prepareNamed, type SqlRefusal } from '@zelmora/project-schema'
import { DbCallError } from '../base/errors.ts'
import type { ProjectDatabase } from './project-database.ts'

/** A value for every parameter: the given one, else what its tag holds now. */
export function boundValues(
  { params }: Pick<DbQuery, 'params'>,
  tag: (name: string) => Vqt | undefined,
  given: Record<string, unknown> = {},
): Record<string, unknown> {
  const values = params.map((param) => {
    if (Object.hasOwn(given, param.name)) return [param.name, ownValue(given, param.name)]
    const value = tag(param.tag)
    return [param.name, value && value.q !== 'bad' ? (value.v ?? null) : null]
  })
  return Object.fromEntries(values)
}

export async function runNamed(
  database: ProjectDatabase,
  query: DbQuery,
  values: Record<string, unknown>,
  maxRows: number,
): Promise<DbQueryResult> {
  const process = database.running()
  const { kind, queryTimeoutMs } = database.definition
  const statement = accepted(prepareNamed(query.sql, values, kind))
  return process.query(statement, { maxRows, timeoutMs: Math.min(query.timeoutMs, queryTimeoutMs) })
}

/** A statement that passed its checks; a refusal is thrown. */
export function accepted(prepared: PreparedSql | SqlRefusal): PreparedSql {
  if ('error' in prepared) throw new DbCallError(prepared.error, prepared.message)
  return prepared
}
