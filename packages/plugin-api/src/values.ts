/** How far a value can be trusted. */
export type Quality = 'good' | 'uncertain' | 'bad'

/** What a tag can hold; null: no value yet. */
export type TagValue = number | boolean | string | null

/** A tag's value with its quality and time. */
export interface Vqt {
  /** With bad quality: the last known value. */
  v: TagValue
  q: Quality
  /** Milliseconds since 1970, by the clock of whoever made the value. */
  ts: number
  /** Why the value is not good, such as "CommFailure". */
  sub?: string | undefined
}
