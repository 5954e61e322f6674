import type { DatabaseState, DbStatus, DbTestResult, LoggerState, TableRowsResult } from '@zelmora/plugin-api'
import {
  type Database,
  type DbLogger,
  type DbQuery,
  databaseSecretRef,
  type Project,
} from '@zelmora/project-schema'
import { DbCallError } from '../base/errors.ts'
import { clip } from '../base/text.ts'
import type { DatabaseManagerHost } from './database-host.ts'
import type { DatabaseManager, ScriptDbCaller, ScriptDbRequest } from './database-manager.ts'
import { refusedWriteEntry } from './script-write-audit.ts'

const CAUSE = 'this station cannot run database processes yet'

/** Knows the project's databases and reaches none of them. Whoever asks is told so; nothing is queued or written. */
export class UnavailableDatabases implements DatabaseManager {
  readonly #host: Pick<DatabaseManagerHost, 'audit'>
  #project: Pick<Project, 'databases' | 'dbQueries' | 'dbLoggers'> = {}
  #since = 0

  constructor(host: Pick<DatabaseManagerHost, 'audit'>) {
    this.#host = host
  }

  configure(project: Project): void {
    this.#project = project
    this.#since = Date.now()
  }

  async unload(): Promise<void> {
    this.#project = {}
  }

  stop(): Promise<void> {
    return this.unload()
  }

  onTagChange(): void {}

  database(id: string): Database | undefined {
    return this.#project.databases?.find((database) => database.id === id)
  }

  async query(id: string): Promise<never> {
    throw this.#failure(id)
  }

  async exec(id: string): Promise<never> {
    throw this.#failure(id)
  }

  states(): DatabaseState[] {
    const { databases = [], dbLoggers = [] } = this.#project
    return databases.map(({ enabled, id, kind, name }) => ({
      id,
      name,
      kind,
      ...stateOf(enabled),
      since: this.#since,
      restarts: 0,
      pending: 0,
      ok: 0,
      errors: 0,
      loggers: dbLoggers.filter(({ databaseId }) => databaseId === id).map(loggerState),
    }))
  }

  statusOf(databaseId: string): DbStatus | 'not_found' {
    const database = this.database(databaseId)
    return database ? stateOf(database.enabled).status : 'not_found'
  }

  async test(databaseId: string): Promise<DbTestResult> {
    const { code, message } = this.#failure(databaseId)
    return { ok: false, code, message }
  }

  async restart(databaseId: string): Promise<void> {
    throw this.#failure(databaseId)
  }

  discardQueue(loggerId: string): number {
    const id = clip(loggerId, 80)
    if (this.#project.dbLoggers?.some((logger) => logger.id === loggerId)) {
      const rule = 'only the queue of a logger no longer in it can be discarded'
      throw new DbCallError('forbidden', `Logger ${id} is in the running project: ${rule}`)
    }
    throw new DbCallError('not_found', `No queued rows of logger ${id}`)
  }

  async runQuery(queryId: string): Promise<never> {
    const query = this.dbQuery(queryId)
    throw query
      ? this.#failure(query.databaseId)
      : new DbCallError('not_found', `Unknown query ${clip(queryId, 80)}`)
  }

  dbQuery(queryId: string): DbQuery | undefined {
    return this.#project.dbQueries?.find(({ id }) => id === queryId)
  }

  async tableRows({ databaseId, refreshMs }: DbQuery, engineer: boolean): Promise<TableRowsResult> {
    const { code, message } = this.#failure(databaseId)
    const error = engineer ? `${code}: ${message}` : code
    return { status: 'error', columns: [], rows: [], truncated: false, ts: Date.now(), refreshMs, error }
  }

  usedRefs(): Map<string, string[]> {
    const used = new Map<string, string[]>()
    for (const database of this.#project.databases ?? []) {
      const ref = databaseSecretRef(database)
      if (ref !== null) used.set(ref, [...(used.get(ref) ?? []), database.id])
    }
    return used
  }

  async restartUsing(): Promise<void> {}

  async scriptCall(request: ScriptDbRequest, scriptId: string, who: ScriptDbCaller): Promise<never> {
    const failure = this.#failure(String(request.databaseId))
    this.scriptRefused(request, scriptId, who, failure.code)
    throw failure
  }

  scriptRefused(request: ScriptDbRequest, scriptId: string, who: ScriptDbCaller, code: string): void {
    if (request.fn !== 'query') this.#host.audit(refusedWriteEntry(request, scriptId, who, code))
  }

  #failure(databaseId: string): DbCallError {
    const database = this.database(databaseId)
    if (!database) return new DbCallError('not_found', `Unknown database ${clip(databaseId, 80)}`)
    if (!database.enabled) return new DbCallError('disabled', `${database.name} is disabled`)
    return new DbCallError('unavailable', `${database.name} is not running (${CAUSE})`)
  }
}

function stateOf(enabled: boolean): { status: 'disabled' | 'unavailable'; cause?: string } {
  return enabled ? { status: 'unavailable', cause: `unavailable: ${CAUSE}` } : { status: 'disabled' }
}

function loggerState({ databaseId, enabled, id, name }: DbLogger): LoggerState {
  return { id, name, databaseId, ...stateOf(enabled), queue: 0, dropped: 0 }
}
