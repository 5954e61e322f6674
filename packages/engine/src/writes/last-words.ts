import type { WriteRefusal, WriteRequest } from './write-request.ts'

interface Word {
  user: string
  /** When it was asked for, in monotonic time. */
  askedAt: number
}

/**
 * What people have last set, tag by tag. It stays until somebody sets the tag who asked for that later: a list of
 * actions, a recipe load or a script that was held up replaces nothing that is newer than its own beginning.
 */
export class LastWords {
  readonly #words = new Map<string, Word>()

  refusalOf({ begunAt, tag }: WriteRequest): WriteRefusal | undefined {
    const word = this.#words.get(tag)
    if (!word || begunAt === undefined || begunAt >= word.askedAt) return undefined
    return {
      code: 'changed',
      error: `${tag} stays as it is: ${word.user} has written to it since this was begun`,
    }
  }

  /** To be called for each write that is sent. What the project's scripts do by themselves is nobody's word. */
  note({ actor, begunAt, source, tag }: WriteRequest, now: number): void {
    if (source.kind === 'script' && actor.sessionId === undefined) return
    this.#words.set(tag, { user: actor.user, askedAt: begunAt ?? now })
  }
}
