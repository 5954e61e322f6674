import type { ConnectionProblem, ConnectionState } from '@zelmora/plugin-api'
import type { ProjectState } from '../projects/project-state.ts'
import type { ClientEvents } from '../sessions/client-events.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import { redactConnectionStates } from '../sessions/redaction.ts'
import type { Session } from '../sessions/session.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { COMM_FAILURE, type Drivers } from './drivers.ts'

export interface ConnectionStatesParts {
  state: Pick<ProjectState, 'running'>
  drivers: Pick<Drivers, 'get' | 'whyNotStarted'>
}

const LISTED_TAGS = 100

/** The state of each connection of the project, in its order. The full causes in it are only for engineers. */
export function connectionStates({ drivers, state }: ConnectionStatesParts): ConnectionState[] {
  return (state.running?.connections ?? []).map(({ id, name, driver }) => {
    const process = drivers.get(id)
    if (!process) {
      const idle = { status: 'stopped', reads: 0, writes: 0, errors: 0 } as const
      return { id, name, driver, diag: { ...idle, ...drivers.whyNotStarted(id) } }
    }
    const { diag, restarts, status } = process
    return {
      id,
      name,
      driver,
      diag: { ...diag, status, lastError: process.lastError ?? diag.lastError, restarts },
    }
  })
}

export function connectionStatesFor(parts: ConnectionStatesParts, session: Session): ConnectionState[] {
  const states = connectionStates(parts)
  return session.perms.has('engineer') ? states : redactConnectionStates(states)
}

export function broadcastConnections(
  parts: ConnectionStatesParts & {
    sessions: Pick<ClientSessions, 'all'>
    events: Pick<ClientEvents, 'send'>
  },
): void {
  const states = connectionStates(parts)
  const redacted = redactConnectionStates(states)
  for (const session of parts.sessions.all()) {
    parts.events.send(session, 'connections', session.perms.has('engineer') ? states : redacted)
  }
}

/** The connections that should run and do not, or whose device refuses some of the tags. */
export function connectionProblems(
  parts: ConnectionStatesParts & { tags: Pick<TagDB, 'get'> },
): ConnectionProblem[] {
  const { drivers, state } = parts
  const refused = refusedTags(parts)
  return (state.running?.connections ?? []).flatMap(({ id, name, driver }) => {
    const driverState = drivers.get(id) ?? drivers.whyNotStarted(id)
    const items = refused.get(id) ?? []
    if (!driverState || (driverState.status === 'connected' && items.length === 0)) return []
    const { status, lastError: cause } = driverState
    const more = Math.max(0, items.length - LISTED_TAGS)
    return [{ id, name, driver, status, ...(cause && { cause }), items: items.slice(0, LISTED_TAGS), more }]
  })
}

/**
 * The tags that the device of a connection refuses, by connection. Of a connection that is down all tags are bad, so
 * none counts as refused.
 */
function refusedTags({
  state,
  tags,
}: Pick<ConnectionStatesParts, 'state'> & { tags: Pick<TagDB, 'get'> }): Map<
  string,
  ConnectionProblem['items']
> {
  const refused = new Map<string, ConnectionProblem['items']>()
  for (const { name: tag, source } of state.running?.tags ?? []) {
    const value = source.type === 'device' ? tags.get(tag) : undefined
    if (source.type !== 'device' || value?.q !== 'bad' || !value.sub || value.sub === COMM_FAILURE) continue
    const item = { tag, address: source.address, reason: value.sub, ts: value.ts }
    const others = refused.get(source.connectionId)
    if (others) others.push(item)
    else refused.set(source.connectionId, [item])
  }
  return refused
}
