/*
 * Turns the engine's requests into calls on one database adapter, and reports answers, failures
 * and changes of status through `send`. An `init` stores the configuration and starts an attempt
 * to connect. Work on the database passes through #answer, which checks the connection and the
 * time left, and then sends `ok` or `fail` under the request's reqId. A failure that costs the
 * connection moves #status to "backoff", and a timer starts the next attempt. Once a stop has set
 * #stopping, no new attempt begins.
 */
import { GrowingPause, within } from '@zelmora/basics'
import { machineTime } from '@zelmora/basics/node'
import type { DbAdapter, DbAnswers, DbHostReport, DbHostRequest, DbRuntimeConfig } from '@zelmora/plugin-api'
import { timeLeft } from './call-time.ts'
import { cut, DbFailure, isKeyTaken, isLost, toFailure } from './failures.ts'

interface DbHostParts {
  adapterFor(config: DbRuntimeConfig): DbAdapter
  send(report: DbHostReport): void
  exit(code: number): void
}

/** An attempt to connect may take so much longer than the driver's own limit. */
const CONNECT_GRACE_MS = 5000
/**
 * At a stop, a batch that is under way gets so long to end: else the engine would send it again later. The engine
 * itself waits 2 s for this process.
 */
const LAST_EXEC_MS = 1500
/**
 * Together with LAST_EXEC_MS this is at most 1500 + 200 = 1700 ms, which fits into the engine's 2
 * s.
 */
const LAST_CLOSE_MS = 200
const SERVER_LENGTH = 120

type Request = Exclude<DbHostRequest, { t: 'init' | 'diag' | 'stop' }>

/** Keeps one database connected, and carries out the engine's requests on it. */
export class DbHost {
  readonly #parts: DbHostParts
  #config: DbRuntimeConfig | undefined
  #adapter: DbAdapter | undefined
  #status: 'stopped' | 'connecting' | 'connected' | 'backoff' = 'stopped'
  /** Why the status is "backoff". */
  #cause: string | undefined
  #attempt: Promise<void> | undefined
  /**
   * Set from the scheduling until the next attempt begins, so that no second timer is started
   * meanwhile.
   */
  #reconnect: NodeJS.Timeout | undefined
  readonly #pause = new GrowingPause()
  #stopping = false
  readonly #writing = new Set<Promise<void>>()
  readonly #counts = { pending: 0, ok: 0, errors: 0 }

  constructor(parts: DbHostParts) {
    this.#parts = parts
    parts.send({ t: 'ready' })
  }

