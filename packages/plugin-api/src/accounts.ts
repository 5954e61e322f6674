/** A station account as the engine shows it: never with a hash. */
export interface StationUser {
  username: string
  displayName: string
  roles: string[]
  /** Milliseconds since 1970; absent before the first sign-in. */
  lastLogin?: number | undefined
  /** End of the latest lock, which may lie in the past; 0 when there is none. */
  lockedUntil: number
  /** Whether a password and a PIN are set. */
  password: boolean
  pin: boolean
}
