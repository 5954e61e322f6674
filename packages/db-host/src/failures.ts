import type { DbErrorCode } from '@zelmora/project-schema'

const MESSAGE_MAX = 300

/** Folds any text to one line of a bearable length. */
export function cut(text: unknown): string {
  const line = String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
  return line.length > MESSAGE_MAX ? `${line.slice(0, MESSAGE_MAX - 1)}…` : line
}

/** A failed call: the code decides what happens next, the message is for engineers. */
export class DbFailure extends Error {
  readonly code: DbErrorCode

  constructor(code: DbErrorCode, message: unknown) {
    super(cut(message))
    this.code = code
  }
}

type Classify = (error: unknown) => DbErrorCode

export function toFailure(error: unknown, classify: Classify): DbFailure {
  if (error instanceof DbFailure) return error
  return new DbFailure(classify(error), partsOf(error).message || error)
}

/** Whether a failure with this code leaves the connection useless for all other calls. */
export function isLost(code: DbErrorCode): boolean {
  return code === 'unavailable' || code === 'tls' || code === 'auth'
}

/** How PostgreSQL, MySQL, SQL Server and SQLite call a row whose unique key another row has. */
const KEY_TAKEN: ReadonlySet<string | number> = new Set([
  '23505',
  1062,
  2601,
  2627,
  'SQLITE_CONSTRAINT_PRIMARYKEY',
  'SQLITE_CONSTRAINT_ROWID',
  'SQLITE_CONSTRAINT_UNIQUE',
])

export function isKeyTaken(error: unknown): boolean {
  const { code, errno, number } = partsOf(error)
  return KEY_TAKEN.has(code) || KEY_TAKEN.has(errno) || KEY_TAKEN.has(number)
}

/**
 * Whether a connection may serve others after such a failure. After a failover, the old server takes no writes for good,
 * while a new connection reaches the one that does.
 */
export function isUsable(code: DbErrorCode): boolean {
  return !isLost(code) && code !== 'read_only'
}

interface ErrorParts {
  code: string
  message: string
  /** The server's own number of the error is called `errno` by MySQL's driver, and `number` by that of SQL Server. */
  errno: number
  number: number
  /** MySQL's driver sets it where the error has ended the connection. */
  fatal: boolean
  cause: unknown
  originalError: unknown
}

function partsOf(error: unknown): ErrorParts {
  const given = (typeof error === 'object' && error !== null ? error : {}) as Record<string, unknown>
  return {
    code: typeof given.code === 'string' ? given.code : '',
    message: typeof given.message === 'string' ? given.message : '',
    errno: typeof given.errno === 'number' ? given.errno : 0,
    number: typeof given.number === 'number' ? given.number : 0,
    fatal: given.fatal === true,
    cause: given.cause,
    originalError: given.originalError,
  }
}

const NET = new Set([
  'ECONNREFUSED',
  'ETIMEDOUT',
  'ENOTFOUND',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ECONNRESET',
  'EAI_AGAIN',
  'EPIPE',
  'ECONNABORTED',
])
const NET_TEXT = /\b(?:ECONNREFUSED|ETIMEDOUT|ENOTFOUND|EHOSTUNREACH|ECONNRESET|EAI_AGAIN)\b/

const TLS_CODES = new Set([
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'UNABLE_TO_GET_ISSUER_CERT',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'CERT_HAS_EXPIRED',
  'CERT_NOT_YET_VALID',
  'ERR_TLS_CERT_ALTNAME_INVALID',
  'ERR_SSL_WRONG_VERSION_NUMBER',
  'EPROTO',
  'HANDSHAKE_NO_SSL_SUPPORT',
  'EENCRYPT',
])
const TLS_TEXT =
  /\b(?:ssl|tls|certificate|self[- ]signed|handshake)\b|does not support (?:ssl|secure|encryption)/i

const LONGEST_CAUSE_CHAIN = 5

/**
 * The causes that lie between a driver and its server. Errors that the server itself reported must not come here: their
 * text may name a table "certificate".
 */
export function commonCause(error: unknown, depth = 0): 'tls' | 'unavailable' | undefined {
  const { cause, code, message } = partsOf(error)
  if (TLS_CODES.has(code) || /^ERR_(?:SSL|TLS)_/.test(code)) return 'tls'
  if (NET.has(code)) return 'unavailable'
  if (TLS_TEXT.test(message)) return 'tls'
  if (NET_TEXT.test(message)) return 'unavailable'
  return cause && depth < LONGEST_CAUSE_CHAIN ? commonCause(cause, depth + 1) : undefined
}

