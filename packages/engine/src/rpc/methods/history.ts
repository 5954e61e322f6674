import type { AuditQuery } from '@zelmora/plugin-api'
import type { AuditLog } from '../../audit/audit-log.ts'
import { DEFAULT_POINTS, type Historian } from '../../historian/historian.ts'
import type { ClientSessions } from '../../sessions/client-sessions.ts'
import type { Methods } from '../method-table.ts'
import { listOf, numberIf, numberOf, requireAtMost, rowLimitOf, textOf } from '../params.ts'

interface HistoryMethodsParts {
  sessions: Pick<ClientSessions, 'find'>
  stores: {
    historian: Pick<Historian, 'query'>
    audit: Pick<AuditLog, 'queryInSlices' | 'verifyInSlices'>
  }
}

/** A series over a year takes some ten milliseconds, and no chart can show more series than this. */
const MOST_SERIES = 1000
/** Of all series of one request together. */
const MOST_POINTS = 2_000_000
/** More than charts show. Each such answer takes tens of megabytes while it is made, so they are made one at a time. */
const MANY_POINTS = 200_000

/** What the station has recorded: the values of its tags, and who did what. */
export function historyMethods(parts: HistoryMethodsParts) {
  /** Completes with the last answer of many points. */
  let lastLarge: Promise<unknown> = Promise.resolve()

  return {
    'hist.query': {
      permission: 'view',
      isLong: true,
      run(session, params) {
        const { from, to, withEnds } = params
        const tags = listOf(params, 'tags').map(textOf)
        const maxPoints = numberIf(params.maxPoints) ?? DEFAULT_POINTS
        requireAtMost(MOST_SERIES, tags.length, 'tags')
        requireAtMost(MOST_POINTS, tags.length * maxPoints, 'points of all tags')
        const query = () =>
          parts.stores.historian.query(tags, numberOf(from), numberOf(to), maxPoints, withEnds === true)
        if (tags.length * maxPoints <= MANY_POINTS) return query()
        const answer = lastLarge.then(() => (parts.sessions.find(session.id) ? query() : []))
        lastLarge = answer.catch(() => {})
        return answer
      },
    },
    'audit.query': {
      permission: 'audit.view',
      isLong: true,
      run: (_session, params) =>
        parts.stores.audit.queryInSlices({ ...(params as AuditQuery), limit: rowLimitOf(params) }),
    },
    'audit.verify': { permission: 'audit.view', run: () => parts.stores.audit.verifyInSlices() },
  } satisfies Methods
}
