import { descendants } from './processes.ts'
import type { OperatorWindow } from './window.ts'

/**
 * The kinds of processes that a station has: how many there are of each, and a part of the command line by which it is
 * found.
 */
const PROCESSES = [
  { name: 'engine', count: 1, command: 'headless.js' },
  { name: 'driver hosts', count: 2, command: 'driver-host.cjs' },
  { name: 'database hosts', count: 2, command: 'db-host.cjs' },
]

const SAMPLE_MS = 5000
/** In a run of less than five minutes, growing memory shows only that processes have started. */
const FEWEST_SAMPLES = 60
/** By how much a process may need more memory in the last third of the run than in the second. */
const MOST_GROWTH = 1.2

/** The memory of the station over a run, in megabytes. */
export class MemoryRecord {
  readonly #window: Pick<OperatorWindow, 'megabytes'>
  readonly #samples = new Map<string, number[]>()
  readonly #timer = setInterval(() => this.#sample().catch(() => {}), SAMPLE_MS)

  constructor(window: Pick<OperatorWindow, 'megabytes'>) {
    this.#window = window
  }

  async #sample(): Promise<void> {
    const running = await descendants()
    for (const { command, count, name } of PROCESSES) {
      const own = running.filter((process) => process.command.includes(command))
      // With another number, some of these processes are just starting again.
      if (own.length === count)
        this.#note(
          name,
          own.reduce((sum, { megabytes }) => sum + megabytes, 0),
        )
    }
    // Only the page's own memory counts: the browser's processes take as much as they like.
    this.#note('page', await this.#window.megabytes())
  }

  #note(name: string, megabytes: number): void {
    const samples = this.#samples.get(name) ?? []
    this.#samples.set(name, samples)
    samples.push(megabytes)
  }

  stop(): void {
    clearInterval(this.#timer)
  }

  /**
   * The memory in each third of the run. It is the lower quartile: what a process still needs after it has collected
   * its garbage.
   */
  thirds(): { name: string; megabytes: number[]; isFlat: boolean }[] {
    const lasting = [...this.#samples].filter(([, samples]) => samples.length >= FEWEST_SAMPLES)
    return lasting.map(([name, samples]) => {
      const third = Math.ceil(samples.length / 3)
      const megabytes = [0, 1, 2].map((index) =>
        lowerQuartile(samples.slice(index * third, (index + 1) * third)),
      )
      const [, second = 0, last = 0] = megabytes
      return { name, megabytes, isFlat: last <= second * MOST_GROWTH }
    })
  }
}

function lowerQuartile(values: number[]): number {
  return Math.round(values.toSorted((a, b) => a - b)[Math.floor(values.length / 4)] ?? 0)
}
