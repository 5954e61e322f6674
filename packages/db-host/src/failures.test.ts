/*
 * Checks how driver errors become the codes on which the host acts. Plain errors with the fields
 * of each driver go through that driver's classifier, while commonCause, cut and toFailure are
 * also called directly. No database is needed, since the classifiers read nothing but fields of
 * the error.
 */
import { expect, test } from 'vitest'
import {
  commonCause,
  cut,
  DbFailure,
  mssqlClassify,
  mysqlClassify,
  pgClassify,
  sqliteClassify,
  toFailure,
} from './failures.ts'

const error = (message: string, fields: object = {}) => Object.assign(new Error(message), fields)
/**
 * The negative errno matters: mysqlClassify takes only positive numbers for the server's own, so
 * this one goes on to commonCause, which knows the code.
 */
const refused = error('connect ECONNREFUSED', { code: 'ECONNREFUSED', errno: -111 })

// Several rows guard the order of the checks. The code 42P01 is decided before the text is
// searched, so a table named "certificate" is no TLS failure. EPIPE has five letters but no digit,
// so it is not read as an SQLSTATE. The number 1969 comes without a code and is found by errno
// alone.
test.each([
  [pgClassify, 'auth', error('password', { code: '28P01' })],
  [pgClassify, 'auth', error('SASL: client password must be a non-empty string')],
  [pgClassify, 'timeout', error('cancelled', { code: '57014' })],
  [pgClassify, 'read_only', error('read-only', { code: '25006' })],
  [pgClassify, 'unavailable', error('shutdown', { code: '57P01' })],
  [pgClassify, 'unavailable', error('connection', { code: '08006' })],
  [pgClassify, 'unavailable', error('write EPIPE', { code: 'EPIPE' })],
  [pgClassify, 'unavailable', error('Client has encountered a connection error and is not queryable')],
  [pgClassify, 'tls', error('The server does not support SSL connections')],
  [pgClassify, 'db_error', error('relation "certificate" does not exist', { code: '42P01' })],
  [mysqlClassify, 'auth', error('denied', { code: 'ER_ACCESS_DENIED_ERROR', errno: 1045, fatal: true })],
  [mysqlClassify, 'read_only', error('', { code: 'ER_CANT_EXECUTE_IN_READ_ONLY_TRANSACTION', errno: 1792 })],
  [mysqlClassify, 'timeout', error('locked', { code: 'ER_LOCK_WAIT_TIMEOUT', errno: 1205 })],
  [mysqlClassify, 'timeout', error('max_statement_time exceeded', { errno: 1969 })],
  [
    mysqlClassify,
    'unavailable',
    error("Can't add new command when connection is in closed state", { fatal: true }),
  ],
  [mysqlClassify, 'unavailable', error('connections', { code: 'ER_USER_LIMIT_REACHED', errno: 1226 })],
  [mysqlClassify, 'unavailable', refused],
  [mysqlClassify, 'tls', error('expired', { code: 'CERT_HAS_EXPIRED', fatal: true })],
  [mysqlClassify, 'db_error', error("Table 'tls' does not exist", { code: 'ER_NO_SUCH_TABLE', errno: 1146 })],
  [mssqlClassify, 'auth', error("Login failed for user 'a'", { code: 'ELOGIN' })],
  [mssqlClassify, 'tls', error('self-signed certificate', { code: 'ESOCKET' })],
  [mssqlClassify, 'timeout', error('late', { code: 'ETIMEOUT', name: 'RequestError' })],
  [mssqlClassify, 'unavailable', error('late', { code: 'ETIMEOUT', name: 'ConnectionError' })],
  [mssqlClassify, 'read_only', error('read-only', { code: 'EREQUEST', number: 3906 })],
  [mssqlClassify, 'db_error', error("Invalid object name 'ssl'", { code: 'EREQUEST', number: 208 })],
  [mssqlClassify, 'unavailable', error('failed', { originalError: refused })],
  [sqliteClassify, 'busy', error('locked', { code: 'SQLITE_BUSY_SNAPSHOT' })],
  [sqliteClassify, 'read_only', error('', { code: 'SQLITE_READONLY_DIRECTORY' })],
  [sqliteClassify, 'unavailable', error('no certificate', { code: 'SQLITE_CORRUPT' })],
  [sqliteClassify, 'db_error', error('no such table: tls', { code: 'SQLITE_ERROR' })],
] as const)('%o gives %s', (classify, code, failure) => {
  expect(classify(failure)).toBe(code)
})

test('a cause is found inside others, and a circle of them has an end', () => {
  // The known code lies two causes deep, within the limit of five.
  const wrapped = error('failed', { cause: error('failed', { cause: refused }) })
  expect(commonCause(wrapped)).toBe('unavailable')
  const circle = error('failed')
  // Neither message says anything, so only the depth limit ends the search: it looks at depths 0
  // to 5 and gives up.
  circle.cause = error('failed', { cause: circle })
  expect(commonCause(circle)).toBeUndefined()
})

test('a message is one line of 300 characters', () => {
  expect(cut(' a\n\t b ')).toBe('a b')
  // The 1000 characters fold to 999 after trimming; 299 of them stay, and the ellipsis makes 300.
  const long = toFailure(new Error('x\n'.repeat(500)), () => 'db_error').message
  expect(long).toHaveLength(300)
  expect(long.endsWith('…')).toBe(true)
  const known = new DbFailure('busy', 'as it is')
  // The same object must come back, or its code "busy" would turn into "db_error".
  expect(toFailure(known, () => 'db_error')).toBe(known)
  // A thrown string has no `message` field, so the value itself becomes the text.
  expect(toFailure('thrown text', () => 'db_error').message).toBe('thrown text')
})
