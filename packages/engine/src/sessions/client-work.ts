import { RpcError } from '../base/errors.ts'
import type { Session } from './session.ts'

/** What one press, entry or screen event has begun on a client. Later requests can be steps of it. */
export interface ClientWork {
  /** Whoever was signed in then; null for nobody. */
  user: string | null
  /** When the engine got the first request of it, in monotonic time. */
  begunAt: number
}

/** No client still has steps to send of a piece of work that is so many pieces old. */
const MOST_WORKS = 1000

/**
 * Answers when the work was begun of which a request is a step; a request that names none is a work of its own. A piece
 * of work belongs to the person who began it: when somebody else is signed in, its remaining steps are refused.
 */
export function workBegunAt({ user, works }: Session, id: unknown, now: number): number {
  if (typeof id !== 'number') return now
  const known = works.get(id)
  if (!known) {
    works.set(id, { user, begunAt: now })
    const [oldest] = works.keys()
    if (works.size > MOST_WORKS) works.delete(oldest!)
    return now
  }
  if (known.user !== user) {
    throw new RpcError(
      'session_ended',
      'The user has changed since this was begun. The rest was not carried out.',
    )
  }
  return known.begunAt
}
