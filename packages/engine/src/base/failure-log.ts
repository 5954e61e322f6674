import { messageOf } from '@zelmora/basics'
import type { Clock } from './clock.ts'
import type { SystemLog } from './system-log.ts'

const QUIET_MS = 60_000

/** Logs failures that may come again with every value or tick: for each kind one line a minute. */
export class FailureLog {
  readonly #parts: { clock: Pick<Clock, 'monotonic'>; log: Pick<SystemLog, 'log'> }
  readonly #loggedAt = new Map<string, number>()

  constructor(parts: { clock: Pick<Clock, 'monotonic'>; log: Pick<SystemLog, 'log'> }) {
    this.#parts = parts
  }

  report(kind: string, error: unknown): void {
    const now = this.#parts.clock.monotonic()
    if (now - (this.#loggedAt.get(kind) ?? Number.NEGATIVE_INFINITY) < QUIET_MS) return
    this.#loggedAt.set(kind, now)
    this.#parts.log.log('error', `${kind} failed: ${messageOf(error)}`)
  }
}
