import { EventEmitter } from 'node:events'
import type { DbDiagnostics, DbQueryResult, DbRuntimeConfig, DbStatement } from '@zelmora/plugin-api'
import type { DatabaseEvents, DatabaseProcess } from '../src/project-databases/database-process.ts'

/** A project database without a process. It keeps everything that was written, and answers as the test wants. */
export class PlayedDatabase extends EventEmitter<DatabaseEvents> implements DatabaseProcess {
  readonly config: DbRuntimeConfig
  diag: DbDiagnostics = { pending: 0, ok: 0, errors: 0, poolSize: 0 }
  restarts = 0
  password: string | undefined
  /** What happened, in order: starts, stops and tables. */
  readonly told: string[] = []
  /** Every batch that the database was asked to write. */
  readonly batches: DbStatement[][] = []
  respond: (statements: DbStatement[]) => number[] | Promise<number[]> = (statements) =>
    statements.map(() => 1)
  rows: (statement: DbStatement) => DbQueryResult['rows'] | Promise<DbQueryResult['rows']> = () => []
  create: (ddl: string) => void = () => {}

  constructor(config: DbRuntimeConfig) {
    super()
    this.config = config
  }

  start(): void {
    this.told.push('start')
    this.emit('status', 'connecting', undefined)
  }

  async stop(): Promise<void> {
    this.told.push('stop')
    this.emit('status', 'stopped', undefined)
  }

  setPassword(password: string | undefined): void {
    this.password = password
  }

  connect(): void {
    this.emit('status', 'connected', undefined)
  }

  fail(cause: string): void {
    this.emit('status', 'backoff', cause)
  }

  query: DatabaseProcess['query'] = async (statement, { maxRows }) => {
    const rows = await this.rows(statement)
    return { columns: ['a'], rows: rows.slice(0, maxRows), truncated: rows.length > maxRows, ms: 1 }
  }

  exec: DatabaseProcess['exec'] = async (statements) => {
    this.batches.push(statements)
    return { rowsAffected: await this.respond(statements), ms: 1 }
  }

  test: DatabaseProcess['test'] = async () => ({ ms: 1, server: 'Played' })

  ensure: DatabaseProcess['ensure'] = async (ddl) => {
    this.create(ddl)
    this.told.push(/"(\w+)"/.exec(ddl)![1]!)
  }
}
