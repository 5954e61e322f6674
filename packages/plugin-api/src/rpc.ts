import type { ActiveAlarm, AlarmEvent } from './alarms.ts'
import type { ConnectionState } from './connections.ts'
import type { ProjectSummary } from './deployment.ts'
import type { ScriptUiActionEvent, UiPatch } from './scripts.ts'
import type { SessionInfo } from './session.ts'
import type { Vqt } from './values.ts'
import type { HeldEvent } from './writes.ts'

/** Frames between a client and the engine. Every parameter and result is JSON-compatible. */
export interface RpcRequest {
  id: number | string
  method: string
  params?: Record<string, unknown> | null
  /** Sent by a timer, not by a person: it does not count as activity and so does not extend a sign-in. */
  background?: boolean
}

export type RpcReply =
  | { id: RpcRequest['id']; result: unknown }
  | { id: RpcRequest['id']; error: { code: string; message: string } }

/** What the engine tells its clients unasked, by the name of the event. */
export interface EngineEvents {
  /** The latest values of subscribed tags that changed, by name. */
  tags: Record<string, Vqt>
  alarms: { active: readonly ActiveAlarm[] }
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

/** A message for people about the station, not about the process. */
export interface EngineNotice {
  kind: 'info' | 'warn'
  title: string
  desc: string
  audience: 'engineer'
}

/** A line that a script wrote; only engineers get it. */
export interface ScriptLogLine {
  /** Milliseconds since 1970. */
  ts: number
  level: string
  source: string
  msg: string
}

/** A client tells an event from a reply by the field `event`. */
export type EngineEvent = {
  [Name in keyof EngineEvents]: { event: Name; data: EngineEvents[Name] }
}[keyof EngineEvents]
