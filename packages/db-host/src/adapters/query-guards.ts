import { lex, mssqlWriteWord } from '@zelmora/project-schema'

/** SQL Server has no transaction that only reads: why a text may not run as a query, or `null`. */
export function mssqlReadOnlyProblem(sql: string): string | null {
  const { code } = lex(sql, 'mssql')
  const firstWord = /^[\s;(]*([a-z_]*)/i.exec(code)?.[1]
  if (!/^(?:select|with)$/i.test(firstWord ?? '')) {
    return 'A read-only query on SQL Server starts with SELECT or WITH'
  }
  const word = mssqlWriteWord(code)
  return word ? `A read-only query on SQL Server cannot contain ${word}` : null
}

/**
 * What a transaction that only reads allows all the same: files and programs of the server, blocks of code that reach
 * them, and large objects, which older servers do not protect.
 */
const PG_ESCAPE = /^[\s;]*(copy|do)\b|\b(lo_(?:creat|create|from_bytes|import|put|unlink)|lowrite)\b/i

/** The same, what stops or changes the server itself, and blocks of code and settings that let the session write again. */
const MYSQL_ESCAPE =
  /^[\s;]*(?:\w*\s*:)?\s*(begin|case|for|if|loop|repeat|while|shutdown|kill|purge|reset|flush|change|start|stop|execute)\b|^[\s;]*set\b.*?\b(global|persist(?:_only)?)\b|\binto\s+(outfile|dumpfile)\b|\b((?:tx|transaction)_read_only)\s*:?=/is

/** Why PostgreSQL may not run a text as a query, though its transaction would allow it, or `null`. */
export function pgReadOnlyProblem(sql: string): string | null {
  return problem(PG_ESCAPE.exec(lex(sql, 'postgres').code))
}

/** The same for MySQL, which runs what stands in comments that begin with "!". */
export function mysqlReadOnlyProblem(sql: string): string | null {
  return problem(MYSQL_ESCAPE.exec(lex(sql.replace(/\/\*M?!\d*/g, ' '), 'mysql').code))
}

function problem(found: RegExpExecArray | null): string | null {
  const word = found?.slice(1).find(Boolean)
  return word ? `A read-only query cannot contain ${word.toUpperCase()}` : null
}