/** Five characters with a digit among them, unlike the system's "EPIPE". */
const SQLSTATE = /^(?=.*\d)[\dA-Z]{5}$/

export function pgClassify(error: unknown): DbErrorCode {
  const { code, message } = partsOf(error)
  if (SQLSTATE.test(code)) {
    if (code.startsWith('28')) return 'auth'
    if (code === '57014') return 'timeout'
    if (code === '25006') return 'read_only'
    // Connection failures, a server that starts or stops, and too many connections.
    return /^(?:08|57P|53300)/.test(code) ? 'unavailable' : 'db_error'
  }
  // The server asks for a password and none is stored.
  if (message.startsWith('SASL')) return 'auth'
  const cause = commonCause(error)
  if (cause) return cause
  const lost = /timeout expired|connection timeout|connection terminated|connection error/i
  return lost.test(message) ? 'unavailable' : 'db_error'
}

const MYSQL_CODES = new Map<string | number, DbErrorCode>([
  ['ER_ACCESS_DENIED_ERROR', 'auth'],
  ['ER_DBACCESS_DENIED_ERROR', 'auth'],
  ['ER_NOT_SUPPORTED_AUTH_MODE', 'auth'],
  ['ER_ACCESS_DENIED_NO_PASSWORD_ERROR', 'auth'],
  ['ER_CANT_EXECUTE_IN_READ_ONLY_TRANSACTION', 'read_only'],
  ['ER_OPTION_PREVENTS_STATEMENT', 'read_only'],
  ['PROTOCOL_SEQUENCE_TIMEOUT', 'timeout'],
  ['ER_QUERY_TIMEOUT', 'timeout'],
  ['ER_STATEMENT_TIMEOUT', 'timeout'],
  ['ER_LOCK_WAIT_TIMEOUT', 'timeout'],
  // The driver has no names for these two time-outs, of MariaDB and of MySQL.
  [1969, 'timeout'],
  [3024, 'timeout'],
  ['HANDSHAKE_NO_SSL_SUPPORT', 'tls'],
  ['HANDSHAKE_SSL_ERROR', 'tls'],
  ['PROTOCOL_CONNECTION_LOST', 'unavailable'],
  ['ER_CON_COUNT_ERROR', 'unavailable'],
  ['ER_TOO_MANY_USER_CONNECTIONS', 'unavailable'],
  ['ER_USER_LIMIT_REACHED', 'unavailable'],
  ['POOL_CLOSED', 'unavailable'],
  ['ER_SERVER_SHUTDOWN', 'unavailable'],
])

export function mysqlClassify(error: unknown): DbErrorCode {
  const { code, errno, fatal } = partsOf(error)
  const known = MYSQL_CODES.get(code) ?? MYSQL_CODES.get(errno)
  if (known) return known
  if (errno > 0) return 'db_error'
  return commonCause(error) ?? (fatal ? 'unavailable' : 'db_error')
}

const MSSQL_READ_ONLY_DATABASE = 3906
const MSSQL_CONNECTION = new Set(['ESOCKET', 'EINSTLOOKUP', 'ECONNCLOSED', 'ENOTOPEN', 'ENOCONN'])

export function mssqlClassify(error: unknown): DbErrorCode {
  const { code, message, number, originalError } = partsOf(error)
  const aboutTls = /certificate|ssl|tls|encrypt/i.test(message)
  if (code === 'ELOGIN') return aboutTls ? 'tls' : 'auth'
  if (code === 'EENCRYPT') return 'tls'
  if (code === 'ETIMEOUT' || code === 'ECANCEL') {
    return error instanceof Error && error.name === 'ConnectionError' ? 'unavailable' : 'timeout'
  }
  if (MSSQL_CONNECTION.has(code)) return aboutTls ? 'tls' : 'unavailable'
  if (number === MSSQL_READ_ONLY_DATABASE) return 'read_only'
  if (number > 0) return 'db_error'
  if (/server does not support encryption|requires encryption/i.test(message)) return 'tls'
  return commonCause(error) ?? commonCause(originalError) ?? 'db_error'
}

export function sqliteClassify(error: unknown): DbErrorCode {
  const { code } = partsOf(error)
  // Longer names, such as SQLITE_BUSY_SNAPSHOT, are kinds of the same failure.
  if (code.startsWith('SQLITE_READONLY')) return 'read_only'
  if (/^SQLITE_(?:BUSY|LOCKED)/.test(code)) return 'busy'
  return /^SQLITE_(?:CANTOPEN|NOTADB|CORRUPT)/.test(code) ? 'unavailable' : 'db_error'
}
