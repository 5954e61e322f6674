/** The waits between attempts that fail: each twice as long as the one before it, up to the longest. */
export class GrowingPause {
  readonly #firstMs: number
  readonly #longestMs: number
  #nextMs: number

  constructor(firstMs = 1000, longestMs = 30_000) {
    this.#firstMs = firstMs
    this.#longestMs = longestMs
    this.#nextMs = firstMs
  }

  /** How long to wait before the next attempt. */
  take(): number {
    const ms = this.#nextMs
    this.#nextMs = Math.min(ms * 2, this.#longestMs)
    return ms
  }

  /** To be called after a success: the next pause is the shortest again. */
  reset(): void {
    this.#nextMs = this.#firstMs
  }
}
