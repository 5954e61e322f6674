/*
 * Holds the project's roles in memory and brings the `users` table in line with a package. A
 * take-over compares the listed users with the stored rows, writes the differences and their audit
 * rows in one commit, and returns the names by kind of change. Sign-ins go to a `SignIn` on the
 * same database, clock and audit trail; it keeps its counters and locks in the same rows, where a
 * new password or PIN resets them. Accounts leave as `StationUser`, which tells whether secrets
 * are set but holds no hash. Until `setRoles` is called, no role id grants anything.
 */
import { ownValue } from '@zelmora/basics'
import type { StationUser } from '@zelmora/plugin-api'
import {
  type PackageCredentials,
  type Permission,
  projectRoles,
  type Role,
  type SeedUser,
  USERNAME_RE,
} from '@zelmora/project-schema'
import type { Database } from 'better-sqlite3'
import type { AuditEntry, AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards, type TrailParts } from '../audit/record-afterwards.ts'
import type { Log } from '../base/log.ts'
import { clip } from '../base/text.ts'
import { type AccountRow, roleIds, stationUser } from './account-row.ts'
import { argon2Hasher, type Hasher, PASSWORD, PIN, SignIn } from './sign-in.ts'

/** User names by what a package with users has changed in their accounts. */
export interface AccountChanges {
  created: string[]
  updated: string[]
  removed: string[]
  /**
   * This list and `rolesChanged` name accounts that are also in `updated`; created and removed
   * ones are in neither. A new display name alone puts an account in `updated` and in neither of
   * the two.
   */
  credentialChanged: string[]
  rolesChanged: string[]
  /** Names that break the rule for user names. */
  skipped: string[]
}

/** What a package says of one account. */
interface PackageAccount {
  /**
   * The fields are named like the columns of `users`, so that the object can serve as SQL
   * parameters once `roles` is turned into JSON.
   */
  username: string
  display_name: string
  /**
   * Empty when the package has no password for the user, whereas a missing PIN is `null`.
   */
  hash: string
  pin_hash: string | null
  roles: string[]
}

interface AuthOptions {
  /**
   * The time in milliseconds since 1970. Sign-ins use the same clock, so the locks they set agree
   * with the locks shown.
   */
  now?: () => number
  hasher?: Hasher
  log?: Log
}

/** The project's roles and the station's accounts, which come only from packages. */
export class Auth {
  readonly #db: Database
  readonly #audit: AuditLog
  readonly #trail: TrailParts
  readonly #now: () => number
  readonly #signIn: SignIn
  readonly #count
  readonly #find
  /**
   * A `Map`, so that an id such as `constructor` finds no inherited property.
   */
  #roles = new Map<string, Role>()

  constructor(
    db: Database,
    audit: AuditLog,
    { now = Date.now, hasher = argon2Hasher, log = () => {} }: AuthOptions = {},
  ) {
    this.#db = db
    this.#audit = audit
    this.#trail = { log: { log }, stores: { audit } }
    this.#now = now
    this.#signIn = new SignIn(db, this.#trail, now, hasher)
    this.#find = db.prepare<[string], AccountRow>('SELECT * FROM users WHERE username = ?')
    this.#count = db.prepare<[], number>('SELECT COUNT(*) FROM users').pluck()
  }

  /** Takes the project's roles, and the built-in administrator unless the project has an "admin" of its own. */
  setRoles(roles: Role[]): void {
    this.#roles = new Map(projectRoles({ roles }).map((role) => [role.id, role]))
  }

