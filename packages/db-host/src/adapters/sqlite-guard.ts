import { basename, dirname, isAbsolute, normalize } from 'node:path'
import { lex, SQLITE_FILE_RE, SQLITE_PRAGMAS_ALLOWED } from '@zelmora/project-schema'
import { DbFailure } from '../failures.ts'

const SQLITE_DIR = 'databases'

/** Why a path is not that of a project database, or `null`. */
export function sqlitePathProblem(file: unknown): string | null {
  if (typeof file !== 'string' || file === '') return 'No SQLite file'
  if (!isAbsolute(file)) return 'The SQLite path is not absolute'
  if (normalize(file) !== file) return 'The SQLite path is not normalised'
  if (basename(dirname(file)) !== SQLITE_DIR) {
    return "A SQLite file must be in the station's databases folder"
  }
  if (SQLITE_FILE_RE.test(basename(file))) return null
  return 'Not a SQLite file name (letters, digits, _ . -, ending .db, .sqlite or .sqlite3)'
}

/** Why a statement may not run, or `null`: some reach other files, or change the settings of this one. */
export function sqliteStatementProblem(sql: string): string | null {
  // The long texts of loggers need no closer look.
  if (/^(?:insert|select|update|delete)\b/i.test(sql)) return null
  const statement = lex(sql, 'sqlite')
    .code.replace(/^[\s;]+/, '')
    .replace(/^explain\s+(?:query\s+plan\s+)?/i, '')
  const firstWord = /^[a-z_]*/i.exec(statement)![0].toLowerCase()
  if (firstWord === 'attach' || firstWord === 'detach') {
    const word = firstWord.toUpperCase()
    return `${word} is not run here: a SQLite database is one file in the station's databases folder`
  }
  if (firstWord === 'vacuum') {
    return 'VACUUM is not run here: it can write a copy of the database outside the station’s databases folder'
  }
  return firstWord === 'pragma' ? pragmaProblem(statement) : null
}

function pragmaProblem(statement: string): string | null {
  const form = /^pragma\s+(?:([a-z_]+)\s*\.\s*)?([a-z_]+)\s*([(=]?)/i.exec(statement)
  const [, schema = 'main', pragma = '?', sign] = form ?? []
  const name = pragma.toLowerCase()
  if (schema.toLowerCase() === 'main' && sign !== '=' && SQLITE_PRAGMAS_ALLOWED.includes(name)) return null
  return `PRAGMA ${name} is not run here; only these PRAGMAs read the schema: ${SQLITE_PRAGMAS_ALLOWED.join(', ')}`
}

/** The text itself, when it keeps to its own file. */
export function confined(sql: string): string {
  const problem = sqliteStatementProblem(sql)
  if (problem) throw new DbFailure('forbidden', problem)
  return sql
}
