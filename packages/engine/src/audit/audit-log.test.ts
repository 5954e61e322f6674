/*
 * Checks the audit trail on a database in memory: how rows are chained by their hashes, how long
 * their texts may get, what happens to rows that the database refuses, and what queries find. Each
 * test starts with an empty trail and a new log, and mostly adds rows through `write`. After that,
 * `verify` shows whether the chain still holds, with the number of rows read and, if it is broken,
 * the id of the row where that shows.
 */
import { hash as digest } from 'node:crypto'
import type Database from 'better-sqlite3'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { TestClock } from '../../test-support/test-clock.ts'
import { clip } from '../base/text.ts'
import { type AuditEntry, AuditLog, GENESIS } from './audit-log.ts'

let db: Database.Database
let audit: AuditLog

beforeEach(() => {
  db = openMemoryDb()
  audit = new AuditLog(db)
})

/**
 * Given fields replace the defaults, even when they are undefined. The test of a refused row
 * relies on that to lose its target.
 */
const write = (fields: Partial<AuditEntry> = {}) =>
  audit.log({ user: 'ann', action: 'tag.write', target: 'Pump', ...fields })

/** Changes the file as somebody with a tool of his own could. */
function tamper(sql: string) {
  // Without IF EXISTS, dropping a trigger that is gone fails, so a test can call this only once.
  db.exec('DROP TRIGGER audit_no_update; DROP TRIGGER audit_no_delete')
  db.exec(sql)
}

test('chains rows from the genesis hash on, also over a restart', () => {
  write({ ts: 1 })
  const stored = audit.lastHash
  new AuditLog(db).log({ ts: 2, user: 'ann', action: 'tag.write', target: 'Pump' })
  // Queries return the newest row first. The second row was written by another log on the same
  // database, so its `prevHash` can only match if that log took the last hash from the table.
  const [second, first] = audit.query()
  expect(first!.prevHash).toBe(GENESIS)
  expect(second!.prevHash).toBe(stored)
  expect(audit.verify()).toEqual({ ok: true, rows: 2 })
})

test('above a number of refusals a minute, one row tells of those of one client', () => {
  const clock = new TestClock()
  audit = new AuditLog(db, 'local', clock.now)
  const refuse = (client: string, times: number) => {
    const entry = { user: 'eve', action: 'auth.login_failed', target: 'eve', comment: 'invalid_pin' }
    for (let time = 0; time < times; time += 1) audit.log(entry, { refusedClient: client })
  }
  // Of these 1000 refusals, 60 get a row each; with the panel's 3 that makes 63. After the minute,
  // one more row stands for the other 940: itself "and 939 more". Later, 62 refusals give 60 rows
  // and leave 2, which `writeRefusals(true)` puts into one row without waiting for the minute,
  // hence 61.
  refuse('flood', 1000)
  refuse('panel', 3)
  audit.writeRefusals()
  expect(audit.query({ limit: 2000 })).toHaveLength(63)
  clock.pass(60_000)
  audit.writeRefusals()
  const [row, ...others] = audit.query({ limit: 2000 })
  expect(others).toHaveLength(63)
  expect(row).toMatchObject({
    user: 'eve',
    comment: 'invalid_pin (and 939 more refusals of this client within a minute)',
  })
  refuse('flood', 62)
  audit.writeRefusals(true)
  expect(audit.query({ limit: 2000 })).toHaveLength(64 + 61)
})

// The times are fixed because they are part of the hash. If one of these values changes, the way
// of hashing has changed, and trails that are already stored would no longer verify. The second
// hash also depends on the first, through the chain.
test('the hash of stored trails never changes', () => {
  write({ ts: 1700000000000, oldValue: 1, newValue: { a: true }, comment: 'x' })
  expect(audit.lastHash).toBe('a90aaac2a74e3f5cf8b7819f22989dfec8d59e47e6c8fae1ece75127a72a8320')
  write({ ts: 1700000000001, meta: { cid: 'c1' } })
  expect(audit.lastHash).toBe('37667c55323d11d8cbbaf2c233c443de588aafc2585668c1d02c2fe100086748')
})

test('returns values as texts and leaves out what a row does not have', () => {
  write({ ts: 5, oldValue: 5, newValue: true, meta: { cid: 'c', outcome: 'ok' } })
  write({ ts: 6, oldValue: 'text', newValue: { a: [1] }, station: 'panel 2' })
  const [second, first] = audit.query()
  expect(first).toMatchObject({ oldValue: '5', newValue: 'true', station: 'local', meta: { cid: 'c' } })
  expect(second).toMatchObject({ oldValue: 'text', newValue: '{"a":[1]}', station: 'panel 2' })
  expect(second).not.toHaveProperty('meta')
  expect(second).not.toHaveProperty('comment')
})

