import type { AuditQuery } from '@zelmora/plugin-api'
import type { AuditLog } from '../../audit/audit-log.ts'
import type { Historian } from '../../historian/historian.ts'
import type { Methods } from '../method-table.ts'
import { listOf, numberIf, numberOf, textOf } from '../params.ts'

export interface HistoryMethodsParts {
  stores: {
    historian: Pick<Historian, 'query'>
    audit: Pick<AuditLog, 'queryInSlices' | 'verifyInSlices'>
  }
}

/** What the station has recorded: the values of its tags, and who did what. */
export const historyMethods = (parts: HistoryMethodsParts) =>
  ({
    'hist.query': {
      permission: 'view',
      run(_session, params) {
        const { from, to, maxPoints } = params
        const tags = listOf(params, 'tags').map(textOf)
        return parts.stores.historian.query(tags, numberOf(from), numberOf(to), numberIf(maxPoints))
      },
    },
    'audit.query': {
      permission: 'audit.view',
      run: (_session, params) => parts.stores.audit.queryInSlices(params as AuditQuery),
    },
    'audit.verify': { permission: 'audit.view', run: () => parts.stores.audit.verifyInSlices() },
  }) satisfies Methods
