import { within } from '@zelmora/basics'

/** How long a write holds up later ones to other nodes while it is not answered. */
const HOLDS_UP_OTHERS_MS = 500

/**
 * The order in which the writes of a connection are sent:
 *
 * - Writes to one node go one after the other, each once the one before it is answered. So the last one that was asked
 *   for is the one that stays.
 * - A write also lets earlier ones to other nodes be answered first: a speed arrives before the "Start" that follows it.
 *   But it waits for them no longer than half a second after they were asked for. A server may stand before several
 *   controllers, and one that is away must not keep a "Stop" from another.
 * - A write whose turn does not come in time is never sent.
 */
export class WriteQueue {
  /** By node, completes when all writes to it so far are answered. */
  readonly #answered = new Map<string, Promise<unknown>>()
  /** Completes when no write so far holds up those to other nodes any more. */
  #othersMayGo: Promise<unknown> = Promise.resolve()

  /** Fails when the write's turn does not come before `startBefore`, by `performance.now`. */
  add<Result>(node: string, startBefore: number, send: () => Promise<Result>): Promise<Result> {
    const earlier = this.#answered.get(node)
    const turn = Promise.all([earlier, this.#othersMayGo])
    const result = within(startBefore - performance.now(), turn, writeTimeout).then(send)
    // A write that has given up does not free the way for the next one.
    const answered = Promise.allSettled([earlier, result]).then(() => {
      if (this.#answered.get(node) === answered) this.#answered.delete(node)
    })
    this.#answered.set(node, answered)
    const letsOthersGo = within(HOLDS_UP_OTHERS_MS, answered)
    this.#othersMayGo = this.#othersMayGo.then(() => letsOthersGo)
    return result
  }
}

export function writeTimeout(): never {
  throw new Error('write timeout')
}
