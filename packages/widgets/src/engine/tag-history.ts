import type { Vqt } from '@zelmora/plugin-api'

export interface HistoryPoint {
  /** Milliseconds since 1970. */
  ts: number
  /** true is 1, false 0. */
  v: number
  /** The value could not be trusted: `v` is the last value that was known before. */
  bad?: true
}

const MAX_POINTS = 600

/** The latest numbers of one tag. They are kept as plain numbers: a wide table may keep thousands of tags. */
export class TagHistory {
  readonly #times: number[] = []
  readonly #numbers: number[] = []
  readonly #bad: boolean[] = []
  /** The place of the oldest point, which the next one replaces once all places are taken. */
  #next = 0
  #list: readonly HistoryPoint[] | undefined

  add({ v, ts, q }: Vqt): void {
    if (typeof v !== 'number' && typeof v !== 'boolean') return
    this.#times[this.#next] = ts
    this.#numbers[this.#next] = Number(v)
    this.#bad[this.#next] = q === 'bad'
    this.#next = (this.#next + 1) % MAX_POINTS
    this.#list = undefined
  }

  /** The points, the oldest first. Answers the same list until a point is added. */
  points(): readonly HistoryPoint[] {
    this.#list ??= this.#build()
    return this.#list
  }

  #build(): HistoryPoint[] {
    const length = this.#times.length
    const oldest = length < MAX_POINTS ? 0 : this.#next
    return Array.from({ length }, (_, index) => {
      const at = (oldest + index) % length
      const point: HistoryPoint = { ts: this.#times[at]!, v: this.#numbers[at]! }
      if (this.#bad[at]) point.bad = true
      return point
    })
  }
}
