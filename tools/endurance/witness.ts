import type { EngineEvents } from '@zelmora/plugin-api'
import { readValue, tagName } from './plant.ts'

/** Everything that the engine has told its clients, and that must therefore be found afterwards. */
export class Witness {
  /** The tag of each acknowledged write, by the write's correlation id. */
  readonly writes = new Map<string, string>()
  /** Writes that must never reach a device, in the form in which it would log them. */
  readonly vain = new Set<string>()
  /** Acknowledged values of the tag "Batch". */
  readonly batches = new Set<number>()
  /** Good values of the plant's tags, each with its time. */
  readonly readings = new Map<number, number>()
  /** Tags that had a value of another tag. */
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
