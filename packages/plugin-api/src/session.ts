import type { Permission } from '@zelmora/project-schema'

/** What a client is told of its own session. */
export interface SessionInfo {
  user: string | null
  displayName?: string | undefined
  roles: string[]
  permissions: Permission[]
  /** "*" stands for every area. */
  areas: string[]
  /** When the sign-in ends without further activity, ms since 1970; absent without a user. */
  expiresAt?: number | undefined
  /** The station has neither a project nor an account yet and trusts its first user. */
  fresh: boolean
}
