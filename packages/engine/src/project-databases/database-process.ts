import { EventEmitter } from 'node:events'
import { machineTime } from '@zelmora/basics/node'
import type {
  DbAnswers,
  DbCallRank,
  DbDiagnostics,
  DbExecOptions,
  DbExecResult,
  DbHostReport,
  DbHostRequest,
  DbQueryResult,
  DbRuntimeConfig,
  DbServerInfo,
  DbStatement,
  DbStatus,
  LogLevel,
} from '@zelmora/plugin-api'
import { DbCallError } from '../base/errors.ts'
import { type ChildExit, SupervisedChild } from '../base/supervised-child.ts'

export interface DatabaseEvents {
  /** At every report, also of the same status. */
  status: [status: DbStatus, cause: string | undefined]
  log: [level: LogLevel, message: string]
}

interface QueryOptions extends DbCallRank {
  maxRows: number
  maxBytes?: number
  timeoutMs: number
}

interface ExecOptions extends DbExecOptions {
  timeoutMs: number
}

/** What the engine needs of the supervisor of one database's process. */
export interface DatabaseProcess {
  /** How often the process was started again after an unexpected exit. */
  readonly restarts: number
  readonly diag: DbDiagnostics
  /** How long the last call took that succeeded, in ms. */
  readonly lastMs?: number | undefined
  on<E extends keyof DatabaseEvents>(event: E, listener: (...args: DatabaseEvents[E]) => void): unknown
  start(): void
  /** Completes once the process has exited or was killed; never fails. */
  stop(): Promise<void>
  /** The password that the next start uses; none when it was removed. */
  setPassword(password: string | undefined): void
  query(statement: DbStatement, options: QueryOptions): Promise<DbQueryResult>
  exec(statements: DbStatement[], options: ExecOptions): Promise<DbExecResult>
  test(timeoutMs: number): Promise<DbServerInfo>
  ensure(ddl: string): Promise<void>
}

/** Makes the supervisor of a database, not yet started. */
export type DatabaseProcessFactory = (config: DbRuntimeConfig, hostScript: string) => DatabaseProcess

const RESULT_MAX_BYTES = 4 * 1024 * 1024
const MOST_WAITING = 256
/**
 * The process itself ends a call that takes too long. The engine waits so much longer, in case that the process hangs.
 */
const ANSWER_GRACE_MS = 2000
const ENSURE_TIMEOUT_MS = 10_000
/** Certificates of a company's own authority are trusted as the system trusts them. Older runtimes cannot do that. */
const SYSTEM_AUTHORITIES = ['--use-system-ca'].filter((flag) => process.allowedNodeEnvironmentFlags.has(flag))

type Request = Exclude<DbHostRequest, { t: 'init' | 'diag' | 'stop' }>
type WithoutId<R> = R extends unknown ? Omit<R, 'reqId'> : never

/** Runs the host of one project database as a child process of the engine. */
export class DbProc extends EventEmitter<DatabaseEvents> implements DatabaseProcess {
  readonly #child: SupervisedChild<DbHostReport>
  #config: DbRuntimeConfig
  #status: DbStatus = 'stopped'
  diag: DbDiagnostics = { pending: 0, ok: 0, errors: 0, poolSize: 0 }
  lastMs: number | undefined

  constructor(...[config, hostScript]: Parameters<DatabaseProcessFactory>) {
    super()
    this.#config = config
    this.#child = new SupervisedChild<DbHostReport>(
      { script: hostScript, execArgv: ['--max-old-space-size=256', ...SYSTEM_AUTHORITIES] },
      {
        init: () => ({ t: 'init', db: this.#config }) satisfies DbHostRequest,
        log: (level, message) => this.emit('log', level, message),
        message: (report) => this.#receive(report),
        exited: (exit) => this.#exited(exit),
      },
    )
  }

  get restarts(): number {
    return this.#child.restarts
  }

  get pid(): number | undefined {
    return this.#child.pid
  }

  setPassword(password: string | undefined): void {
    if (this.#config.kind !== 'sqlite') this.#config = { ...this.#config, password }
  }

  start(): void {
    this.#child.start()
    this.#setStatus('connecting')
  }

  async stop(): Promise<void> {
    const ran = await this.#child.stop()
    if (ran || this.#status !== 'stopped') this.#setStatus('stopped')
  }

  kill(): void {
    this.#child.kill()
  }

  async query(statement: DbStatement, options: QueryOptions): Promise<DbQueryResult> {
    const { query } = await this.#call(
      { t: 'query', ...statement, maxBytes: RESULT_MAX_BYTES, ...options, ...end(options) },
      options.timeoutMs,
    )
    this.lastMs = query!.ms
    return query!
  }

  async exec(
    statements: DbStatement[],
    { inBackground, mayBeWritten, seen, timeoutMs, upsert }: ExecOptions,
  ): Promise<DbExecResult> {
    const options = { inBackground, mayBeWritten, seen, timeoutMs, upsert }
    const { exec } = await this.#call({ t: 'exec', statements, ...options, ...end(options) }, timeoutMs)
    this.lastMs = exec!.ms
    return exec!
  }

  async test(timeoutMs: number): Promise<DbServerInfo> {
    const { test } = await this.#call({ t: 'test', timeoutMs }, timeoutMs + this.#config.connectTimeoutMs)
    this.lastMs = test!.ms
    return test!
  }

  async ensure(ddl: string): Promise<void> {
    await this.#call({ t: 'ensure', ddl }, ENSURE_TIMEOUT_MS)
  }

  async #call(request: WithoutId<Request>, timeoutMs: number): Promise<DbAnswers> {
    if (this.#child.pending >= MOST_WAITING) {
      throw new DbCallError('busy', `More than ${MOST_WAITING} calls are waiting for this database`)
    }
    const answer = await this.#child.request(request, timeoutMs + ANSWER_GRACE_MS)
    switch (answer.outcome) {
      case 'answer': {
        const reply = answer.message as DbHostReport & { t: 'ok' | 'fail' }
        if (reply.t === 'ok') return reply
        throw new DbCallError(reply.code, reply.message)
      }
      case 'timeout':
        throw new DbCallError('timeout', `No answer within ${Math.round(timeoutMs / 100) / 10} s`)
      case 'not running':
        throw new DbCallError('unavailable', 'The database process is not running')
      default:
        throw new DbCallError('unavailable', `The database process ${answer.outcome}`)
    }
  }

  #receive(report: DbHostReport): void {
    if (report.t === 'diag') this.diag = report.diag
    else if (report.t === 'status') {
      if (report.status === 'connected') this.#child.resetPause()
      this.#setStatus(report.status, report.error)
    }
  }

  #exited(exit: ChildExit): void {
    const how = exit.reason === 'hung' ? 'stopped answering and was killed' : `exited (${exit.how})`
    this.#setStatus('backoff', `unavailable: the database process ${how}`)
  }

  #setStatus(status: DbStatus, cause?: string): void {
    this.#status = status
    this.emit('status', status, cause)
  }
}

function end({ timeoutMs }: { timeoutMs: number }): { endsAt: number } {
  return { endsAt: machineTime() + timeoutMs }
}
