import type { RequestOptions } from '@zelmora/plugin-api'
import type { EngineClient } from '../engine/engine-client.ts'

type WorkClient = Pick<EngineClient, 'beginWork' | 'session' | 'silences'>

const SILENCE = 'The engine did not answer in time. Check the present values before you repeat it.'
const OTHER_USER = 'The user has changed since this was begun.'

/**
 * What one press, entry or screen event has begun. It belongs to whoever was signed in then: when that user leaves, or
 * the engine falls silent, whatever is left would come as a surprise.
 */
export class BegunWork {
  readonly #client: WorkClient
  readonly #user: string | null
  #number: number
  #silences: number

  /** `number` is for work of which another part has begun already. */
  constructor(client: WorkClient, number = client.beginWork()) {
    this.#client = client
    this.#user = userOf(client)
    this.#number = number
    this.#silences = client.silences
  }

  /** Goes with each request of this work. */
  get options(): Pick<RequestOptions, 'work'> {
    return { work: this.#number }
  }

  /** Why nothing more of it may be done. */
  get end(): string | undefined {
    if (userOf(this.#client) !== this.#user) return OTHER_USER
    return this.#client.silences === this.#silences ? undefined : SILENCE
  }

  /** Called when the operator has confirmed the rest, and so has seen what others have set meanwhile. */
  confirmed(): void {
    this.#number = this.#client.beginWork()
    this.#silences = this.#client.silences
  }
}

function userOf({ session }: WorkClient): string | null {
  return session?.user ?? null
}
