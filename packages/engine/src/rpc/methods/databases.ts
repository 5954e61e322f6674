/*
 * Exposes the database manager to clients: its states, tests, restarts, queues and queries for
 * engineers, and the rows of a table element for viewers. Restarting and discarding a queue follow
 * one pattern: read the user, do the work, then write an audit row. These two and the running of a
 * query go through one wrapper that turns database failures into errors the client can tell apart
 * by code.
 */
import { isRecord } from '@zelmora/basics'
import type { AuditLog } from '../../audit/audit-log.ts'
import { recordAfterwards } from '../../audit/record-afterwards.ts'
import { DbCallError, RpcError } from '../../base/errors.ts'
import type { SystemLog } from '../../base/system-log.ts'
import { clip } from '../../base/text.ts'
import type { DatabaseManager } from '../../project-databases/database-manager.ts'
import { dbTableRows, type TableRowsParts } from '../../project-databases/table-rows.ts'
import type { ClientSessions } from '../../sessions/client-sessions.ts'
import type { Methods } from '../method-table.ts'
import { textIf, textOf } from '../params.ts'

interface DatabaseMethodsParts extends TableRowsParts {
  databases: DatabaseManager
  sessions: Pick<ClientSessions, 'sessionUser'>
  stores: { audit: Pick<AuditLog, 'log'> }
  log: Pick<SystemLog, 'log'>
}

/** The project's databases: what engineers do with them, and the rows of the tables on screens. */
export const databaseMethods = (parts: DatabaseMethodsParts) =>
  ({
    'databases.status': { permission: 'engineer', run: () => parts.databases.states() },
    'databases.test': {
      permission: 'engineer',
      run: (_session, { databaseId }) => parts.databases.test(textOf(databaseId)),
    },
    'databases.restart': {
      permission: 'engineer',
      async run(session, params): Promise<true> {
        const databaseId = textOf(params.databaseId)
        const user = parts.sessions.sessionUser(session)
        // A failure leaves the method here, so the audit row below stands for a restart that was
        // carried out.
        await coded(() => parts.databases.restart(databaseId))
        recordAfterwards(parts, { user, action: 'database.restart', target: clip(databaseId) })
        return true
      },
    },
    'databases.discardQueue': {
      permission: 'engineer',
      async run(session, params) {
        const loggerId = textOf(params.loggerId)
        const user = parts.sessions.sessionUser(session)
        const rows = await coded(() => parts.databases.discardQueue(loggerId))
        // The same object goes into the audit row and back to the caller, so both state the same
        // number of discarded rows.
        const newValue = { rows }
        recordAfterwards(parts, { user, action: 'database.discardQueue', target: clip(loggerId), newValue })
        return newValue
      },
    },
    'databases.runQuery': {
      permission: 'engineer',
      // Parameters that are not a record are dropped, and the query then runs without any.
      run: (_session, { queryId, params }) =>
        coded(() => parts.databases.runQuery(textOf(queryId), isRecord(params) ? params : undefined)),
    },
    'db.tableRows': {
      permission: 'view',
      // The client names a screen and an element but no query, so a viewer cannot choose what is
      // asked of the database.
      run: (session, { screenId, elementId }) =>
        dbTableRows(parts, session, { screenId: textIf(screenId) ?? '', elementId: textIf(elementId) ?? '' }),
    },
  }) satisfies Methods

/** Passes the code of a database failure on to the client. */
async function coded<Result>(call: () => Result | Promise<Result>): Promise<Result> {
  try {
    // The await has to stay inside the try. If the promise were returned as it is, a rejection
    // would pass by the catch and keep its database error type. It also lets the wrapper take
    // calls that answer at once.
    return await call()
  } catch (error) {
    // Errors of other kinds pass unchanged.
    throw error instanceof DbCallError ? new RpcError(error.code, error.message) : error
  }
}
