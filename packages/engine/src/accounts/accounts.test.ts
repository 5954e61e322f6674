/*
 * Checks what taking over a package does to accounts, roles and the audit trail. Before a test,
 * the database, the trail and the `Auth` under test are made anew, so that no rows carry over.
 * Tests deploy through `sync` and then look at the returned changes, at the audit rows in the
 * order of writing, or at the `users` table itself. States that no deploy sets, such as a lock or
 * a disabled account, are put there with SQL.
 */
import type { PackageCredentials, Role, SeedUser } from '@zelmora/project-schema'
import type Database from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { AuditLog } from '../audit/audit-log.ts'
import { Auth } from './accounts.ts'

let db: Database.Database
let audit: AuditLog
let auth: Auth

beforeEach(() => {
  db = openMemoryDb()
  audit = new AuditLog(db)
  auth = new Auth(db, audit)
  auth.setRoles([])
})

/**
 * Leaving out `secrets` deploys accounts without password and PIN, so a second call that omits
 * them takes away the secrets an account had.
 */
const sync = (users: SeedUser[], secrets: PackageCredentials['users'] = {}) =>
  auth.syncAccounts(users, { format: 'zmcredentials', v: 1, users: secrets }, 'eng')
const auditRows = () =>
  audit
    .query()
    .reverse()
    .map((row) => [row.action, row.target, row.oldValue, row.newValue, row.comment])

test('takes over a package, and the same package again changes nothing', () => {
  // `constructor` comes twice, and its first entry wins: role `op`, not `admin`. It has no
  // credentials, and a plain property lookup would find the one inherited from the object
  // prototype. `x` breaks the rule for user names.
  const users: SeedUser[] = [
    { username: 'constructor', displayName: 'Con', roles: ['op'] },
    { username: 'bob', roles: [] },
    { username: 'constructor', roles: ['admin'] },
    { username: 'x', roles: [] },
  ]
  const secrets = { bob: { password: 'hash-b', pin: 'hash-p' } }
  expect(sync(users, secrets)).toMatchObject({ created: ['constructor', 'bob'], skipped: ['x'] })
  expect(auth.listUsers()).toEqual([
    { username: 'bob', displayName: 'bob', roles: [], lockedUntil: 0, password: true, pin: true },
    {
      username: 'constructor',
      displayName: 'Con',
      roles: ['op'],
      lockedUntil: 0,
      password: false,
      pin: false,
    },
  ])
  const none = '{"created":0,"updated":0,"removed":0}'
  const skipped = 'skipped invalid user names: x'
  expect(auditRows()).toEqual([
    [
      'user.sync_create',
      'constructor',
      undefined,
      '{"roles":["op"],"password":"none","pin":"none"}',
      undefined,
    ],
    ['user.sync_create', 'bob', undefined, '{"roles":[],"password":"set","pin":"set"}', undefined],
    ['users.sync', 'users', undefined, '{"created":2,"updated":0,"removed":0}', skipped],
  ])

  sync(users, secrets)
  // The first run wrote three rows, so the slice leaves those of the second: a single summary with
  // zero counts.
  expect(auditRows().slice(3)).toEqual([['users.sync', 'users', undefined, none, skipped]])
})

test('accounts that stay as they are need no room on the disk', () => {
  sync([{ username: 'ann', roles: [] }])
  // From here SQLite refuses writes, as a full disk would. The unchanged package still gets its
  // answer, while the empty one has to delete `ann` and throws.
  db.pragma('query_only = ON')
  expect(sync([{ username: 'ann', roles: [] }])).toMatchObject({ created: [], updated: [], removed: [] })
  expect(() => sync([])).toThrow('readonly')
})

