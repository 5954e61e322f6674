import { messageOf } from '@zelmora/project-schema'
import type { SystemLog } from '../base/system-log.ts'
import type { AuditEntry, AuditLog } from './audit-log.ts'

export interface TrailParts {
  log: Pick<SystemLog, 'log'>
  stores: { audit: Pick<AuditLog, 'log'> }
}

/**
 * Records what has happened already: a trail that cannot be written does not undo it. The row then waits in memory, and
 * the log says what is missing should the engine end before.
 */
export function recordAfterwards({ log, stores }: TrailParts, entry: AuditEntry): void {
  try {
    stores.audit.log(entry, { mayWait: true })
  } catch (error) {
    const lost = `${entry.action} of ${entry.target} by ${entry.user}`
    log.log('error', `${lost} could not be written to the audit trail: ${messageOf(error)}`)
  }
}