test('keeps the beginning of an endless value', () => {
  const value = 'x'.repeat(20_000)
  audit.log({ user: 'ann', action: 'tag.write', target: 'T', oldValue: value, newValue: { value } })
  const [row] = audit.query()
  expect(row!.oldValue).toBe(`${'x'.repeat(10_000)}…`)
  // That is 10,000 characters and the ellipsis. The object is cut as JSON text, so what is stored
  // no longer parses. The chain holds only if the hash covers the cut text, as the row has nothing
  // else to verify.
  expect(row!.newValue).toHaveLength(10_001)
  expect(audit.verify().ok).toBe(true)
})

test('no text of a row is endless', () => {
  const long = 'x'.repeat(20_000)
  const [name, text] = [`${'x'.repeat(1000)}…`, `${'x'.repeat(10_000)}…`]
  write({ user: long, action: long, target: long, station: long, comment: long, meta: { cid: long } })
  const row = { user: name, action: name, target: name, station: name, comment: text, meta: { cid: name } }
  expect(audit.query()).toMatchObject([row])
  expect(audit.verify().ok).toBe(true)
})

test('long rows of older versions are read in part, and still verify', () => {
  const long = 'é'.repeat(3_000_000)
  const ids = [1, 2, 3]
  let prevHash = GENESIS
  for (const ts of ids) {
    // These rows bypass the log, which would cut their texts. The order of the fields and the
    // separator have to be those that `verify` uses, or the rows would count as broken.
    const hash = digest('sha256', [prevHash, ts, 'ann', 'a', long, '', long, '', long].join('\u001f'))
    db.prepare(
      `INSERT INTO audit (ts, user, action, target, new_value, comment, prev_hash, hash)
       VALUES (?, 'ann', 'a', ?, ?, ?, ?, ?)`,
    ).run(ts, long, long, long, prevHash, hash)
    prevHash = hash
  }
  // Opened after the inserts, so that the next row continues from the last of them. That row is
  // then the newest, and the inserted one with `prevHash` as its hash comes at index 1.
  audit = new AuditLog(db)
  write({ ts: 4 })
  const text = `${'é'.repeat(10_000)}…`
  expect(audit.query()[1]).toMatchObject({
    target: `${'é'.repeat(1000)}…`,
    newValue: text,
    comment: text,
    hash: prevHash,
  })
  expect(audit.verify()).toEqual({ ok: true, rows: 4 })
})

test('a text cut inside an emoji does not break the chain', () => {
  // The emoji takes two UTF-16 units, so the text has 501 and the limit of 500 falls between them.
  // Half an emoji has no form in UTF-8: it would come back from the database as something else
  // than what was hashed.
  const cut = clip(`${'x'.repeat(499)}😀`, 500)
  write({ user: cut, target: cut, comment: cut, newValue: cut, meta: { code: cut }, oldValue: { cut } })
  write({ comment: '😀 stays\u0000as it is' })
  expect(audit.verify()).toEqual({ ok: true, rows: 2 })
  expect(audit.query()[0]!.comment).toBe('😀 stays\u0000as it is')
})

test('a row that the database refuses does not advance the chain', () => {
  write()
  // Had the chain moved on to the hash of the refused row, the next row would point to a row that
  // does not exist.
  expect(() => write({ target: undefined as unknown as string })).toThrow('NOT NULL')
  write()
  expect(audit.verify()).toEqual({ ok: true, rows: 2 })
})

test('rows of what cannot be undone wait until the disk has room again', () => {
  write({ ts: 1 })
  const pages = db.pragma('page_count', { simple: true })
  // The database may not grow beyond its present size, so a comment of 9000 characters finds no
  // room. All three attempts throw, but only the rows of `mayWait` and of `logAll` are kept for
  // later. The row with time 4 is lost, as its caller learns from the exception.
  db.pragma(`max_page_count = ${pages}`)
  const late = { user: 'ann', action: 'tag.write', target: 'Pump', comment: 'x'.repeat(9000) }
  expect(() => audit.log({ ...late, ts: 2 }, { mayWait: true })).toThrow('full')
  expect(() => audit.logAll([{ ...late, ts: 3 }])).toThrow('full')
  expect(() => audit.log({ ...late, ts: 4 })).toThrow('full')
  expect(() => audit.writeWaiting()).toThrow('full')
  db.pragma('max_page_count = 10000')
  expect([audit.writeWaiting(), audit.writeWaiting()]).toMatchObject([{ written: 2 }, { written: 0 }])
  expect(audit.query().map(({ ts }) => ts)).toEqual([3, 2, 1])
  expect(audit.verify()).toEqual({ ok: true, rows: 3 })
})

