/** A tag's recorded values over a time span. */
export interface Series {
  tag: string
  /** Milliseconds since 1970. */
  ts: number[]
  /** As long as `ts`; null where the value was bad or missing. */
  v: (number | null)[]
  /** The span holds more samples than asked for: the points are pairs of the lowest and highest value. */
  decimated: boolean
}
