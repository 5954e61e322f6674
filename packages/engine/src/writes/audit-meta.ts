import { randomUUID } from 'node:crypto'
import type { AuditMeta } from '@zelmora/plugin-api'
import { clip } from '../base/text.ts'
import type { SessionActor } from '../sessions/session.ts'
import type { WriteSource } from './write-request.ts'

/** Each request, script run and recipe load has an id of its own, which ties its audit rows together. */
export function newCorrelationId(): string {
  return randomUUID()
}

/** Where an audited action came from, and for whom. */
export function auditMetaOf(actor: SessionActor, source: WriteSource, cid: string): AuditMeta {
  return { cid, source, sessionId: actor.sessionId, onBehalfOf: actor.onBehalfOf }
}

/** What somebody asked to write, as the audit trail keeps it: scalars as they are, anything else as short text. */
export function auditValue(value: unknown): unknown {
  if (value === null || value === undefined) return null
  if (typeof value === 'boolean' || Number.isFinite(value)) return value
  if (typeof value === 'number') return String(value)
  return clip(typeof value === 'string' ? value : jsonText(value))
}

/** The JSON text of any value. A value that has none is only named by its type: this must not throw. */
export function jsonText(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return Object.prototype.toString.call(value)
  }
}
