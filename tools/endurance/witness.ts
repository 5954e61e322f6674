import type { EngineEvents } from '@zelmora/plugin-api'
import { readValue, tagName } from './plant.ts'

/** What the engine told its clients, and so must be found afterwards. */
export class Witness {
  /** By the correlation id of each acknowledged write, its tag. */
  readonly writes = new Map<string, string>()
  /** Writes that failed while a network was away, as a device would log them. */
  readonly failed = new Set<string>()
  /** Acknowledged values of the tag "Batch". */
  readonly batches = new Set<number>()
  /** Good values of the plant's tags, each with its time. */
  readonly readings = new Map<number, number>()
  /** Tags that had the value of another. */
  readonly mixedUp = new Set<string>()

  saw(values: EngineEvents['tags']): void {
    for (const [name, { q, ts, v }] of Object.entries(values)) {
      if (q !== 'good') continue
      const reading = Number(v)
      if (tagName(readValue(reading).number) === name) {
        if (!this.readings.has(reading)) this.readings.set(reading, ts)
      } else this.mixedUp.add(name)
    }
  }
}