  /**
   * Calls may overlap, since the process channel does not wait for one request before it hands
   * over the next. Answers can therefore leave in another order than the requests came.
   */
  async receive(request: DbHostRequest): Promise<void> {
    switch (request.t) {
      case 'init':
        this.#config = request.db
        return this.#connect()
      case 'query':
        return this.#answer(request, async (adapter, endsAt) => ({
          query: await adapter.query(request, request, endsAt),
        }))
      case 'exec':
        return this.#exec(request)
      case 'test':
        // During a backoff this tries at once instead of waiting for the timer. A failed attempt
        // does not throw here: #answer then reports its cause.
        if (this.#status !== 'connected') await this.#connect()
        return this.#answer(request, async (adapter, endsAt) => {
          const { ms, server } = await adapter.test(endsAt)
          return { test: { ms, server: cut(server).slice(0, SERVER_LENGTH) } }
        })
      case 'ensure':
        return this.#ensure(request)
      case 'diag': {
        const poolSize = this.#adapter?.poolSize() ?? 0
        return this.#parts.send({ t: 'diag', diag: { ...this.#counts, poolSize } })
      }
      case 'stop':
        return this.#stop()
    }
  }

  #exec(request: Request & { t: 'exec' }): Promise<void> {
    const { inBackground, mayBeWritten, seen, statements, upsert } = request
    if (this.#config?.access === 'read') {
      this.#counts.errors += 1
      return this.#fail(request, new DbFailure('read_only', 'This database is read-only (access: read)'))
    }
    if (upsert && statements.length !== 2) {
      return this.#fail(request, new DbFailure('param_count', 'An upsert is one UPDATE and one INSERT'))
    }
    const writing = this.#answer(request, async (adapter, endsAt) => ({
      exec: await adapter.exec(statements, { endsAt, inBackground, seen, upsert }).catch((error) => {
        // For a batch that may have been written before, a taken key counts as success with no row
        // affected.
        if (mayBeWritten && isKeyTaken(error)) return { rowsAffected: [0], ms: 0 }
        throw error
      }),
    }))
    // The promise ends after the answer has been sent, so a stop that waits for it covers the
    // report too.
    this.#writing.add(writing)
    return writing.finally(() => this.#writing.delete(writing))
  }

  #ensure(request: Request & { t: 'ensure' }): Promise<void> {
    if (this.#config?.kind !== 'sqlite' || this.#config.access !== 'readwrite') {
      const message = 'Tables are created only in a SQLite database with read and write access'
      return this.#fail(request, new DbFailure('forbidden', message))
    }
    // The time limit is checked before the work starts, but is not handed on to `ensure`.
    return this.#answer(request, async (adapter) => {
      if (!adapter.ensure) throw new DbFailure('forbidden', 'This database does not create tables')
      await adapter.ensure(request.ddl)
      return {}
    })
  }

  /**
   * A failure of the work is sent as a report and not thrown, so callers need no handling of their
   * own.
   */
  async #answer(
    request: Request,
    work: (adapter: DbAdapter, endsAt: number) => Promise<DbAnswers>,
  ): Promise<void> {
    this.#counts.pending += 1
    const adapter = this.#adapter
    try {
      // A lost adapter stays in its field until the next attempt, so the status has to be checked
      // as well.
      if (!adapter || this.#status !== 'connected') {
        const cause = this.#cause ? `Not connected (${this.#cause})` : 'Not connected yet'
        throw new DbFailure('unavailable', cause)
      }
      const endsAt = endOf(request)
      // Fails for a request that came too late: nobody waits for its answer, and a write would be sent once more.
      timeLeft(endsAt)
      const result = await work(adapter, endsAt)
      this.#counts.ok += 1
      this.#parts.send({ t: 'ok', reqId: request.reqId, ...result })
    } catch (error) {
      // Without an adapter the error is already a DbFailure, which toFailure returns unchanged.
      const failure = toFailure(error, adapter?.classify ?? (() => 'db_error'))
      this.#counts.errors += 1
      await this.#fail(request, failure)
      // A late failure from an adapter that has been replaced must not end the new connection.
      if (adapter && adapter === this.#adapter && isLost(failure.code)) this.#lost(adapter, failure)
    } finally {
      this.#counts.pending -= 1
    }
  }

  async #fail({ reqId }: Request, { code, message }: DbFailure): Promise<void> {
    this.#parts.send({ t: 'fail', reqId, code, message })
  }

  async #lost(adapter: DbAdapter, failure: DbFailure): Promise<void> {
    if (this.#status !== 'connected' || this.#stopping) return
    // Set before the wait for `close`: new requests are refused at once, and other calls that fail
    // on the same connection return above.
    this.#setStatus('backoff', failure)
    await adapter.close()
    this.#scheduleReconnect()
  }

  /** Makes one attempt at a time: whoever calls during an attempt waits for that one. */
  #connect(): Promise<void> {
    if (!this.#config || this.#stopping) return Promise.resolve()
    this.#attempt ??= this.#tryToConnect(this.#config).finally(() => {
      this.#attempt = undefined
    })
    return this.#attempt
  }

  async #tryToConnect(config: DbRuntimeConfig): Promise<void> {
    clearTimeout(this.#reconnect)
    this.#reconnect = undefined
    this.#setStatus('connecting')
    // After a loss this adapter has been closed once already, so `close` must bear a second call.
    await this.#adapter?.close()
    this.#adapter = undefined
    // With a connectTimeoutMs of 10000 the limit is 15000 ms, and the message says 15 s.
    const limit = config.connectTimeoutMs + CONNECT_GRACE_MS
    let adapter: DbAdapter | undefined
    try {
      // Inside the `try`, so that a failure to make the adapter also leads to a backoff.
      adapter = this.#parts.adapterFor(config)
      await within(limit, adapter.open(), () => {
        throw new DbFailure('unavailable', `No connection within ${Math.round(limit / 1000)} s`)
      })
    } catch (error) {
      const failure = toFailure(error, adapter?.classify ?? (() => 'db_error'))
      await adapter?.close()
      if (this.#stopping) return
      this.#setStatus('backoff', failure)
      this.#scheduleReconnect()
      return
    }
    this.#adapter = adapter
    // The adapter is stored before this check, so that a stop still waiting for writes finds it
    // and closes it.
    if (this.#stopping) return
    this.#pause.reset()
    this.#setStatus('connected')
  }

  #setStatus(status: 'connecting' | 'connected' | 'backoff', failure?: DbFailure): void {
    this.#status = status
    // Without a failure this clears the old cause, and the report then has no `error` field.
    this.#cause = failure && `${failure.code}: ${failure.message}`
    this.#parts.send({ t: 'status', status, ...(this.#cause && { error: this.#cause }) })
  }

  #scheduleReconnect(): void {
    // A test may have begun to connect already.
    if (this.#status !== 'backoff' || this.#reconnect || this.#stopping) return
    this.#reconnect = setTimeout(() => this.#connect(), this.#pause.take())
  }

  async #stop(): Promise<void> {
    this.#stopping = true
    clearTimeout(this.#reconnect)
    // Waits for the batches that run at this moment, not for queries. After the limit the stop
    // goes on regardless.
    await within(LAST_EXEC_MS, Promise.all(this.#writing), () => [])
    if (this.#adapter) await within(LAST_CLOSE_MS, this.#adapter.close(), () => {})
    this.#parts.exit(0)
  }
}

function endOf(request: Request): number {
  if ('endsAt' in request && request.endsAt !== undefined) return request.endsAt
  // At a machine time of 20000, a timeoutMs of 5000 gives 25000. A request with neither field has
  // no end.
  return machineTime() + ('timeoutMs' in request ? request.timeoutMs : Number.POSITIVE_INFINITY)
}
