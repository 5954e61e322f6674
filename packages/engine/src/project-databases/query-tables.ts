import type { DbQueryResult, TableRowsResult } from '@zelmora/plugin-api'
import type { DbQuery } from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import { failureOf } from './causes.ts'

interface QueryTablesParts {
  clock: Clock
  /** The values of a query's parameters now. */
  valuesOf(query: DbQuery): Record<string, unknown>
  run(query: DbQuery, values: Record<string, unknown>): Promise<DbQueryResult>
  /** The most that all results may take together, in UTF-16 units of their JSON text. */
  maxBytes?: number | undefined
}

type Result = Omit<DbQueryResult, 'ms'> | ReturnType<typeof failureOf>

interface CachedResult {
  /** The values of the parameters with which the query was run. */
  key: string
  running?: Promise<void> | undefined
  result?: Result
  /** When the result came: by the wall clock, and by the monotonic one. */
  ts: number
  at: number
  bytes: number
}

const MAX_BYTES = 32 * 1024 * 1024
/** The windows ask again as soon after a failure. */
const FAILURE_KEPT_MS = 5000

/** The rows of the project's query tables: all sessions share each result until it is old. */
export class QueryTables {
  readonly #parts: QueryTablesParts
  /** By the query's id. The result that was refreshed longest ago comes first. */
  readonly #cache = new Map<string, CachedResult>()
  #bytes = 0
  #closed = false

  constructor(parts: QueryTablesParts) {
    this.#parts = parts
  }

  /** After this, the results of queries that still run are dropped. */
  close(): void {
    this.#closed = true
  }

  /** Only engineers read more of a failure than its code. */
  async rows(query: DbQuery, engineer: boolean): Promise<TableRowsResult> {
    const values = this.#parts.valuesOf(query)
    const key = JSON.stringify(values)
    let cached = this.#cache.get(query.id)
    if (cached?.key !== key) {
      this.#forget(query.id)
      cached = { key, ts: 0, at: Number.NEGATIVE_INFINITY, bytes: 0 }
      this.#cache.set(query.id, cached)
    }
    const hasFailed = cached.result && 'code' in cached.result
    const keptMs = hasFailed ? Math.min(query.refreshMs, FAILURE_KEPT_MS) : query.refreshMs
    if (this.#parts.clock.monotonic() - cached.at >= keptMs) {
      cached.running ??= this.#refresh(query, values, cached)
      await cached.running
    }
    return answer(cached, query.refreshMs, engineer)
  }

  async #refresh(query: DbQuery, values: Record<string, unknown>, cached: CachedResult): Promise<void> {
    let result: Result
    try {
      const { ms: _ms, ...shown } = await this.#parts.run(query, values)
      result = shown
    } catch (error) {
      result = failureOf(error)
    }
    cached.running = undefined
    if (this.#closed) return
    const { clock } = this.#parts
    Object.assign(cached, { result, ts: clock.now(), at: clock.monotonic() })
    if (this.#cache.get(query.id) === cached) this.#keep(query.id, cached)
  }

  #keep(queryId: string, cached: CachedResult): void {
    this.#forget(queryId)
    cached.bytes = JSON.stringify(cached.result).length
    this.#bytes += cached.bytes
    this.#cache.set(queryId, cached)
    for (const other of this.#cache.keys()) {
      if (this.#bytes <= (this.#parts.maxBytes ?? MAX_BYTES) || other === queryId) break
      this.#forget(other)
    }
  }

  #forget(queryId: string): void {
    this.#bytes -= this.#cache.get(queryId)?.bytes ?? 0
    this.#cache.delete(queryId)
  }
}

function answer({ result, ts }: CachedResult, refreshMs: number, engineer: boolean): TableRowsResult {
  const empty = { columns: [], rows: [], truncated: false, ts, refreshMs }
  if (!result) return { ...empty, status: 'error', error: 'unavailable' }
  if (!('code' in result)) return { status: 'ok', ...result, ts, refreshMs }
  const { code, message } = result
  if (code === 'preview_unavailable') return { ...empty, status: 'preview_unavailable' }
  return { ...empty, status: 'error', error: engineer ? `${code}: ${message}` : code }
}
