import type { ScriptRunResult } from '@zelmora/plugin-api'
import type { QuickJSHandle } from 'quickjs-emscripten-core'
import type { Sandbox } from '../sandbox/sandbox.ts'
import type { SlowExpression, SlowExpressions } from './slow-expressions.ts'

const EXPR_CACHE_MAX = 5000
const COMPILE_MS = 200
const EVALUATE_MS = 50
/** An evaluation that took longer is not done again while others wait for it. */
const SLOW_MS = 10
/** What has failed slowly gets less time for most further tries, so that one that has recovered is soon found. */
const TRY_MS = 5
const WHOLE_TRY_EVERY = 8
/** How long an expression rests that broke the sandbox of all. */
const REST_MS = 10_000

/** The globals that expressions mostly use: as parameters they are found faster. */
const EXPR_HELPERS = [
  ...['tag', 'tags', 'vars', 'now', 'alarms', 'Math', 'JSON', 'Number', 'String', 'Boolean', 'Array'],
  ...['Object', 'Date', 'isNaN', 'isFinite', 'parseFloat', 'parseInt'],
].join(', ')

export interface ExprResult extends ScriptRunResult {
  /** A tag that it has read still waits for its first value, so that the outcome means nothing yet. */
  waits?: boolean
}

interface KnownSlow extends SlowExpression {
  /** The last outcome, which holds until there is a new one. */
  result: ExprResult
  failures: number
  restsUntil: number
}

export interface ExprVmOptions {
  /** Shared by all evaluators, since they share the engine's time. */
  slow: SlowExpressions
  /** Hears of the new outcome of an expression whose last one was answered meanwhile. */
  onRefreshed?: ((expr: string, result: ExprResult) => void) | undefined
}

/** Evaluates expressions in a hardened sandbox. Each is compiled once. */
export class ExprVm {
  readonly #box: Sandbox
  readonly #options: ExprVmOptions
  /** By the expression's text. */
  readonly #compiled = new Map<string, QuickJSHandle>()
  readonly #slow = new Map<string, KnownSlow>()
  /** Were slow once, perhaps because the machine was busy. */
  readonly #suspects = new Set<string>()

  constructor(box: Sandbox, options: ExprVmOptions) {
    this.#box = box
    this.#options = options
  }

  /** While slow ones wait, or pause, they are answered with their last outcome, and evaluated in their turn. */
  eval(expr: string): ExprResult {
    const known = this.#slow.get(expr)
    if (!known) {
      const result = this.#evaluate(expr)
      if (result.ms <= SLOW_MS) this.#suspects.delete(expr)
      else if (!result.ok || this.#suspects.has(expr)) this.#watch(expr, result)
      else this.#suspects.add(expr)
      return result
    }
    const { slow } = this.#options
    if (performance.now() < known.restsUntil) return known.result
    if (slow.isNext(known)) return this.#evaluateAgain(expr, known)
    slow.add(known)
    return known.result
  }

  #watch(expr: string, result: ExprResult): void {
    const slow: KnownSlow = {
      result,
      failures: 0,
      restsUntil: 0,
      spent: 0,
      evaluate: () => this.#options.onRefreshed?.(expr, this.#evaluateAgain(expr, slow)),
    }
    this.#slow.set(expr, slow)
    this.#suspects.delete(expr)
    this.#note(slow, result)
  }

  #evaluateAgain(expr: string, slow: KnownSlow): ExprResult {
    const isShortTry = slow.failures % WHOLE_TRY_EVERY > 0
    const result = this.#evaluate(expr, isShortTry ? TRY_MS : EVALUATE_MS)
    this.#note(slow, result)
    if (result.ok && result.ms <= SLOW_MS) this.#slow.delete(expr)
    return result
  }

  #note(slow: KnownSlow, result: ExprResult): void {
    slow.result = result
    slow.failures = result.ok ? 0 : slow.failures + 1
    this.#options.slow.charge(slow, result.ms)
    if (!this.#box.bridge) slow.restsUntil = performance.now() + REST_MS
  }

  #evaluate(expr: string, limitMs = EVALUATE_MS): ExprResult {
    // A sandbox that broke is built anew at its next use, and what was compiled in it is gone.
    if (!this.#box.bridge) this.#compiled.clear()
    const known = this.#compiled.get(expr)
    if (known) return this.#call(known, limitMs)

    const start = performance.now()
    const built = this.#box.compile(sourceOf(expr), COMPILE_MS)
    if ('error' in built) {
      return { ok: false, error: built.error, ms: Math.round(performance.now() - start), logs: [] }
    }
    const { compiled } = built
    if (this.#compiled.size < EXPR_CACHE_MAX) {
      this.#compiled.set(expr, compiled)
      return this.#call(compiled, limitMs)
    }
    const result = this.#call(compiled, limitMs)
    this.#box.bridge?.release(compiled)
    return result
  }

  #call(compiled: QuickJSHandle, limitMs: number): ExprResult {
    const result = this.#box.call(compiled, limitMs)
    return this.#box.hasReadAwaited ? { ...result, waits: true } : result
  }

  dispose(): void {
    this.#compiled.clear()
    this.#slow.clear()
    this.#box.dispose()
  }
}

/** The line break keeps a comment at the end of the expression from taking the bracket with it. */
function sourceOf(expr: string): string {
  return `(function (${EXPR_HELPERS}) {
    'use strict'
    return function () {
      return (${expr}
      )
    }
  })(${EXPR_HELPERS})`
}
