/*
 * Connects the historian's three callbacks to the places where people look. A change of health
 * becomes a log line and the value of the error tag, the result of reading back becomes a log
 * line, and a retention action goes to the audit log as well as the system log. The functions
 * below only build the level and text of these lines.
 */
import { messageOf } from '@zelmora/basics'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import type { Clock } from '../base/clock.ts'
import type { SystemLog } from '../base/system-log.ts'
import { HISTORIAN_ERROR } from '../tags/system-tags.ts'
import type { TagDB } from '../tags/tag-database.ts'
import type { ReadBack } from './damaged-months.ts'
import type { Historian, HistorianStatus } from './historian.ts'
import type { RetentionAction } from './retention.ts'

interface HistorianReportsParts {
  clock: Pick<Clock, 'now'>
  log: Pick<SystemLog, 'log'>
  tags: Pick<TagDB, 'set'>
  stores: { historian: Historian; audit: Pick<AuditLog, 'log'> }
}

/** Tells the station how recording goes, and records which history was deleted. */
export function reportHistorian(parts: HistorianReportsParts): void {
  const { clock, log, tags } = parts
  const { historian } = parts.stores
  historian.onHealth = (status) => {
    log.log(...healthLine(status))
    // The tag is true while writing fails. Its quality is good in both cases, since the state
    // itself is known.
    tags.set(HISTORIAN_ERROR, { v: !status.ok, q: 'good', ts: clock.now() })
  }
  historian.onReadBack = (result) => log.log(...readBackLine(result))
  historian.onRetention = (action) => {
    recordAfterwards(parts, {
      user: 'system',
      action: action.action === 'drop' ? 'historian.drop' : 'historian.delete',
      target: action.file,
      newValue: { tags: action.tags, floorDays: historian.retentionFloorDays },
    })
    log.log('info', retentionLine(action))
  }
}

function healthLine({ ok, error, buffered, lost }: HistorianStatus): ['info' | 'error', string] {
  if (!ok) return ['error', `historian write failed: ${error}; ${buffered} sample(s) buffered, retrying`]
  const losses = lost > 0 ? ` (${lost} sample(s) lost while the buffer was full)` : ''
  return ['info', `historian writes recovered${losses}`]
}

/**
 * With an error, `samples` can still be above zero: it counts what was copied before the failure,
 * and that stays in the new file.
 */
function readBackLine({ file, samples, error }: ReadBack): ['info' | 'warn', string] {
  const done = `${samples} sample(s) of the damaged ${file} are in its month's new file`
  if (error === undefined) return ['info', `historian: ${done}; the others cannot be read`]
  return ['warn', `historian: ${done}, and no more until the next start: ${messageOf(error)}`]
}

/**
 * Without a row count, or with 0, an entry ends after the days: `T 30 d` instead of `T 30 d, 12
 * rows`.
 */
function retentionLine({ file, action, tags }: RetentionAction): string {
  const entries = tags.map(
    ({ tag, retentionDays, rows }) => `${tag} ${retentionDays} d${rows ? `, ${rows} rows` : ''}`,
  )
  return `historian retention: ${action === 'drop' ? 'dropped' : 'pruned'} ${file} (${entries.join('; ')})`
}
