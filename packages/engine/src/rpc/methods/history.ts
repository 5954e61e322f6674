import type { AuditQuery } from '@zelmora/plugin-api'
import type { AuditLog } from '../../audit/audit-log.ts'
import { DEFAULT_POINTS, type Historian } from '../../historian/historian.ts'
import type { Methods } from '../method-table.ts'
import { listOf, numberIf, numberOf, requireAtMost, rowLimitOf, textOf } from '../params.ts'

interface HistoryMethodsParts {
  stores: {
    historian: Pick<Historian, 'query'>
    audit: Pick<AuditLog, 'queryInSlices' | 'verifyInSlices'>
  }
}

/** A series over a year takes some ten milliseconds, and no chart can show more series than this. */
const MOST_SERIES = 1000
/** Of all series of one request together. */
const MOST_POINTS = 2_000_000

/** What the station has recorded: the values of its tags, and who did what. */
export const historyMethods = (parts: HistoryMethodsParts) =>
  ({
    'hist.query': {
      permission: 'view',
      run(_session, params) {
        const { from, to } = params
        const tags = listOf(params, 'tags').map(textOf)
        const maxPoints = numberIf(params.maxPoints) ?? DEFAULT_POINTS
        requireAtMost(MOST_SERIES, tags.length, 'tags')
        requireAtMost(MOST_POINTS, tags.length * maxPoints, 'points of all tags')
        return parts.stores.historian.query(tags, numberOf(from), numberOf(to), maxPoints)
      },
    },
    'audit.query': {
      permission: 'audit.view',
      run: (_session, params) =>
        parts.stores.audit.queryInSlices({ ...(params as AuditQuery), limit: rowLimitOf(params) }),
    },
    'audit.verify': { permission: 'audit.view', run: () => parts.stores.audit.verifyInSlices() },
  }) satisfies Methods
