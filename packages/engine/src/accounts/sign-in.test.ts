/*
 * Drives sign-ins through `Auth` with a clock and a hasher under the tests' control, and checks
 * answers, locks and audit rows. Before a test, the database, clock and counters are reset and two
 * accounts deployed: `ann` with password and PIN, `bob` with neither. Time stands still until a
 * test moves `now`. When `held` is an array, checks park there until the test calls them, which
 * lets a deploy or further attempts happen in the middle of one. `password` and `pin` turn success
 * and refusal alike into a text to compare.
 */
import type { PackageCredentials } from '@zelmora/project-schema'
import type Database from 'better-sqlite3'
import { beforeEach, describe, expect, test } from 'vitest'
import { openMemoryDb } from '../../test-support/memory-db.ts'
import { AuditLog } from '../audit/audit-log.ts'
import { Auth } from './accounts.ts'
import { argon2Hasher, PASSWORD_NOT_SET } from './sign-in.ts'

/**
 * A fixed start, because refusals spell out the end of a lock: five minutes later reads
 * `12:05:00.000Z`.
 */
const START = Date.parse('2024-05-01T12:00:00.000Z')
const MINUTE = 60_000

let db: Database.Database
let audit: AuditLog
let auth: Auth
let now: number
/** Checks that wait to be let through, when a test holds them back. */
let held: (() => void)[] | undefined
/**
 * Counts calls of `verify` but not of `hash`, which is what an attempt without a stored hash runs
 * instead. Zero therefore means that no secret was compared.
 */
let checks: number

/** Hashes are the secret behind "hash of ", so that checks are instant and can be held back. */
const hasher = {
  hash: async (secret: string) => `hash of ${secret}`,
  verify: async (stored: string, secret: string) => {
    checks++
    if (held) await new Promise<void>((letThrough) => held!.push(letThrough))
    return stored === `hash of ${secret}`
  },
}

/**
 * `users` becomes the whole set of accounts: whoever is not in it is removed. A secret left out
 * here is missing from the credentials too, so the account ends up without it.
 */
function deploy(users: Record<string, { password?: string; pin?: string }>) {
  const hashed = Object.entries(users).map(([name, { password, pin }]) => [
    name,
    { ...(password && { password: `hash of ${password}` }), ...(pin && { pin: `hash of ${pin}` }) },
  ])
  const creds: PackageCredentials = { format: 'zmcredentials', v: 1, users: Object.fromEntries(hashed) }
  auth.syncAccounts(
    Object.keys(users).map((username) => ({ username, roles: ['admin'] })),
    creds,
    'system',
  )
}

beforeEach(() => {
  db = openMemoryDb()
  audit = new AuditLog(db)
  now = START
  held = undefined
  checks = 0
  auth = new Auth(db, audit, { now: () => now, hasher })
  deploy({ ann: { password: 'right', pin: '1234' }, bob: {} })
})

/** The user's name after a sign-in, or code and text of its refusal. */
const outcome = (signIn: Promise<{ username: string }>) =>
  signIn.then(
    (user) => user.username,
    (error) => `${error.code}: ${error.message}`,
  )
const password = (text: string, user = 'ann') => outcome(auth.login(user, text, 'panel'))
const pin = (text: string, user = 'ann') => outcome(auth.loginWithPin(user, text, 'panel'))

/**
 * The attempts run one after another, and the answer to the last is returned, which is where a
 * lock shows.
 */
async function wrongPins(count: number) {
  let last = ''
  for (let attempt = 0; attempt < count; attempt++) last = await pin('0000')
  return last
}

test('signs in by password and PIN, and audits it', async () => {
  expect(await auth.login('ann', 'right', 'panel')).toEqual({
    username: 'ann',
    displayName: 'ann',
    roles: ['admin'],
    lastLogin: START,
    lockedUntil: 0,
    password: true,
    pin: true,
  })
  expect(await pin('1234')).toBe('ann')
  // The newest row comes first, so the PIN sign-in stands before the one by password.
  const rows = audit.query({ action: 'auth.login' })
  expect(rows.map((row) => [row.user, row.target, row.station, row.comment])).toEqual([
    ['ann', 'ann', 'panel', 'pin'],
    ['ann', 'ann', 'panel', undefined],
  ])
})

