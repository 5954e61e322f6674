import type { StationUser } from '@zelmora/plugin-api'

/** An account as stored. Times are milliseconds since 1970. */
export interface AccountRow {
  username: string
  display_name: string | null
  /** Empty for an account without a password. */
  hash: string
  /** A JSON list of role ids. */
  roles: string
  disabled: number
  failed: number
  /** Shared by password and PIN. */
  locked_until: number
  last_login: number | null
  pin_hash: string | null
  pin_failed: number
  pin_level: number
}

/** The longest lock there is. A later end comes from a clock that was wrong and locks nobody out. */
const LONGEST_LOCK_MS = 900_000

/** The SQL condition that no lock is in force at the time `@now`; the same rule as `isLocked`. */
export const NOT_LOCKED = `locked_until NOT BETWEEN @now + 1 AND @now + ${LONGEST_LOCK_MS}`

export function isLocked(account: Pick<AccountRow, 'locked_until'>, now: number): boolean {
  return account.locked_until > now && account.locked_until <= now + LONGEST_LOCK_MS
}

export function roleIds(account: AccountRow): string[] {
  try {
    const roles: unknown = JSON.parse(account.roles)
    return Array.isArray(roles) ? roles.filter((role) => typeof role === 'string') : []
  } catch {
    return []
  }
}

export function stationUser(account: AccountRow, now: number): StationUser {
  return {
    username: account.username,
    displayName: account.display_name || account.username,
    roles: roleIds(account),
    ...(account.last_login !== null && { lastLogin: account.last_login }),
    lockedUntil: account.locked_until > now + LONGEST_LOCK_MS ? 0 : account.locked_until,
    password: account.hash !== '',
    pin: Boolean(account.pin_hash),
  }
}
