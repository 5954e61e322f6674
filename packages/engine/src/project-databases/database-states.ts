import type { DatabaseState, LoggerState } from '@zelmora/plugin-api'
import type { ProjectDatabase } from './project-database.ts'

/** The project's databases with their loggers, then those that only a forgotten queue still speaks of. */
export function databaseStates(
  databases: readonly ProjectDatabase[],
  loggers: readonly LoggerState[],
): DatabaseState[] {
  const states = databases.map(stateOf)
  for (const logger of loggers) {
    let state = states.find(({ id }) => id === logger.databaseId)
    if (!state) {
      // A logger of the project without its database says so in its own cause.
      if (logger.status !== 'orphan') continue
      state = removedDatabase(logger.databaseId)
      states.push(state)
    }
    state.loggers.push(logger)
  }
  return states
}

function stateOf({ cause, definition, process, since, status }: ProjectDatabase): DatabaseState {
  const { id, kind, name } = definition
  const { errors = 0, ok = 0, pending = 0 } = process?.diag ?? {}
  return {
    id,
    name,
    kind,
    status,
    ...(cause !== undefined && { cause }),
    since,
    restarts: process?.restarts ?? 0,
    pending,
    ok,
    errors,
    ...(process?.lastMs !== undefined && { lastMs: process.lastMs }),
    loggers: [],
  }
}

function removedDatabase(id: string): DatabaseState {
  const name = `${id} (removed)`.trim()
  const counts = { since: 0, restarts: 0, pending: 0, ok: 0, errors: 0 }
  return { id, name, kind: 'sqlite', status: 'stopped', ...counts, loggers: [] }
}
