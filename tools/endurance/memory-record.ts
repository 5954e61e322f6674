import { descendants } from './processes.ts'

/** What the station consists of: how many processes of each kind, and how to tell them. */
const KINDS = {
  engine: { count: 1, command: 'headless.js' },
  'driver hosts': { count: 2, command: 'driver-host.cjs' },
  'database hosts': { count: 2, command: 'db-host.cjs' },
  window: { count: 1, command: '--type=renderer' },
} as const

export type ProcessKind = keyof typeof KINDS

const SAMPLE_MS = 5000
/** Of a run of less than five minutes, memory tells only that processes have started. */
const FEWEST_SAMPLES = 60
/** How much a process may grow from the second third of the run to the last. */
const GROWTH = { share: 1.15, megabytes: 15 }

/** The memory of the station's processes over a run. */
export class MemoryRecord {
  readonly #samples = new Map<ProcessKind, number[]>()
  readonly #timer = setInterval(() => this.#sample().catch(() => {}), SAMPLE_MS)

  async #sample(): Promise<void> {
    const running = await descendants()
    for (const [kind, { command, count }] of Object.entries(KINDS) as [
      ProcessKind,
      (typeof KINDS)[ProcessKind],
    ][]) {
      const own = running.filter((process) => process.command.includes(command))
      // Some are just starting again.
      if (own.length < count) continue
      const sum = own.reduce((megabytes, process) => megabytes + process.megabytes, 0)
      this.#samples.set(kind, [...(this.#samples.get(kind) ?? []), sum])
    }
  }

  stop(): void {
    clearInterval(this.#timer)
  }

  /** In each third of the run, by the lower quartile: what a process still needs after it has cleared away. */
  thirds(): { kind: ProcessKind; megabytes: number[]; isFlat: boolean }[] {
    const lasting = [...this.#samples].filter(([, samples]) => samples.length >= FEWEST_SAMPLES)
    return lasting.map(([kind, samples]) => {
      const third = Math.ceil(samples.length / 3)
      const megabytes = [0, 1, 2].map((index) =>
        lowerQuartile(samples.slice(index * third, (index + 1) * third)),
      )
      const [, second = 0, last = 0] = megabytes
      return { kind, megabytes, isFlat: last <= second * GROWTH.share + GROWTH.megabytes }
    })
  }
}

function lowerQuartile(values: number[]): number {
  return Math.round(values.toSorted((a, b) => a - b)[Math.floor(values.length / 4)] ?? 0)
}
