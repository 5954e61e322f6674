import { messageOf } from '@zelmora/basics'
import { DB_ERROR_CODES, type DbErrorCode } from '@zelmora/project-schema'
import { DbCallError } from '../base/errors.ts'
import { clip } from '../base/text.ts'

/** What is told of any failure of a database call: a known code, and a message of a bearable length. */
export function failureOf(error: unknown): { code: DbErrorCode; message: string } {
  const known = error instanceof DbCallError && DB_ERROR_CODES.includes(error.code)
  return { code: known ? error.code : 'db_error', message: clip(messageOf(error), 300) }
}

/** What everybody may read of a cause, "<code>: <message>". */
export function codeOf(cause: string): string {
  return /^\s*([a-z_]+)\s*:/.exec(cause)?.[1] ?? 'db_error'
}
