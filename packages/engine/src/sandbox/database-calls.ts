import { messageOf } from '@zelmora/basics'
import type { QuickJSDeferredPromise, QuickJSHandle } from 'quickjs-emscripten-core'
import type { ScriptDbRequest } from '../project-databases/script-request.ts'
import type { ScriptRunContext } from './host-operations.ts'
import { DATABASE_ARGUMENT_JS } from './preludes.ts'
import type { Sandbox } from './sandbox.ts'
import type { ScriptArguments, ValueBridge } from './value-bridge.ts'

const SCRIPT_DB_PENDING_MAX = 8

/** The database calls of one script: each answers a promise that the engine settles later. */
export class DatabaseCalls {
  /** By the number of a call, a promise that completes once the script has its answer. */
  readonly waiting = new Map<number, Promise<void>>()
  /** By the number of a call, the run that waits for it. */
  private readonly runs = new Map<number, ScriptRunContext>()
  private readonly box: Sandbox
  private readonly bridge: ValueBridge
  private readonly encode: QuickJSHandle
  private readonly newDbError: QuickJSHandle
  private lastNumber = 0

  constructor(box: Sandbox, bridge: ValueBridge) {
    this.box = box
    this.bridge = bridge
    this.encode = bridge.evaluate(DATABASE_ARGUMENT_JS, 'prelude')
    this.newDbError = bridge.evaluate('__zmDbError', 'prelude')
  }

  /** Starts a call and answers the promise that the script waits for. */
  call(fn: ScriptDbRequest['fn'], args: ScriptArguments): QuickJSHandle {
    const { box, bridge } = this
    const request = this.request(fn, args)
    const promise = bridge.context.newPromise()
    if (this.waiting.size >= SCRIPT_DB_PENDING_MAX) {
      const message = `At most ${SCRIPT_DB_PENDING_MAX} database calls may wait per script`
      if (fn !== 'query' && box.caps.write === 'live') this.auditRefusal(request, message)
      this.reject(promise, 'busy', message)
    } else if (fn !== 'query' && box.caps.write !== 'live') {
      this.handOver(promise, this.dryRun(request))
    } else if (!box.host.dbCall) {
      this.reject(promise, 'unavailable', 'Databases are not available here')
    } else {
      this.start(request, promise)
    }
    return promise.handle
  }

  /** The runs that wait for an answer. */
  waitingRuns(): Iterable<ScriptRunContext> {
    return this.runs.values()
  }

  private start(request: ScriptDbRequest, promise: QuickJSDeferredPromise): void {
    const { host, id } = this.box
    const runContext = host.captureContext?.()
    const number = ++this.lastNumber
    const settle = (hand: () => void) => {
      this.waiting.delete(number)
      this.runs.delete(number)
      // The sandbox was disposed, or built anew since the call: nobody there waits for the answer.
      if (this.box.bridge !== this.bridge) return
      try {
        this.box.resume(runContext, this.box.jobTimeoutMs, hand)
      } catch (error) {
        this.box.asyncError(`db: ${this.bridge.errorMessage(error)}`)
      }
    }
    const answer = (async () => host.dbCall?.(request, id))()
    const handing = answer.then(
      (value) => () => this.handOver(promise, value),
      (error) => () => this.handFailure(promise, error),
    )
    // The answer waits for its turn: a script that repeats a failed call at once would otherwise keep the engine busy
    // for ever.
    const settled = handing.then(
      (hand) => new Promise<void>((done) => this.box.takeTurn(() => done(settle(hand)))),
    )
    this.waiting.set(number, settled)
    if (runContext) this.runs.set(number, runContext)
  }

  private handOver(promise: QuickJSDeferredPromise, value: unknown): void {
    let copy: QuickJSHandle
    try {
      copy = this.bridge.toScript(value ?? null)
    } catch (thrown) {
      const cause = this.bridge.errorMessage(thrown)
      this.reject(promise, 'db_error', `The result could not be handed to the script: ${cause}`)
      return
    }
    promise.resolve(copy)
    this.bridge.release(copy)
  }

  private handFailure(promise: QuickJSDeferredPromise, error: unknown): void {
    const code = codeOf(error) ?? 'db_error'
    this.box.pushLog(`[warn] db: ${code}`)
    this.reject(promise, code, messageOf(error))
  }

  private reject(promise: QuickJSDeferredPromise, code: string, message: string): void {
    const { bridge } = this
    const texts = [bridge.toScript(code), bridge.toScript(message)]
    const error = bridge.call(this.newDbError, ...texts)
    promise.reject(error)
    for (const handle of [error, ...texts]) bridge.release(handle)
  }

  private auditRefusal(request: ScriptDbRequest, message: string): void {
    const { host, id } = this.box
    try {
      host.dbRefused?.(request, id, 'busy', message)
    } catch (error) {
      this.box.pushLog(`[error] db: the refusal could not be audited: ${messageOf(error)}`)
    }
  }

  /** Answers a write in a dry run, in which nothing is written. */
  private dryRun({ fn, databaseId, params, statements }: ScriptDbRequest) {
    const count = Array.isArray(statements) ? statements.length : 1
    const size = Array.isArray(statements)
      ? `${count} statement(s)`
      : `${Array.isArray(params) ? params.length : 0} params`
    this.box.pushLog(`[dry-run] db.${fn} ${databaseId} (${size}) not run`)
    return { rowsAffected: fn === 'batch' ? Array(count).fill(0) : 0, dryRun: true }
  }

  private request(fn: ScriptDbRequest['fn'], [database, ...rest]: ScriptArguments): ScriptDbRequest {
    const databaseId = this.bridge.optionalText(database)
    const [first, second, third] = rest.map((argument) => this.argument(argument))
    const opts = fn === 'batch' ? second : third
    return {
      fn,
      databaseId,
      ...(fn === 'batch' ? { statements: first } : { sql: first, params: second }),
      ...(isCallRecord(opts) && { opts }),
    }
  }

  private argument(handle: QuickJSHandle | undefined): unknown {
    if (!handle) return undefined
    const encoded = this.bridge.call(this.encode, handle).consume((text) => this.bridge.textOf(text))
    return decode(JSON.parse(encoded))
  }
}

/** Reads the JSON text that `DATABASE_ARGUMENT_JS` writes. */
function decode(encoded: unknown): unknown {
  if (!Array.isArray(encoded)) return encoded
  const [kind, ...parts] = encoded
  if (kind === 'list') return parts.map(decode)
  if (kind === 'number') return Number(parts[0])
  if (kind === 'undefined') return undefined
  if (kind === 'other') return { __zmNotScalar: parts[0] }
  const [sql, params, maxRows, timeoutMs] = parts.map(decode)
  return { sql, params, maxRows, timeoutMs }
}

function isCallRecord(value: unknown): value is { maxRows?: number; timeoutMs?: number } {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && !('__zmNotScalar' in value)
}

function codeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && error.code ? String(error.code) : undefined
}
