import { seededRandom } from '@zelmora/basics/test-support'
import { vi } from 'vitest'

/** The random decisions of one run. */
export class Dice {
  readonly below: (limit: number) => number

  constructor(seed: number) {
    this.below = seededRandom(seed)
  }

  chance = (percent: number): boolean => this.below(100) < percent
  pick = <Item>(items: readonly Item[]): Item => items[this.below(items.length)]!
  some = <Item>(items: readonly Item[], percent: number): Item[] => items.filter(() => this.chance(percent))
}

/** Set RANDOM_RUNS to some thousands to hunt for faults. */
const RUNS = Number(process.env.RANDOM_RUNS ?? 150)
export const manySeeds = Array.from({ length: RUNS }, (_, index) => index + 1)

/** Plays each seed with a clock of its own, so that it takes the same course on every machine. */
export async function playSeeds(
  seeds: readonly number[],
  play: (dice: Dice) => Promise<void>,
): Promise<void> {
  for (const seed of seeds) {
    // Work that waits for no timer still happens in real time.
    vi.useFakeTimers({
      now: Date.UTC(2025, 5, 2, 12),
      toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
    })
    try {
      await play(new Dice(seed))
    } catch (error) {
      throw new Error(`seed ${seed}: ${(error as Error).message}`, { cause: error })
    } finally {
      vi.useRealTimers()
    }
  }
}

/** Completes when all work is done that does not wait for a timer. */
export const settled = (): Promise<void> => new Promise((resolve) => setImmediate(resolve))

/** Lets the next timer run, and then the work that follows from it. */
export async function nextTimer(): Promise<void> {
  vi.advanceTimersToNextTimer()
  await settled()
}
