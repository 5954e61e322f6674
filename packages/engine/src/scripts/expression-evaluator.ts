import type { ScriptRunResult } from '@zelmora/plugin-api'
import type { QuickJSHandle } from 'quickjs-emscripten-core'
import type { Sandbox } from '../sandbox/sandbox.ts'

const EXPR_CACHE_MAX = 5000
const COMPILE_MS = 200
const EVALUATE_MS = 50
/** A failure that took longer is not repeated at once. */
const SLOW_FAILURE_MS = 10
const REST_MS = 500

/** The globals that expressions mostly use: as parameters they are found faster. */
const EXPR_HELPERS = [
  ...['tag', 'tags', 'vars', 'now', 'alarms', 'Math', 'JSON', 'Number', 'String', 'Boolean', 'Array'],
  ...['Object', 'Date', 'isNaN', 'isFinite', 'parseFloat', 'parseInt'],
].join(', ')

/** Evaluates expressions in a hardened sandbox. Each is compiled once. */
export class ExprVm {
  readonly #box: Sandbox
  /** By the expression's text. */
  readonly #compiled = new Map<string, QuickJSHandle>()
  /**
   * Expressions that took long to fail, until when they do so at once. The more there are, the longer they rest: a few
   * that never end would otherwise take all of the engine's time.
   */
  readonly #resting = new Map<string, { until: number; failure: ScriptRunResult }>()

  constructor(box: Sandbox) {
    this.#box = box
  }

  eval(expr: string): ScriptRunResult {
    const resting = this.#resting.get(expr)
    if (resting && performance.now() < resting.until) return resting.failure
    const result = this.#evaluate(expr)
    if (!result.ok && result.ms > SLOW_FAILURE_MS) {
      const slow = this.#resting.size + (resting ? 0 : 1)
      this.#resting.set(expr, { until: performance.now() + slow * REST_MS, failure: result })
    } else if (resting) {
      this.#resting.delete(expr)
    }
    return result
  }

  #evaluate(expr: string): ScriptRunResult {
    // A sandbox that broke is built anew at its next use, and what was compiled in it is gone.
    if (!this.#box.bridge) this.#compiled.clear()
    const known = this.#compiled.get(expr)
    if (known) return this.#box.call(known, EVALUATE_MS)

    const built = this.#box.compile(sourceOf(expr), COMPILE_MS)
    if ('error' in built) return { ok: false, error: built.error, ms: 0, logs: [] }
    const { compiled } = built
    if (this.#compiled.size < EXPR_CACHE_MAX) {
      this.#compiled.set(expr, compiled)
      return this.#box.call(compiled, EVALUATE_MS)
    }
    const result = this.#box.call(compiled, EVALUATE_MS)
    this.#box.bridge?.release(compiled)
    return result
  }

  dispose(): void {
    this.#compiled.clear()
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
