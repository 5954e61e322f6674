import { randomBytes } from 'node:crypto'
import { hash, verify } from '@node-rs/argon2'
import { ARGON2_PARAMS, pinProblem } from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import { recordAfterwards, type TrailParts } from '../audit/record-afterwards.ts'
import { AuthError } from '../base/errors.ts'
import { clip } from '../base/text.ts'
import { type AccountRow, isLocked, NOT_LOCKED } from './account-row.ts'

/** Wrong passwords, or wrong PINs, after which an account is locked. */
const MAX_FAILED = 5
const LOCK_MS = 300_000
/** How long a PIN lock lasts, by the number of locks since the last sign-in. */
const PIN_LOCK_MS = [60_000, 300_000, 900_000]

export const PASSWORD_NOT_SET =
  'This account has no password. Set one in Zelmora Studio, Users, and deploy again.'

/** Makes and checks Argon2id hash texts, off the event loop. */
export interface Hasher {
  hash(secret: string): Promise<string>
  /** False as well when the stored text cannot be read. */
  verify(stored: string, secret: string): Promise<boolean>
}

export const argon2Hasher: Hasher = {
  hash: (secret) => hash(secret, ARGON2_PARAMS),
  verify: (stored, secret) => verify(stored, secret).catch(() => false),
}

/** How signing in with a password and with a PIN differ. */
interface Method {
  name: 'password' | 'pin'
  hashColumn: 'hash' | 'pin_hash'
  failedColumn: 'failed' | 'pin_failed'
  /** What a lock does to the method's counters, in SQL. */
  countersAfterLock: string
  lockMs(pinLevel: number): number
  wrong: string
  /** The answer for an account without a password or PIN. */
  notSet: () => AuthError
}

export const PASSWORD: Method = {
  name: 'password',
  hashColumn: 'hash',
  failedColumn: 'failed',
  countersAfterLock: 'failed = 0',
  lockMs: () => LOCK_MS,
  wrong: 'Invalid username or password',
  notSet: () => new AuthError('password_not_set', PASSWORD_NOT_SET),
}

export const PIN: Method = {
  name: 'pin',
  hashColumn: 'pin_hash',
  failedColumn: 'pin_failed',
  countersAfterLock: 'pin_failed = 0, pin_level = MIN(pin_level + 1, 3)',
  lockMs: (pinLevel) => PIN_LOCK_MS[Math.min(pinLevel, PIN_LOCK_MS.length - 1)]!,
  wrong: 'Invalid username or PIN',
  notSet: () => new AuthError('bad_credentials', PIN.wrong),
}

/** Signs users in, counts wrong attempts and locks. Every attempt leaves an audit row. A full disk keeps nobody out. */
export class SignIn {
  readonly #db: Database
  readonly #trail: TrailParts
  readonly #now: () => number
  readonly #hasher: Hasher
  readonly #slots = new AttemptSlots()
  /**
   * By user name, the wrong attempts that a full disk did not take. They are kept here, so that a full disk lets nobody
   * guess without end.
   */
  readonly #uncounted = new Map<string, { failures: number; locked_until: number }>()
  readonly #find
  readonly #statements

  constructor(db: Database, trail: TrailParts, now: () => number, hasher: Hasher) {
    this.#db = db
    this.#trail = trail
    this.#now = now
    this.#hasher = hasher
    this.#find = db.prepare<[string], AccountRow>('SELECT * FROM users WHERE username = ?')
    this.#statements = { password: prepareStatements(db, PASSWORD), pin: prepareStatements(db, PIN) }
  }

