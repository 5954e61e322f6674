import type { ConfirmMode, Tag } from '@zelmora/project-schema'
import type { Quality, TagValue, Vqt } from './values.ts'

/** A tag as clients list it. */
export interface TagView
  extends Pick<
    Tag,
    | 'name'
    | 'description'
    | 'dataType'
    | 'access'
    | 'units'
    | 'decimals'
    | 'min'
    | 'max'
    | 'confirmWrite'
    | 'riskClass'
    | 'area'
  > {
  /** The tag's own mode. Where it is absent, the project's policy decides. */
  confirmMode?: ConfirmMode | undefined
  historized: boolean
  source: Tag['source']['type']
  value?: Vqt | undefined
}

/** Whether a write needs a confirmation, with all that the operator should see before giving it. */
export type ConfirmRequestResult = {
  /** In the tag's data type. */
  value: TagValue
  /** What the tag holds now. */
  old: TagValue
  q: Quality
  ts: number
  ageMs: number
  units?: string | undefined
  decimals?: number | undefined
  description?: string | undefined
} & (
  | { mode: 'none' }
  | {
      mode: Exclude<ConfirmMode, 'none'>
      /** To be sent with the write. It serves one attempt. */
      token: string
      /** To be sent with the token. */
      expectedOld: TagValue
      /** Milliseconds since 1970. */
      expiresAt: number
      ttlMs: number
    }
)

export interface HoldResult {
  holdId: string
  tag: string
  value: TagValue
  safeValue: TagValue
  /** The shortest on-time; 0 for none. */
  pulseMs: number
  maxHoldMs: number | null
  /** When the client sends no request for so long, the output returns to its safe value. */
  heartbeatMs: number
  /** Milliseconds since 1970. */
  since: number
}

export interface PulseResult {
  holdId: string
  tag: string
  ms: number
  /** Milliseconds since 1970. */
  resetAt: number
}

/** A held output or a pulse that has not ended yet. */
export interface OpenHold {
  holdId: string
  tag: string
  kind: 'hold' | 'pulse'
  since: number
  safeValue: TagValue
  /** When it will end by itself, if it will. */
  releaseAt?: number | undefined
}

/** Why a held output went back to its safe value. */
export type ReleaseReason =
  | 'release'
  | 'pulse'
  | 'max_hold'
  /** The device did not take the on value. */
  | 'hold_failed'
  /** The client sent nothing for too long. */
  | 'heartbeat'
  /** The engine was held up for too long, and the driver has switched the output off by itself. */
  | 'stalled'
  | 'logout'
  | 'timeout'
  | 'session_ended'
  | 'user_change'
  | 'detach'
  /** The window has released the output, not the operator. */
  | 'screen'
  | 'blur'
  | 'hidden'
  | 'unmount'
  | 'client'
  /** The project changes, or the engine stops. */
  | 'unload'
  | 'stop'
  /** The engine had ended before it could release the output. */
  | 'restart'

/** The reasons that a window may give. */
export type WindowReleaseReason = Extract<ReleaseReason, 'screen' | 'blur' | 'hidden' | 'unmount'>

/** Tells a client that one of its holds or pulses has ended. */
export interface HeldEvent {
  holdId: string
  tag: string
  kind: 'hold' | 'pulse'
  state: 'released'
  reason: ReleaseReason
  /** False while the safe value could not be written: the engine keeps trying. */
  ok: boolean
}