test('tells which changes end a sign-in, and lifts a lock with a new secret', () => {
  const before = ['roles', 'pass', 'pin', 'name', 'gone'].map((username) => ({ username, roles: ['a', 'b'] }))
  sync(before, { pass: { password: 'old' }, pin: { pin: 'old' } })
  // All rows get the same lock and counters, so that the table afterwards shows which change
  // clears which.
  db.exec('UPDATE users SET locked_until = 99, failed = 3, pin_failed = 2, pin_level = 1')
  // Roles are compared as sorted lists: `b, a` equals `a, b`, so `pass` has no role change, but
  // `a, a` differs from it. `pin` loses its PIN because the second package gives it none.
  const changes = sync(
    [
      { username: 'roles', roles: ['a', 'a'] },
      { username: 'pass', roles: ['b', 'a'] },
      { username: 'pin', roles: ['a', 'b'] },
      { username: 'name', displayName: 'New', roles: ['a', 'b'] },
    ],
    { pass: { password: 'new' } },
  )
  expect(changes).toEqual({
    created: [],
    updated: ['roles', 'pass', 'pin', 'name'],
    removed: ['gone'],
    credentialChanged: ['pass', 'pin'],
    rolesChanged: ['roles'],
    skipped: [],
  })
  // A new password clears `failed` but keeps the PIN counters, and a changed PIN does the reverse.
  // Either one lifts the shared lock.
  expect(
    db.prepare('SELECT username, locked_until, failed, pin_failed, pin_level FROM users').raw().all(),
  ).toEqual([
    ['roles', 99, 3, 2, 1],
    ['pass', 0, 0, 2, 1],
    ['pin', 0, 3, 0, 0],
    ['name', 99, 3, 2, 1],
  ])
  expect(auditRows()).toContainEqual([
    'user.sync_update',
    'pass',
    '{"roles":["a","b"],"password":"set","pin":"none"}',
    '{"roles":["b","a"],"password":"set","pin":"none","changed":["password"]}',
    undefined,
  ])
})

test('a disabled account that the package lists works again', () => {
  sync([{ username: 'ann', roles: [] }])
  db.exec('UPDATE users SET disabled = 1')
  // Nothing else differs here, so the disabled flag alone makes this an update.
  expect(sync([{ username: 'ann', roles: [] }]).updated).toEqual(['ann'])
  expect(db.prepare('SELECT disabled FROM users').pluck().get()).toBe(0)
})

test('a failing take-over changes no account and writes no row', () => {
  sync([{ username: 'ann', roles: [] }])
  // `ann` is updated before the insert of `bob` fails, so her empty roles below show that the
  // finished update was undone too.
  db.exec("CREATE TRIGGER full BEFORE INSERT ON users BEGIN SELECT RAISE(ABORT, 'disk full'); END")
  const rows = auditRows().length
  expect(() =>
    sync([
      { username: 'ann', roles: ['admin'] },
      { username: 'bob', roles: [] },
    ]),
  ).toThrow('disk full')
  expect(auth.listUsers()).toMatchObject([{ username: 'ann', roles: [] }])
  expect(auditRows()).toHaveLength(rows)
})

test('roles grant their permissions and areas together; "admin" is built in until a project has its own', () => {
  const operator: Role = { id: 'op', name: 'Operator', permissions: ['view', 'ack'], areas: ['Hall'] }
  // The id `toString` and the unknown id `constructor` would both find something inherited if
  // roles were kept in a plain object.
  const viewer: Role = { id: 'toString', name: 'Viewer', permissions: ['view'], areas: ['Hall', 'Yard'] }
  auth.setRoles([operator, viewer])
  expect(auth.listRoles().map((role) => role.id)).toEqual(['op', 'toString', 'admin'])
  expect(auth.permissionsFor(['op', 'toString', 'constructor'])).toEqual(['view', 'ack'])
  expect(auth.areasFor(['toString', 'op'])).toEqual(['Hall', 'Yard'])
  expect(auth.areasFor(['admin'])).toEqual(['*'])
  auth.setRoles([{ ...operator, id: 'admin' }])
  expect(auth.permissionsFor(['admin'])).toEqual(['view', 'ack'])
})