describe('refuses', () => {
  test.each([
    ['an unknown user', () => password('x', 'eve'), 'bad_credentials: Invalid username or password'],
    ['an unknown user by PIN', () => pin('1234', 'eve'), 'bad_credentials: Invalid username or PIN'],
    ['an empty name', () => password('x', ''), 'bad_credentials: Invalid username or password'],
    ['an account without password', () => password('', 'bob'), `password_not_set: ${PASSWORD_NOT_SET}`],
    ['an account without PIN', () => pin('1234', 'bob'), 'bad_credentials: Invalid username or PIN'],
    ['a PIN of other characters', () => pin('12a4'), 'invalid_pin: PIN must be 4 to 8 digits'],
  ])('%s', async (_name, attempt, refusal) => {
    expect(await attempt()).toBe(refusal)
    // These refusals come without a comparison. For a missing account or secret a throwaway hash
    // is computed instead, to take similar time.
    expect(checks).toBe(0)
  })

  test('a disabled account', async () => {
    db.exec("UPDATE users SET disabled = 1 WHERE username = 'ann'")
    expect(await password('right')).toBe('disabled: Account disabled')
  })
})

test('audits refusals with their code, and an endless name only in part', async () => {
  await password('x', '')
  await pin('12', 'ann')
  await password('x', 'e'.repeat(100_000))
  // Newest first, so the names run against the order of the attempts above.
  const [long, invalid, empty] = audit.query({ action: 'login_failed' })
  expect(empty).toMatchObject({ user: '?', target: '?', comment: 'bad_credentials', station: 'panel' })
  expect(invalid).toMatchObject({ user: 'ann', comment: 'pin:invalid_pin' })
  expect(long!.user).toBe(`${'e'.repeat(200)}…`)
})

test('a client that sends broken PINs without end fills no disk', async () => {
  // The names all differ and the station stays the same, so a limit by user name would not hold
  // these rows back. The query's `limit` lies above 200, so it is not what stops at 60.
  for (let attempt = 0; attempt < 200; attempt++) await pin('12', `user${attempt}`)
  expect(audit.query({ action: 'login_failed', limit: 1000 })).toHaveLength(60)
})

test('five wrong passwords lock the account for five minutes, for PINs too', async () => {
  // Four failures stay below the limit of five, so they get the ordinary answer.
  for (let attempt = 0; attempt < 4; attempt++) {
    expect(await password('wrong')).toBe('bad_credentials: Invalid username or password')
  }
  expect(await password('wrong')).toBe('locked: Too many attempts: account locked for 5 minutes')
  // One millisecond before the end the lock still holds; at the end itself `locked_until` is no
  // longer greater than `now`, and the sign-in passes.
  now += 5 * MINUTE - 1
  // Set back to show that not even the right password is checked while the lock holds.
  checks = 0
  const locked = 'locked: Account locked until 2024-05-01T12:05:00.000Z'
  expect(await password('right')).toBe(locked)
  expect(await pin('1234')).toBe(locked)
  expect(checks).toBe(0)
  now += 1
  expect(await password('right')).toBe('ann')
})

test('PIN locks grow until a sign-in', async () => {
  // The level goes 0, 1, 2, 3 and picks 1, 5 and 15 minutes; from the third lock on, the last
  // entry is used.
  for (const minutes of ['1 minute', '5 minutes', '15 minutes', '15 minutes']) {
    expect(await wrongPins(5)).toBe(`locked: Too many attempts: account locked for ${minutes}`)
    // Enough to outlast the longest lock. Waiting does not lower the level.
    now += 15 * MINUTE
  }
  // A sign-in by password resets the PIN level too, so the next lock is back to one minute.
  expect(await password('right')).toBe('ann')
  expect(await wrongPins(5)).toBe('locked: Too many attempts: account locked for 1 minute')
})

