import type { DbErrorCode, SecretsErrorCode } from '@zelmora/project-schema'
import type { ActiveAlarm, AlarmEvent, UnknownAlarm } from './alarms.ts'
import type { ConnectionState } from './connections.ts'
import type { ProjectSummary } from './deployment.ts'
import type { ScriptUiActionEvent, UiPatch } from './scripts.ts'
import type { SessionInfo } from './session.ts'
import type { LogLevel } from './station.ts'
import type { Vqt } from './values.ts'
import type { HeldEvent } from './writes.ts'

/** Frames between a client and the engine. Every parameter and result is JSON-compatible. */
export interface RpcRequest {
  id: number | string
  method: string
  params?: Record<string, unknown> | null
  /**
   * The request was sent by a timer and not by a person: it does not count as activity, and so does not extend a
   * sign-in.
   */
  background?: boolean
  /** Sent with a command: the `at` of the last "alive" that the client has received. */
  heard?: number
  /**
   * The same number for all steps of one piece of work, which one press, entry or screen event has begun: a list of
   * actions, for example. Its steps replace nothing that somebody has set since it began, and end with its user.
   */
  work?: number
}

export type RpcReply =
  | { id: RpcRequest['id']; result: unknown }
  | { id: RpcRequest['id']; error: { code: FailureCode; message: string } }

export type SignInErrorCode = 'bad_credentials' | 'locked' | 'disabled' | 'password_not_set' | 'invalid_pin'

/** Why a request failed. */
export type FailureCode =
  /** The cause has no code of its own. */
  | 'error'
  | 'unknown_method'
  | 'forbidden'
  | 'invalid'
  | 'not_found'
  | 'busy'
  /** Somebody else was faster: the state on which the caller has decided is another one now. */
  | 'changed'
  | 'session_ended'
  | 'read_only'
  | 'limit'
  | 'bad_quality'
  | 'stale'
  | 'too_late'
  | 'confirm_required'
  | 'confirm_invalid'
  | 'confirm_expired'
  | 'confirm_changed'
  | 'write_failed'
  | 'not_fresh'
  | 'not_deployable'
  | 'no_engineer_credential'
  | 'no_project'
  | 'secrets_unavailable'
  | SignInErrorCode
  | SecretsErrorCode
  | DbErrorCode

/** What the engine tells its clients unasked, by the name of the event. */
export interface EngineEvents {
  /** The latest values of subscribed tags that changed, by name. */
  tags: Record<string, Vqt>
  /**
   * Sent once a second, and after many changes. The client confirms it by "session.taken". `at` is by the engine's own
   * clock, and means nothing to anyone else.
   */
  alive: { at: number }
  alarms: { active: readonly ActiveAlarm[]; unknown: readonly UnknownAlarm[] }
  /** Widget properties that scripts changed. */
  ui: UiPatch
  /** The engine changed who is signed in on this client, or the station is no longer fresh. */
  session: SessionInfo
  notice: EngineNotice
  /** A held output or a pulse of this client ended. */
  held: HeldEvent
  connections: readonly ConnectionState[]
  /** A project was loaded. */
  project: ProjectSummary
  alarmEvent: AlarmEvent
  log: ScriptLogLine
  uiAction: ScriptUiActionEvent
}

/** A message for the people at a panel. */
export interface EngineNotice {
  kind: 'info' | 'warn' | 'err'
  title: string
  desc: string
  audience: 'engineer' | 'all'
}

/** A line that a script wrote; only engineers get it. */
export interface ScriptLogLine {
  /** Milliseconds since 1970. */
  ts: number
  level: Exclude<LogLevel, 'debug'>
  /** "script:<script id>" */
  source: string
  msg: string
}

/** A client tells an event from a reply by the field `event`. */
export type EngineEvent = {
  [Name in keyof EngineEvents]: { event: Name; data: EngineEvents[Name] }
}[keyof EngineEvents]
