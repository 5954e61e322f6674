import { lex, mssqlWriteWord, sqlStatementCount } from '@zelmora/project-schema'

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
 * Statements that write in spite of a read-only transaction: to files, by programs of the server, or in blocks of code.
 */
const PG_STATEMENT = /^[\s;]*(copy|do|load)\b/i

/** Functions that write in spite of a read-only transaction, called as "name(value)" or as "(value).name". */
const PG_FUNCTION = new RegExp(
  `\\b(${[
    // Large objects, which older servers do not protect, and files of the server.
    'lo_(?:creat|create|export|from_bytea|import|put|truncate|truncate64|unlink)',
    'lowrite',
    'pg_file_(?:rename|sync|unlink|write)',
    // Functions that run a text as a statement: a text that is put together from parts hides the names above.
    'query_to_xml\\w*',
    'ts_(?:rewrite|stat)',
    'crosstab\\w*',
    'connectby',
    'xpath_table',
    'dblink\\w*',
    // The server itself, its other clients and its log of changes.
    'pg_(?:cancel|terminate)_backend',
    'pg_(?:reload_conf|rotate_logfile\\w*|promote|import_system_collations|stat_reset\\w*)',
    'pg_(?:backup_start|backup_stop|start_backup|stop_backup|switch_wal|wal_replay_pause|wal_replay_resume)',
    'pg_(?:create_restore_point|logical_emit_message|logical_slot_get\\w*|replication_slot_advance)',
    'pg_(?:copy|create|drop)_\\w*replication_slot',
    'pg_replication_origin_(?:advance|create|drop)',
  ].join('|')})\\b(?:"?\\s*\\(|(?<=(?:[)\\]]|\\$\\d+)\\s*\\.\\s*"?\\w+))`,
  'i',
)
const PG_TEXT = /'(?:[^'\\]|'')*'|\$\$(?:(?!\$\$)[\s\S])*\$\$/.source
const PG_PIVOT_TEXTS = new RegExp(`^\\s*\\(\\s*(${PG_TEXT})(?:\\s*,\\s*(${PG_TEXT}))?\\s*\\)`)
/** A name that is written with the numbers of its letters. */
const PG_ESCAPED_NAME = /\b(u&)"/i

/**
 * Statements that write in spite of a read-only session, that stop or change the server, or that let a session write
 * again.
 */
const MYSQL_ESCAPE =
  /^[\s;]*(?:\w*\s*:)?\s*(begin|case|for|if|loop|repeat|while|shutdown|kill|purge|reset|flush|change|start|stop|execute)\b|^[\s;]*(set\s+statement)\b|^[\s;]*set\b.*?\b(global|persist(?:_only)?)\b|\binto\s+(outfile|dumpfile)\b/is

/** Why PostgreSQL may not run a text as a query, though its transaction would allow it, or `null`. */
export function pgReadOnlyProblem(sql: string): string | null {
  const code = lex(sql, 'postgres', { keepNames: true }).code.replace(
    /\bcrosstab\d?(?=\s*\()/gi,
    (name, at: number) => (isReadingPivot(sql.slice(at + name.length)) ? '' : name),
  )
  return problem(PG_STATEMENT.exec(code) ?? PG_FUNCTION.exec(code) ?? PG_ESCAPED_NAME.exec(code))
}

/**
 * Reports turn rows into columns with "crosstab", which takes statements as texts. Texts that are written out in full
 * are judged like the query.
 */
function isReadingPivot(call: string): boolean {
  const texts = PG_PIVOT_TEXTS.exec(call)?.slice(1).filter(Boolean) ?? []
  const statements = texts.map((text) =>
    text.startsWith('$') ? text.slice(2, -2) : text.slice(1, -1).replaceAll("''", "'"),
  )
  const reads = (statement: string) =>
    sqlStatementCount(statement, 'postgres') === 1 && !pgReadOnlyProblem(statement)
  return statements.length > 0 && statements.every(reads)
}

/** Why MySQL may not run a text as a query, or `null`. MySQL runs what stands in comments that begin with "!". */
export function mysqlReadOnlyProblem(sql: string): string | null {
  return problem(MYSQL_ESCAPE.exec(lex(sql.replace(/\/\*M?!\d*/g, ' '), 'mysql').code))
}

function problem(found: RegExpExecArray | null): string | null {
  const word = found?.slice(1).find(Boolean)
  return word ? `A read-only query cannot contain ${word.toUpperCase().replace(/\s+/g, ' ')}` : null
}