test('a lock does not outlive a corrected clock', async () => {
  // The lock set here ends a year and five minutes after `START`. Once the clock is back, that is
  // further off than the longest possible lock, so it counts as none.
  now = START + 365 * 24 * 60 * MINUTE
  for (let attempt = 0; attempt < 5; attempt++) await password('wrong')
  now = START
  expect(auth.getUser('ann')!.lockedUntil).toBe(0)
  // The earlier lock had set `failed` back to 0, so it again takes five attempts. The fifth
  // replaces the far-off end with a real one.
  for (let attempt = 0; attempt < 4; attempt++) await password('wrong')
  expect(await password('wrong')).toBe('locked: Too many attempts: account locked for 5 minutes')
  now += 5 * MINUTE
  expect(await password('right')).toBe('ann')
})

test('attempts sent together cannot get past the lock', async () => {
  held = []
  const attempts = Array.from({ length: 10 }, () => password('wrong'))
  // Lets the pending promise callbacks run, so that the attempts get as far as the hasher.
  await new Promise(setImmediate)
  // An account with no failures has five attempts left, so five checks run and the other five wait
  // for a slot.
  expect(held).toHaveLength(5)
  // The checks end one at a time, since each answer may let others in.
  for (let letThrough = held.shift(); letThrough; letThrough = held.shift()) {
    // Each wrong answer frees a slot but also uses up an attempt: after the first, four run and
    // four are left, so nobody moves up. The fifth locks the account, and the five that waited are
    // refused unchecked. That makes four ordinary refusals and six locked ones.
    letThrough()
    await new Promise(setImmediate)
  }
  const outcomes = await Promise.all(attempts)
  expect(checks).toBe(5)
  expect(outcomes.filter((text) => text.startsWith('bad_credentials'))).toHaveLength(4)
  expect(outcomes.filter((text) => text.startsWith('locked'))).toHaveLength(6)
})

test('a full disk keeps nobody out, lets nobody guess, and the log names what it did not take', async () => {
  const lines: string[] = []
  auth = new Auth(db, audit, { now: () => now, hasher, log: (_level, line) => lines.push(line) })
  // From here no write succeeds, neither to the accounts nor to the audit trail.
  db.pragma('query_only = ON')
  expect([await password('right'), await pin('1234')]).toEqual(['ann', 'ann'])
  expect(lines).toEqual(
    Array(2).fill(
      'auth.login of ann by ann could not be written to the audit trail: attempt to write a readonly database',
    ),
  )
  // These failures are counted in memory, since the table cannot take them. The lock is kept there
  // as well, and it holds for passwords too.
  expect(await wrongPins(4)).toBe('bad_credentials: Invalid username or PIN')
  expect(await pin('0000')).toBe('locked: Too many attempts: account locked for 1 minute')
  expect(await password('right')).toBe('locked: Account locked until 2024-05-01T12:01:00.000Z')
  now += MINUTE
  expect(await password('right')).toBe('ann')
})

describe('a deploy during the check of a password wins', () => {
  test.each([
    ['a new password, right answer', 'right', { ann: { password: 'new' } }],
    ['a new password, wrong answer', 'wrong', { ann: { password: 'new' } }],
    ['a removed account', 'right', { bob: {} }],
  ])('%s', async (_name, typed, users) => {
    // Holds the check, so that the deploy falls between reading the stored hash and acting on the
    // result.
    held = []
    const attempt = password(typed)
    await new Promise(setImmediate)
    deploy(users)
    held[0]!()
    expect(await attempt).toBe('bad_credentials: Invalid username or password')
    // Counting looks for the hash that was checked. The deploy replaced or removed it, so the
    // wrong answer is not held against the new password.
    expect(db.prepare('SELECT SUM(failed) FROM users').pluck().get()).toBe(0)
  })
})

test('the station hashes with Argon2id, and an unreadable hash matches nothing', async () => {
  const stored = await argon2Hasher.hash('secret')
  // The text carries its own parameters, so `verify` needs nothing else to check it.
  expect(stored).toMatch(/^\$argon2id\$v=19\$m=19456,t=2,p=1\$/)
  expect(await argon2Hasher.verify(stored, 'secret')).toBe(true)
  expect(await argon2Hasher.verify(stored, 'Secret')).toBe(false)
  // The library rejects a text it cannot parse; the hasher turns that into `false`, so it ends as
  // a wrong password and not as an error.
  expect(await argon2Hasher.verify('no hash', 'secret')).toBe(false)
})
