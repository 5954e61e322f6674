import { isRecord } from '@zelmora/basics'
import type { EngineEvent, RpcReply, RpcRequest } from '@zelmora/plugin-api'
import type { Permission } from '@zelmora/project-schema'
import type { ClientWork } from './client-work.ts'

/** What a transport hands over for one client. */
export interface SessionLink {
  send(frame: RpcReply | EngineEvent): void
  /**
   * Takes an event as finished JSON text. Only transports that send text have it: data for many clients is then written
   * as JSON only once.
   */
  sendText?(event: string): void
  /** Completes once the client has read most of what it was sent. Transports that keep nothing back lack it. */
  caughtUp?(): Promise<void>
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
  /** Wall time of the last request that counts as activity, from which clients are told when the sign-in ends. */
  lastActivity: number
  /** The same moment in monotonic time, by which the sign-in does end. */
  idleSince: number
  /** Monotonic time of the last request of any kind; held outputs end when it is too long ago. */
  lastSeen: number
  /** The latest pieces of work, by the numbers that the client gave them. */
  readonly works: Map<number, ClientWork>
  /** Subscribed tags. */
  subs: Set<string>
  /** The session is owed the active alarm list. */
  alarmsDirty: boolean
  /** Monotonic time at which the session was last sent that list. */
  alarmsSentAt?: number
  /** How many values and alarms were sent since the last "alive" that the client had to confirm. */
  unmarked: number
  /** The `at` of that "alive". */
  markedAt: number
  /** The `at` of the last "alive" that the client has confirmed; absent while it confirms none. */
  takenAt?: number
}

/** Whether the client has yet to confirm what it was sent. Sending more would only delay what its operator does. */
export function isBehind({ markedAt, takenAt }: Session): boolean {
  return takenAt !== undefined && takenAt < markedAt
}

/** What a transport needs of the engine. */
export interface SessionHost {
  attach(link: SessionLink): Session
  /** Answers through the link; never fails. */
  handle(session: Session, request: RpcRequest): Promise<void>
  detach(session: Session): void
}

/** Whether what a client sent can be handled at all; anything else gets no answer. */
export function isRequest(frame: unknown): frame is RpcRequest {
  return isRecord(frame) && typeof frame.method === 'string'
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
