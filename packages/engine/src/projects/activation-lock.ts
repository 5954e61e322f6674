import { RpcError } from '../base/errors.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'

/** What a request is told that comes while this changes the project. */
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
  /** Waits its turn in place of being refused. */
  wait?: boolean | undefined
  /** Runs only while the station has neither a project nor an account. */
  requireFresh?: boolean | undefined
  /** Runs only while this is the deployment that runs; `null`: none. */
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

  /** Runs the change as the only one. Those that wait come in the order in which they asked. */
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
      // Handed over at once: a request that comes between the two is refused with the name of the next one.
      const next = this.#waiting.shift()
      this.#holder = next?.label
      next?.takeOver()
    }
  }
}
