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

/** Writes files on the server or runs its programs, which a transaction that only reads allows. */
const PG_ESCAPE = /^[\s;]*(copy)\b/i

/** The same, and what stops or changes the server itself. */
const MYSQL_ESCAPE =
  /^[\s;]*(shutdown|kill|purge|reset|flush|change|start|stop|execute|set\s+(?:global|persist|@@global))\b|\binto\s+(outfile|dumpfile)\b/i

/** Why PostgreSQL may not run a text as a query, though its transaction would allow it, or `null`. */
export function pgReadOnlyProblem(sql: string): string | null {
  return problem(PG_ESCAPE.exec(lex(sql, 'postgres').code))
}

/** The same for MySQL, which runs what stands in comments that begin with "!". */
export function mysqlReadOnlyProblem(sql: string): string | null {
  return problem(MYSQL_ESCAPE.exec(lex(sql.replace(/\/\*M?!\d*/g, ' '), 'mysql').code))
}

function problem(found: RegExpExecArray | null): string | null {
  const word = found && (found[1] ?? found[2])
  return word ? `A read-only query cannot contain ${word.replace(/\s+/g, ' ').toUpperCase()}` : null
}