  /** Answers the account as stored after the sign-in. `station` is the client's label. */
  async signIn(method: Method, username: string, secret: string, station: string): Promise<AccountRow> {
    try {
      const account = await this.#attempt(method, username, secret)
      const comment = method === PIN ? 'pin' : undefined
      const row = { user: username, action: 'auth.login', target: username, station, comment }
      recordAfterwards(this.#trail, row)
      return account
    } catch (error) {
      if (error instanceof AuthError) {
        // Nobody needs rights to try a name, and audit rows stay for ever: a long one is cut.
        const user = clip(username, 200) || '?'
        const comment = method === PIN ? `pin:${error.code}` : error.code
        const row = { user, action: 'auth.login_failed', target: user, station, comment }
        recordAfterwards(this.#trail, row, station)
      }
      throw error
    }
  }

  async #attempt(method: Method, username: string, secret: string): Promise<AccountRow> {
    const invalidPin = method === PIN ? pinProblem(secret) : null
    if (invalidPin) throw new AuthError('invalid_pin', invalidPin)

    const slot = await this.#slots.take(`${method.name}:${username}`, () => this.#check(method, username))
    if (!slot) {
      // Takes as long as a real check, so that the time does not tell which accounts exist.
      await this.#hasher.hash(randomBytes(8).toString('hex')).catch(() => {})
      throw this.#find.get(username) ? method.notSet() : new AuthError('bad_credentials', method.wrong)
    }
    try {
      if (!(await this.#hasher.verify(slot.hash, secret)))
        throw this.#countFailure(method, username, slot.hash)
      // A deploy may have changed the password or removed the account during the check.
      const account = this.#accept(method, username, slot.hash)
      if (!account) throw new AuthError('bad_credentials', method.wrong)
      return account
    } finally {
      slot.giveBack()
    }
  }

  /** The stored hash that an attempt has to match, or `undefined` when there is none. */
  #check(method: Method, username: string): Attemptable | undefined {
    const account = this.#find.get(username)
    if (!account) return undefined
    if (account.disabled) throw new AuthError('disabled', 'Account disabled')
    const uncounted = this.#uncounted.get(username)
    const lock = [account, uncounted].find((known) => known && isLocked(known, this.#now()))
    if (lock) throw lockedError(lock)
    const hash = account[method.hashColumn]
    const failures = Math.max(account[method.failedColumn], uncounted?.failures ?? 0)
    return hash ? { hash, attemptsLeft: MAX_FAILED - failures } : undefined
  }

  /** The account after its sign-in, or `undefined` when its password or PIN was changed meanwhile. */
  #accept(method: Method, username: string, hash: string): AccountRow | undefined {
    this.#uncounted.delete(username)
    try {
      return this.#statements[method.name].accept.get({ username, hash, now: this.#now() })
    } catch {
      const account = this.#find.get(username)
      return account?.[method.hashColumn] === hash ? account : undefined
    }
  }

  /** Counts a wrong secret against the hash that it was checked with, and says how the attempt failed. */
  #countFailure(method: Method, username: string, hash: string): AuthError {
    try {
      return this.#countStored(method, username, hash)
    } catch {
      const count = this.#uncounted.get(username) ?? { failures: 0, locked_until: 0 }
      this.#uncounted.set(username, count)
      count.failures += 1
      if (count.failures < MAX_FAILED) return new AuthError('bad_credentials', method.wrong)
      const lockMs = method.lockMs(0)
      this.#uncounted.set(username, { failures: 0, locked_until: this.#now() + lockMs })
      return tooManyAttempts(lockMs)
    }
  }

  #countStored(method: Method, username: string, hash: string): AuthError {
    const { countFailure, lock } = this.#statements[method.name]
    const wrong = new AuthError('bad_credentials', method.wrong)
    return this.#db.transaction(() => {
      const now = this.#now()
      const counted = countFailure.get({ username, hash, now })
      if (!counted) {
        const account = this.#find.get(username)
        return account?.[method.hashColumn] === hash ? lockedError(account) : wrong
      }
      if (counted.failures < MAX_FAILED) return wrong
      const lockMs = method.lockMs(counted.pin_level)
      lock.run({ username, until: now + lockMs })
      return tooManyAttempts(lockMs)
    })()
  }
}

function tooManyAttempts(lockMs: number): AuthError {
  const minutes = lockMs / 60_000
  const length = `${minutes} minute${minutes === 1 ? '' : 's'}`
  return new AuthError('locked', `Too many attempts: account locked for ${length}`)
}

function lockedError(account: Pick<AccountRow, 'locked_until'>): AuthError {
  return new AuthError('locked', `Account locked until ${new Date(account.locked_until).toISOString()}`)
}

function prepareStatements(db: Database, { hashColumn, failedColumn, countersAfterLock }: Method) {
  type Checked = { username: string; hash: string; now: number }
  return {
    countFailure: db.prepare<[Checked], { failures: number; pin_level: number }>(`
      UPDATE users SET ${failedColumn} = ${failedColumn} + 1
      WHERE username = @username AND ${hashColumn} = @hash AND ${NOT_LOCKED}
      RETURNING ${failedColumn} AS failures, pin_level`),
    lock: db.prepare<[{ username: string; until: number }]>(
      `UPDATE users SET ${countersAfterLock}, locked_until = @until WHERE username = @username`,
    ),
    accept: db.prepare<[Checked], AccountRow>(`
      UPDATE users SET failed = 0, locked_until = 0, pin_failed = 0, pin_level = 0, last_login = @now
      WHERE username = @username AND ${hashColumn} = @hash
      RETURNING *`),
  }
}

interface Attemptable {
  hash: string
  attemptsLeft: number
}

/**
 * Lets no more checks run at a time for one account and method than it has attempts left: attempts sent together
 * would otherwise all be checked before the first of them is counted.
 */
class AttemptSlots {
  readonly #slots = new Map<string, { running: number; waiting: (() => void)[] }>()

  /** Asks `check` again after every wait, since the account may have been locked or got a new password meanwhile. */
  async take(key: string, check: () => Attemptable | undefined) {
    for (;;) {
      const attempt = check()
      if (!attempt) return undefined
      const slot = this.#slots.get(key) ?? { running: 0, waiting: [] }
      this.#slots.set(key, slot)
      if (slot.running < Math.max(1, attempt.attemptsLeft)) {
        slot.running++
        return { hash: attempt.hash, giveBack: () => this.#giveBack(key, slot) }
      }
      await new Promise<void>((wake) => slot.waiting.push(wake))
    }
  }

  #giveBack(key: string, slot: { running: number; waiting: (() => void)[] }): void {
    slot.running--
    if (slot.running === 0) this.#slots.delete(key)
    for (const wake of slot.waiting.splice(0)) wake()
  }
}
