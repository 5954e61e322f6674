/** Whole words that make a read-only query on SQL Server a write, in any letter case. */
const MSSQL_WRITE_WORDS: readonly string[] = [
  'insert',
  'update',
  'delete',
  'merge',
  'into',
  'exec',
  'execute',
  'drop',
  'alter',
  'create',
  'truncate',
  'grant',
  'revoke',
  'deny',
  'backup',
  'restore',
  'dbcc',
  'kill',
  'shutdown',
  'reconfigure',
  'bulk',
  'openrowset',
  'opendatasource',
  'openquery',
  'sp_executesql',
  'writetext',
  'updatetext',
  'setuser',
  'use',
  'set',
  'checkpoint',
  'dump',
  'load',
  'begin',
  'commit',
  'rollback',
  'save',
]

/** Extended procedures, and statements whose first word alone is an ordinary name. */
const MSSQL_WRITE_PHRASES = [
  /xp_\w*/,
  /(?:enable|disable)\s+trigger\b/,
  /receive\s+(?:top\s*\(|\*|[\w@[\]]+\s*(?:,|from\b))/,
  /send\s+on\s+conversation\b/,
]

/**
 * Finds a write word. It may directly follow a number: SQL Server reads "1DELETE" as 1 and DELETE. The look behind
 * stands last, so that it runs only where a word was found.
 */
const MSSQL_WRITE = new RegExp(
  `(?=((?:${MSSQL_WRITE_WORDS.join('|')})\\b|${MSSQL_WRITE_PHRASES.map((phrase) => phrase.source).join('|')}))` +
    '(?<=(?<!\\w)(?:0x[\\da-f]*|\\d+(?:e\\d*)?)?)',
  'i',
)

/**
 * The first write word in a SQL Server text, in capitals; of a phrase its first word. `code` comes from `lex`, without
 * comments and quoted text.
 */
export function mssqlWriteWord(code: string): string | null {
  const found = MSSQL_WRITE.exec(code)?.[1]
  return found ? /^\w+/.exec(found)![0].toUpperCase() : null
}

/** The PRAGMAs that only read the schema or check the file. */
export const SQLITE_PRAGMAS_ALLOWED: readonly string[] = [
  'table_info',
  'table_xinfo',
  'table_list',
  'index_list',
  'index_info',
  'index_xinfo',
  'foreign_key_list',
  'foreign_key_check',
  'integrity_check',
  'quick_check',
]
