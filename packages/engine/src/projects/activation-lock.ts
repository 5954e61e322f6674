import { RpcError } from '../base/errors.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'

/** The answer to a request that comes while the project is being changed, by the kind of change. */
const BUSY = {
  deploy: 'A deploy is already running',
  rollback: 'A rollback is running',
  resume: 'The station is still starting its project',
  'site reload': 'The site configuration is being reloaded',
  'studio preview': 'A preview is loading',
  load: 'A project is loading',
}

export type ActivationLabel = keyof typeof BUSY

const REPLACED = 'Somebody has changed the running project meanwhile: look again at what this would replace.'
const NOT_FRESH =
  'This station is no longer empty: a release was deployed meanwhile. An engineer signs in to deploy.'

export interface ActivationOptions {
  /** The change waits for its turn instead of being refused. */
  wait?: boolean | undefined
  /** Runs the change only while the station has neither a project nor an account. */
  requireFresh?: boolean | undefined
  /** Runs the change only while this deployment runs; `null` stands for none. */
  replaces?: string | null | undefined
}

interface ActivationLockParts {
  sessions: Pick<ClientSessions, 'isFresh'>
  deployments: { running(): string | null }
}

/** Lets one change of the running project at a time happen. */
export class ActivationLock {
  readonly #parts: ActivationLockParts
  #holder: ActivationLabel | undefined
  readonly #waiting: { label: ActivationLabel; takeOver: () => void }[] = []

  constructor(parts: ActivationLockParts) {
    this.#parts = parts
  }

  get busy(): boolean {
    return this.#holder !== undefined
  }

  /**
   * Runs the change while no other one runs. Changes that wait take their turns in the order in which they were asked
   * for.
   */
  async activate<Result>(
    label: ActivationLabel,
    { wait = false, requireFresh = false, replaces }: ActivationOptions,
    change: () => Result | Promise<Result>,
  ): Promise<Result> {
    if (this.#holder === undefined) {
      this.#holder = label
    } else {
      if (!wait) throw new RpcError('busy', BUSY[this.#holder])
      await new Promise<void>((takeOver) => this.#waiting.push({ label, takeOver }))
    }
    try {
      if (requireFresh && !this.#parts.sessions.isFresh()) throw new RpcError('not_fresh', NOT_FRESH)
      if (replaces !== undefined && replaces !== this.#parts.deployments.running()) {
        throw new RpcError('changed', REPLACED)
      }
      return await change()
    } finally {
      // The next change gets its turn at once: a request that comes in between is refused with the name of that one.
      const next = this.#waiting.shift()
      this.#holder = next?.label
      next?.takeOver()
    }
  }
}