describe('finds a trail that was changed from outside', () => {
  // `rows` counts the rows read up to the broken one, while `brokenAt` is its id. With row 2
  // deleted, row 3 is the second one read and does not continue from row 1: 2 rows, broken at 3.
  // With row 1 moved to id 11, row 2 comes first and does not start from the genesis hash.
  test.each([
    ["UPDATE audit SET comment = 'never' WHERE id = 2", { rows: 2, brokenAt: 2 }],
    ["UPDATE audit SET prev_hash = '' WHERE id = 1", { rows: 1, brokenAt: 1 }],
    ['DELETE FROM audit WHERE id = 2', { rows: 2, brokenAt: 3 }],
    ['UPDATE audit SET id = id + 10 WHERE id = 1', { rows: 1, brokenAt: 2 }],
  ])('%s', (sql, found) => {
    for (let row = 1; row <= 4; row++) write()
    tamper(sql)
    expect(audit.verify()).toEqual({ ok: false, ...found })
  })
})

test('verifies in slices while rows are written, and finds the same', async ({ onTestFinished }) => {
  // At each look at the clock, the slice has already taken its whole time.
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 1000))
  onTestFinished(() => clock.mockRestore())
  db.transaction(() => {
    for (let row = 1; row <= 4500; row++) write()
  })()
  // Not awaited yet, so that the next row is written while the check is under way. The result has
  // to include it: 4501 rows.
  const check = audit.verifyInSlices()
  write()
  expect(await check).toEqual({ ok: true, rows: 4501 })
  tamper("UPDATE audit SET user = 'eve' WHERE id = 4321")
  expect(await audit.verifyInSlices()).toEqual({ ok: false, rows: 4321, brokenAt: 4321 })
  expect(audit.verify()).toEqual({ ok: false, rows: 4321, brokenAt: 4321 })
})

describe('query', () => {
  beforeEach(() => {
    write({ ts: 10, user: 'ann', action: 'auth.login' })
    write({ ts: 30, user: 'bob', action: 'auth.login_failed' })
    // The clock was set back before this row. The order stays that of the rows.
    write({ ts: 20, user: 'ann', action: 'AUTH.LOGIN' })
    // These newer rows are also of ann, so a query for the early ones has to get past all twenty
    // before it finds a match.
    for (let ts = 100; ts < 120; ts++) write({ ts })
  })

  // Times are expected in the order of the rows, newest first: up to 99, the row of 20 comes
  // before that of 30, as it was written later. In the wildcard case, `_` matches the dot and `%`
  // the underscore of "auth.login_failed".
  test.each([
    ['part of an action in any letter case', { action: 'login' }, [20, 30, 10]],
    ['a wildcard', { action: 'auth_login%fail' }, [30]],
    ['an exact user', { user: 'ann', to: 99 }, [20, 10]],
    ['both ends of the span', { from: 10, to: 20 }, [20, 10]],
    ['a span with few rows', { to: 99, limit: 2 }, [20, 30]],
    ['a span with many rows', { limit: 1, to: 118 }, [118]],
    ['empty filters', { user: '', action: '', limit: 2 }, [119, 118]],
  ])('%s', (_name, query, times) => {
    expect(audit.query(query).map((row) => row.ts)).toEqual(times)
  })
})

test('rows that are written together come whole or not at all, and the chain goes on', () => {
  const ack = (target: string) => ({ user: 'eva', action: 'alarm.ack', target })
  const unknownUser = { ...ack('C'), user: undefined as unknown as string }
  // The third row has no user and is refused, which also takes back A and B. D then has to start
  // the chain, or `verify` would fail at the first row.
  expect(() => audit.logAll([ack('A'), ack('B'), unknownUser])).toThrow('NOT NULL')
  audit.logAll([ack('D'), ack('E')])
  expect(audit.query().map(({ target }) => target)).toEqual(['E', 'D'])
  expect(audit.verify()).toEqual({ ok: true, rows: 2 })
})
