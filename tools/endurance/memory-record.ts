import { descendants } from './processes.ts'
import type { OperatorWindow } from './window.ts'

/** The station's processes: how many of each kind there are, and how to tell them. */
const PROCESSES = [
  { name: 'engine', count: 1, command: 'headless.js' },
  { name: 'driver hosts', count: 2, command: 'driver-host.cjs' },
  { name: 'database hosts', count: 2, command: 'db-host.cjs' },
]

const SAMPLE_MS = 5000
/** Of a run of less than five minutes, memory tells only that processes have started. */
const FEWEST_SAMPLES = 60
/** What may be needed in the last third of the run, against the second. */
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
      // Otherwise some are just starting again.
      if (own.length === count)
        this.#note(
          name,
          own.reduce((sum, { megabytes }) => sum + megabytes, 0),
        )
    }
    // The browser's processes take as much as they like; what the page holds is ours.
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

  /** In each third of the run, by the lower quartile: what a process still needs after it has cleared away. */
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
