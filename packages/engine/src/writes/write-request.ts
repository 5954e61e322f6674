import type { AuditSource, FailureCode } from '@zelmora/plugin-api'
import type { TagMeaning } from '@zelmora/project-schema'
import type { SessionActor } from '../sessions/session.ts'

/** Who or what asks for a write. */
export interface WriteSource extends AuditSource {
  kind: 'ui' | 'alarm' | 'script' | 'recipe' | 'sim'
}

/** One tag write as every writer builds it for the one write path. */
export interface WriteRequest {
  tag: string
  value: unknown
  /** What the tag meant to whoever entered the value. */
  meaning?: TagMeaning | undefined
  actor: SessionActor
  source: WriteSource
  reason?: string | undefined
  /** The confirmation that the operator gave, with the value that was on the screen then. */
  confirm?: { token: string; expectedOld: unknown } | undefined
  /**
   * When an operator gave the command, by the monotonic clock. Whatever it waits for then, a disk, its turn or the
   * device, it is not carried out later than a command may be. Absent where nobody stands and waits for it.
   */
  givenAt?: number | undefined
  /** Ties the audit rows of one request, script run or recipe load together. */
  correlationId: string
}

export type WriteResult =
  { ok: true; correlationId: string; error?: undefined } | { ok: false; error: string; correlationId: string }

/** Why a write is not attempted: the code and the text that its caller gets. */
export interface WriteRefusal {
  code: FailureCode
  error: string
}
