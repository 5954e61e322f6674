import { messageOf } from '@zelmora/basics'
import type { SystemLog } from '../base/system-log.ts'
import { clip, LONGEST_LINE } from '../base/text.ts'
import type { AuditEntry, AuditLog } from './audit-log.ts'

export interface TrailParts {
  log: Pick<SystemLog, 'log'>
  stores: { audit: Pick<AuditLog, 'log'> }
}

/**
 * Records what has happened already: a trail that cannot be written does not undo it. The row then waits in memory, and
 * the log says what is missing should the engine end before. `refusedClient` names a client that was refused something.
 */
export function recordAfterwards(
  { log, stores }: TrailParts,
  entry: AuditEntry,
  refusedClient?: string,
): void {
  try {
    stores.audit.log(entry, { mayWait: true, refusedClient })
  } catch (error) {
    logMissing(log, [entry], error)
  }
}

/** The same for what was done at once, in one transaction. */
export function recordAllAfterwards(
  { log, stores }: Pick<TrailParts, 'log'> & { stores: { audit: Pick<AuditLog, 'logAll'> } },
  entries: readonly AuditEntry[],
): void {
  try {
    stores.audit.logAll(entries)
  } catch (error) {
    logMissing(log, entries, error)
  }
}

function logMissing(log: TrailParts['log'], entries: readonly AuditEntry[], error: unknown): void {
  const missing = entries.map(({ action, target, user }) => `${action} of ${target} by ${user}`).join(', ')
  log.log(
    'error',
    `${clip(missing, LONGEST_LINE)} could not be written to the audit trail: ${messageOf(error)}`,
  )
}