  listRoles(): Role[] {
    return [...this.#roles.values()]
  }

  /**
   * Unknown role ids add nothing. The set drops repeats and keeps the order of first appearance:
   * `view, ack` and `view` give `view, ack`.
   */
  permissionsFor(roles: readonly string[]): Permission[] {
    return [...new Set(roles.flatMap((id) => this.#roles.get(id)?.permissions ?? []))]
  }

  /** "*" stands for every area. */
  areasFor(roles: readonly string[]): string[] {
    return [...new Set(roles.flatMap((id) => this.#roles.get(id)?.areas ?? []))]
  }

  userCount(): number {
    // A count without grouping returns a row even for an empty table, so the result is a number.
    // Disabled accounts are counted too.
    return this.#count.get()!
  }

  getUser(username: string): StationUser | undefined {
    const account = this.#find.get(username)
    return account && stationUser(account, this.#now())
  }

  listUsers(): StationUser[] {
    return this.#accounts().map((account) => stationUser(account, this.#now()))
  }

  /**
   * The row comes from the update that the sign-in made, so `lastLogin` is this sign-in. If the
   * database refused that update, it is the row as it stood before.
   */
  async login(username: string, password: string, station: string): Promise<StationUser> {
    return stationUser(await this.#signIn.signIn(PASSWORD, username, password, station), this.#now())
  }

  async loginWithPin(username: string, pin: string, station: string): Promise<StationUser> {
    return stationUser(await this.#signIn.signIn(PIN, username, pin, station), this.#now())
  }

  /**
   * Makes the station's accounts those of a package and records it, or does neither. `actor` is the user who loads the
   * package.
   */
  syncAccounts(users: readonly SeedUser[], creds: PackageCredentials, actor: string): AccountChanges {
    // The account changes and their audit rows share this commit, so a failure in either undoes
    // both. Without a changed account no audit row is logged in here, and the summary follows
    // after the commit.
    const { changes, rows } = this.#audit.commitWith(() => {
      const made = this.#takeOverAll(users, creds, actor)
      if (made.rows.length > 0)
        for (const row of [...made.rows, summaryOf(made.changes, actor)]) this.#audit.log(row)
      return made
    })
    // Every start of the engine runs this: where nothing changes, a full disk is no reason to fail.
    if (rows.length === 0) recordAfterwards(this.#trail, summaryOf(changes, actor))
    return changes
  }

  #takeOverAll(
    users: readonly SeedUser[],
    creds: PackageCredentials,
    actor: string,
  ): { changes: AccountChanges; rows: AuditEntry[] } {
    const changes: AccountChanges = {
      created: [],
      updated: [],
      removed: [],
      credentialChanged: [],
      rolesChanged: [],
      skipped: [],
    }
    const rows: AuditEntry[] = []
    const seen = new Set<string>()
    for (const user of users) {
      // A skipped name does not enter `seen`, so a stored account with such a name is removed
      // below.
      if (!USERNAME_RE.test(user.username)) {
        changes.skipped.push(user.username)
      } else if (!seen.has(user.username)) {
        // The first entry for a name counts; later ones are dropped and not reported.
        seen.add(user.username)
        rows.push(...this.#takeOver(packageAccount(user, creds), changes, actor))
      }
    }
    const remove = this.#db.prepare('DELETE FROM users WHERE username = ?')
    // The list is read after the loop above, so it includes accounts just created; `seen` keeps
    // them. It is loaded as a whole, so rows can be deleted while walking it. An empty package
    // removes every account.
    for (const { username } of this.#accounts()) {
      if (seen.has(username)) continue
      remove.run(username)
      changes.removed.push(username)
      rows.push({ user: actor, action: 'user.sync_remove', target: username })
    }
    return { changes, rows }
  }

  /** Creates or updates one account; returns the audit row to write, if anything happened. */
  #takeOver(account: PackageAccount, changes: AccountChanges, actor: string): AuditEntry[] {
    const { username } = account
    const newValue = { roles: account.roles, ...setOrNone(account) }
    const parameters = { ...account, roles: JSON.stringify(account.roles) }
    const stored = this.#find.get(username)
    if (!stored) {
      this.#db
        .prepare(`
          INSERT INTO users (username, display_name, hash, roles, disabled, created, must_change, pin_hash)
          VALUES (@username, @display_name, @hash, @roles, 0, @now, 0, @pin_hash)`)
        .run({ ...parameters, now: this.#now() })
      changes.created.push(username)
      return [{ user: actor, action: 'user.sync_create', target: username, newValue }]
    }

    // A stored list that cannot be read counts as no roles, so it is rewritten as soon as the
    // package gives the account a role.
    const storedRoles = roleIds(stored)
    // Order does not matter but repeats do: `a, b` equals `b, a` and differs from `a, a`.
    // `toSorted` copies, so the lists are stored and audited in their own order.
    const rolesChanged = JSON.stringify(storedRoles.toSorted()) !== JSON.stringify(account.roles.toSorted())
    const passwordChanged = stored.hash !== account.hash
    // An empty stored PIN hash counts as no PIN, as `null` does, and so is no change against a
    // package without one.
    const pinChanged = (stored.pin_hash || null) !== account.pin_hash
    // A missing stored name counts as the username, the same fallback that `packageAccount` uses;
    // otherwise such accounts would be updated at every start.
    const displayNameChanged = (stored.display_name || username) !== account.display_name
    const changed = [
      ...(rolesChanged ? ['roles'] : []),
      ...(passwordChanged ? ['password'] : []),
      ...(pinChanged ? ['pin'] : []),
      ...(displayNameChanged ? ['displayName'] : []),
    ]
    // A disabled account goes on even with nothing changed, because the update below enables it
    // again. Its audit row then has an empty `changed` list.
    if (changed.length === 0 && !stored.disabled) return []

    // Counters are reset for the secret that changed, so wrong attempts at an old password do not
    // count against a new one. The lock is shared by both methods, so either change lifts it. A
    // change of roles or name leaves counters and lock alone.
    this.#db
      .prepare(`
        UPDATE users SET display_name = @display_name, roles = @roles, hash = @hash, pin_hash = @pin_hash,
          disabled = 0, must_change = 0
          ${passwordChanged ? ', failed = 0' : ''}
          ${pinChanged ? ', pin_failed = 0, pin_level = 0' : ''}
          ${passwordChanged || pinChanged ? ', locked_until = 0' : ''}
        WHERE username = @username`)
      .run(parameters)
    changes.updated.push(username)
    if (rolesChanged) changes.rolesChanged.push(username)
    if (passwordChanged || pinChanged) changes.credentialChanged.push(username)
    return [
      {
        user: actor,
        action: 'user.sync_update',
        target: username,
        oldValue: { roles: storedRoles, ...setOrNone(stored) },
        newValue: { ...newValue, changed },
      },
    ]
  }

  #accounts(): AccountRow[] {
    return this.#db.prepare<[], AccountRow>('SELECT * FROM users ORDER BY username').all()
  }
}

function summaryOf({ created, updated, removed, skipped }: AccountChanges, actor: string): AuditEntry {
  // Invalid names can have any length, so each is cut before it goes into the audit row.
  const skippedNames = skipped.map((name) => clip(name, 64)).join(', ')
  return {
    user: actor,
    action: 'users.sync',
    target: 'users',
    newValue: { created: created.length, updated: updated.length, removed: removed.length },
    comment: skippedNames ? `skipped invalid user names: ${skippedNames}` : undefined,
  }
}

function packageAccount(user: SeedUser, creds: PackageCredentials): PackageAccount {
  // Reads own properties only: a user called `constructor` without credentials gets none, not the
  // function that objects inherit.
  const credential = ownValue(creds.users, user.username)
  return {
    username: user.username,
    display_name: user.displayName || user.username,
    hash: credential?.password ?? '',
    pin_hash: credential?.pin ?? null,
    roles: user.roles,
  }
}

/** What an audit row tells of an account's secrets: never a hash. */
function setOrNone(account: { hash: string; pin_hash: string | null }) {
  return { password: account.hash ? 'set' : 'none', pin: account.pin_hash ? 'set' : 'none' }
}
