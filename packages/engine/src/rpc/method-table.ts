import type { Permission } from '@zelmora/project-schema'
import type { Session } from '../sessions/session.ts'
import type { Params } from './params.ts'

export interface Method {
  /** What the session must hold; absent: open to every session. */
  permission?: Permission | undefined
  /** The result, or a promise of it, is the reply. A refusal is thrown. */
  run(session: Session, params: Params): unknown
}

/** Every method that a client can call, by name. */
export class MethodTable {
  readonly #methods = new Map<string, Method>()

  add(methods: Record<string, Method>): void {
    for (const [name, method] of Object.entries(methods)) {
      if (this.#methods.has(name)) throw new Error(`Method "${name}" is defined twice`)
      this.#methods.set(name, method)
    }
  }

  find(name: string): Method | undefined {
    return this.#methods.get(name)
  }
}
