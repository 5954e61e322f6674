import type { ScriptRunResult } from '@zelmora/plugin-api'
import type { QuickJSHandle } from 'quickjs-emscripten-core'
import type { Sandbox } from '../sandbox/sandbox.ts'
import type { SlowExpressions } from './slow-expressions.ts'

const EXPR_CACHE_MAX = 5000
const COMPILE_MS = 200
const EVALUATE_MS = 50
/**
 * An expression that takes longer counts as slow: it has to wait for its turn, and is answered with its last outcome.
 */
const SLOW_MS = 10
/**
 * An expression that broke the sandbox rests for so long, since it breaks the sandbox of all other expressions, too.
 */
const REST_MS = 10_000

/** The globals that expressions mostly use. They are handed over as parameters, which are found faster. */
const EXPR_HELPERS = [
  ...['tag', 'tags', 'vars', 'now', 'alarms', 'Math', 'JSON', 'Number', 'String', 'Boolean', 'Array'],
  ...['Object', 'Date', 'isNaN', 'isFinite', 'parseFloat', 'parseInt'],
].join(', ')

export interface ExprResult extends ScriptRunResult {
  /** The expression has read a tag that still waits for its first value: its outcome means nothing yet. */
  waits?: boolean
  /** The expression has read of something that was on when its device was lost, and may be off by now. */
  isDoubtful?: boolean
}

interface SlowExpression {
  /** The last outcome, which holds until there is a new one. */
  result: ExprResult
  restsUntil: number
  /** Evaluates the expression when its turn comes. */
  refresh(): void
}

export interface ExprVmOptions {
  /** Shared by all evaluators, since they share the engine's time. */
  slow: SlowExpressions
  /** Told of the new outcome of a slow expression, after its last outcome was answered in the meantime. */
  onRefreshed?: ((expr: string, result: ExprResult) => void) | undefined
}

/** Evaluates expressions in a hardened sandbox. Each is compiled once. */
export class ExprVm {
  readonly #box: Sandbox
  readonly #options: ExprVmOptions
  /** By the expression's text. */
  readonly #compiled = new Map<string, QuickJSHandle>()
  readonly #slow = new Map<string, SlowExpression>()
  /** Expressions that were slow once, perhaps because the machine was busy. */
  readonly #suspects = new Set<string>()

  constructor(box: Sandbox, options: ExprVmOptions) {
    this.#box = box
    this.#options = options
  }

  /** Answers an expression's outcome. For a slow one that has to wait for its turn, that is the last one. */
  eval(expr: string): ExprResult {
    const known = this.#slow.get(expr)
    if (!known) {
      const result = this.#evaluate(expr)
      if (result.ms <= SLOW_MS) this.#suspects.delete(expr)
      else if (!result.ok || this.#suspects.has(expr)) this.#noteSlow(expr, result)
      else this.#suspects.add(expr)
      return result
    }
    if (performance.now() < known.restsUntil) return known.result
    if (this.#options.slow.isFree) return this.#evaluateAgain(expr, known)
    this.#options.slow.add(known.refresh)
    return known.result
  }

  #noteSlow(expr: string, result: ExprResult): void {
    const slow: SlowExpression = {
      result,
      restsUntil: 0,
      refresh: () => {
        const result = this.#evaluateAgain(expr, slow)
        this.#options.onRefreshed?.(expr, result)
      },
    }
    this.#slow.set(expr, slow)
    this.#suspects.delete(expr)
    this.#note(slow, result)
  }

  #evaluateAgain(expr: string, slow: SlowExpression): ExprResult {
    const result = this.#evaluate(expr)
    this.#note(slow, result)
    if (result.ok && result.ms <= SLOW_MS) this.#slow.delete(expr)
    return result
  }

  #note(slow: SlowExpression, result: ExprResult): void {
    slow.result = result
    this.#options.slow.charge(result.ms)
    if (!this.#box.bridge) slow.restsUntil = performance.now() + REST_MS
  }

  #evaluate(expr: string): ExprResult {
    // The sandbox broke: it is built anew at its next use, without the functions that were compiled in it.
    if (!this.#box.bridge) this.#compiled.clear()
    const known = this.#compiled.get(expr)
    if (known) return this.#call(known)

    const start = performance.now()
    const built = this.#box.compile(sourceOf(expr), COMPILE_MS)
    if ('error' in built) {
      return { ok: false, error: built.error, ms: Math.round(performance.now() - start), logs: [] }
    }
    const { compiled } = built
    if (this.#compiled.size < EXPR_CACHE_MAX) {
      this.#compiled.set(expr, compiled)
      return this.#call(compiled)
    }
    const result = this.#call(compiled)
    this.#box.bridge?.release(compiled)
    return result
  }

  #call(compiled: QuickJSHandle): ExprResult {
    const result = this.#box.call(compiled, EVALUATE_MS)
    if (this.#box.hasReadAwaited) return { ...result, waits: true }
    return this.#box.hasReadLost ? { ...result, isDoubtful: true } : result
  }

  dispose(): void {
    this.#compiled.clear()
    this.#slow.clear()
    this.#box.dispose()
  }
}

/** An expression may end in a comment: without the line break, that would take the bracket with it. */
function sourceOf(expr: string): string {
  return `(function (${EXPR_HELPERS}) {
    'use strict'
    return function () {
      return (${expr}
      )
    }
  })(${EXPR_HELPERS})`
}
