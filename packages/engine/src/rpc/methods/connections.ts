/*
 * Lets clients see the state of field connections, try out settings, browse and restart running
 * drivers, and set secrets. Status and problems are worked out from the shared parts, while
 * browsing and restarting go to the driver that runs under the given id. A test takes its settings
 * from the request instead: they are parsed, filled with variables, checked and then handed to the
 * connection test, without looking up a saved connection.
 */
import { recordOf } from '@zelmora/basics'
import {
  Connection,
  connectionVarProblems,
  connectionWithVars,
  effectiveVars,
  type VarValues,
} from '@zelmora/project-schema'
import type { AuditLog } from '../../audit/audit-log.ts'
import { recordAfterwards } from '../../audit/record-afterwards.ts'
import { RpcError } from '../../base/errors.ts'
import type { SystemLog } from '../../base/system-log.ts'
import {
  type ConnectionStatesParts,
  connectionProblems,
  connectionStatesFor,
} from '../../connections/connection-states.ts'
import { type ConnectionTestParts, testConnection } from '../../connections/connection-test.ts'
import type { Drivers } from '../../connections/drivers.ts'
import type { StationKeys } from '../../keys/station-keys.ts'
import type { ProjectState } from '../../projects/project-state.ts'
import type { ClientSessions } from '../../sessions/client-sessions.ts'
import type { TagDB } from '../../tags/tag-database.ts'
import type { Methods } from '../method-table.ts'
import { numberIf, type Params, textIf, textOf } from '../params.ts'

interface ConnectionMethodsParts extends ConnectionStatesParts, ConnectionTestParts {
  state: Pick<ProjectState, 'project' | 'running' | 'site'>
  tags: Pick<TagDB, 'get'>
  drivers: Drivers
  keys: Pick<StationKeys, 'secrets' | 'secretsStatus' | 'setSecret'>
  sessions: Pick<ClientSessions, 'sessionUser'>
  stores: { audit: Pick<AuditLog, 'log'> }
  log: Pick<SystemLog, 'log'>
}

/** The field connections and their passwords. */
export const connectionMethods = (parts: ConnectionMethodsParts) =>
  ({
    'connections.status': { permission: 'view', run: (session) => connectionStatesFor(parts, session) },
    'connections.problems': { permission: 'engineer', run: () => connectionProblems(parts) },
    'connections.test': { permission: 'engineer', run: (_session, params) => tryOut(parts, params) },
    'connections.browse': {
      permission: 'engineer',
      run(_session, { connectionId, nodeId }) {
        // A driver is there just for a running connection, so a disabled one ends in not_found,
        // the same as an unknown id.
        const driver = parts.drivers.get(textOf(connectionId))
        if (!driver) throw new RpcError('not_found', 'Connection not running')
        return driver.browse(textOf(nodeId))
      },
    },
    'connections.restart': {
      permission: 'engineer',
      async run(session, { connectionId }): Promise<true> {
        const target = textOf(connectionId)
        // The user is read before the wait, so the row names the one who asked even if the session
        // changes during the restart. A restart that fails throws here and leaves no row.
        const user = parts.sessions.sessionUser(session)
        await parts.drivers.restart(target)
        recordAfterwards(parts, { user, action: 'connection.restart', target })
        return true
      },
    },
    'secrets.status': { permission: 'engineer', run: () => parts.keys.secretsStatus() },
    'secrets.set': {
      permission: 'engineer',
      run: (session, { ref, value }) => parts.keys.setSecret(session, textOf(ref), textIf(value) ?? ''),
    },
  }) satisfies Methods

/** Tests the settings that were sent, saved or not, with the station's variables and those that came along. */
async function tryOut(parts: ConnectionMethodsParts, params: Params) {
  // What the client sent is unchecked until this parse. All problems are joined into one message,
  // such as "name: ...; params.host: ...", so that a form can be corrected in one go.
  const read = Connection.safeParse(params.connection)
  if (!read.success) {
    const problems = read.error.issues.map(({ message, path }) => `${path.join('.')}: ${message}`)
    throw new RpcError('invalid', problems.join('; '))
  }
  const { project, site } = parts.state
  // The later spread wins: a variable of the request replaces the station's variable of the same
  // name. Without a project the first spread adds nothing, and the request's variables stand
  // alone.
  const vars = { ...(project && effectiveVars(project, site)), ...plainValues(params.vars) }
  const [problem] = connectionVarProblems(read.data, vars)
  // Reports just the first problem, and as a result instead of an error. No connection was
  // attempted, hence 0 ms.
  if (problem) return { ok: false, connectMs: 0, error: problem.message }
  return testConnection(parts, connectionWithVars(read.data, vars), numberIf(params.timeoutMs))
}

function plainValues(vars: unknown): VarValues {
  // Objects, arrays and null all have a typeof outside this list and are left out, so they cannot
  // hide a station variable. From { UNIT: 7, HOST: { no: 'value' } } there remains { UNIT: 7 }.
  const plain = ['string', 'number', 'boolean']
  return Object.fromEntries(
    Object.entries(recordOf(vars)).filter(([, value]) => plain.includes(typeof value)),
  ) as VarValues
}
