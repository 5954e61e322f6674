import type { EngineEvent, RpcReply } from '@zelmora/plugin-api'
import type { Permission } from '@zelmora/project-schema'

/** What a transport hands over for one client. */
export interface SessionLink {
  send(frame: RpcReply | EngineEvent): void
  /** The client's label in audit rows: "local" for a window of this station, else its network address. */
  station: string
}

/** One connected client. */
export interface Session {
  readonly id: number
  readonly link: SessionLink
  /** The signed-in user name; null while anonymous. */
  user: string | null
  displayName?: string | undefined
  roles: string[]
  perms: Set<Permission>
  /** "*" stands for every area. */
  areas: Set<string>
  /** Wall time of the last request that counts as activity; a sign-in ends when it is too long ago. */
  lastActivity: number
  /** Monotonic time of the last request of any kind; held outputs end when it is too long ago. */
  lastSeen: number
  /** Subscribed tags, and those of them that changed since the last flush. */
  subs: Set<string>
  dirty: Set<string>
  /** The session is owed the active alarm list. */
  alarmsDirty: boolean
}

/** The user for whom a script, a recipe load or a timer acts, and where that user sits. */
export interface SessionActor {
  user: string
  sessionId?: number | undefined
  station?: string | undefined
  onBehalfOf?: string | undefined
}

/** Live rights of a session, or why it has none any more. */
export type CallerRights =
  { perms: ReadonlySet<Permission>; areas: ReadonlySet<string>; error?: undefined } | { error: string }

/** An item without an area is open to everyone who holds the permission that the action needs. */
export function coversArea(areas: ReadonlySet<string>, area: string | undefined): boolean {
  return !area || areas.has('*') || areas.has(area)
}
