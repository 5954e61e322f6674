import type { ScriptRunContext } from '../sandbox/host-operations.ts'
import { newCorrelationId } from '../writes/audit-meta.ts'

/** On whose behalf, and as part of which run, script code runs at this moment; empty while none runs. */
export class RunContext {
  #current: ScriptRunContext = {}

  get current(): ScriptRunContext {
    return this.#current
  }

  /** Does the work in the given context and then returns to the one before, so that contexts nest. */
  within<Result>(context: ScriptRunContext, work: () => Result): Result {
    const outer = this.#current
    this.#current = { ...context, cid: context.cid ?? newCorrelationId() }
    try {
      return work()
    } finally {
      this.#current = outer
    }
  }
}
