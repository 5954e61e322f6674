import type { Vqt } from '@zelmora/plugin-api'
import type { DbLogColumn, DbLogger } from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import { repeat } from '../base/timers.ts'
import type { LoggedValue } from './logger-outbox.ts'

interface CaptureHost {
  clock: Clock
  /** The station's label. */
  station: string
  tag(name: string): Vqt | undefined
  /** What the project before has left behind. */
  earlierTriggers: TriggerValues
  capture(logger: DbLogger, row: CapturedRow): void
}

/** The last known values of the tags that trigger rows. */
export type TriggerValues = ReadonlyMap<string, Vqt['v']>

export interface CapturedRow {
  ts: number
  columns: string[]
  values: LoggedValue[]
}

/** One row of the values that the tags have now. */
export function captureRow(
  { columns }: Pick<DbLogger, 'columns'>,
  host: Pick<CaptureHost, 'station' | 'tag'>,
  ts: number,
): CapturedRow {
  const cellOf = (column: DbLogColumn): LoggedValue => {
    switch (column.source) {
      case 'timestamp':
        return { $ts: ts }
      case 'station':
        return host.station
      case 'const':
        return column.value
      case 'quality':
        return host.tag(column.tag)?.q ?? 'bad'
      case 'tagTimestamp': {
        const tagTs = host.tag(column.tag)?.ts
        return tagTs ? { $ts: tagTs } : null
      }
      case 'value': {
        const value = host.tag(column.tag)
        return value && value.q !== 'bad' ? (value.v ?? null) : null
      }
    }
  }
  return { ts, columns: columns.map(({ column }) => column), values: columns.map(cellOf) }
}

/** Decides when a logger takes a row. */
export class LoggerRunner {
  readonly #logger: DbLogger
  readonly #host: CaptureHost
  readonly #watched: ReadonlySet<string>
  #endInterval: (() => void) | undefined
  /** Runs while a change waits for the logger's shortest interval to pass. */
  #pending: NodeJS.Timeout | undefined
  /** When the last row was taken, on the monotonic clock. */
  #lastRowAt = Number.NEGATIVE_INFINITY
  /** The values that the watched tags had when the last row was taken. */
  readonly #logged = new Map<string, Vqt | undefined>()
  /** The last known value of the tag that triggers rows. */
  #triggerValue: Vqt['v'] = null
  #triggerWasGood = false
  /** What its first good value is compared with. */
  #earlierTriggerValue: Vqt['v'] = null

  constructor(logger: DbLogger, host: CaptureHost) {
    this.#logger = logger
    this.#host = host
    this.#watched = new Set(watchedTags(logger))
    const { mode } = logger
    if (mode.type === 'trigger') this.#earlierTriggerValue = host.earlierTriggers.get(mode.tag) ?? null
  }

  /** What the next project is to know of the trigger. */
  get triggerValue(): Vqt['v'] {
    return this.#triggerWasGood ? this.#triggerValue : this.#earlierTriggerValue
  }

  start(): void {
    const { mode } = this.#logger
    if (mode.type === 'interval') this.#endInterval = repeat(this.#host.clock, mode.ms, () => this.#take())
    const trigger = mode.type === 'trigger' && this.#host.tag(mode.tag)
    if (trigger) this.#followTrigger(trigger, mode.edge)
  }

  stop(): void {
    this.#endInterval?.()
    // Nobody else would log this change: memory tags tell the next project nothing.
    if (this.#pending) this.#take()
  }

  onTag(name: string, value: Vqt): void {
    if (!this.#watched.has(name)) return
    const { mode } = this.#logger
    // The values of one message come one by one, and the row for the first has them all.
    if (mode.type === 'onChange' && this.#logged.get(name) !== value) this.#takeSoon(mode.minIntervalMs)
    if (mode.type === 'trigger') this.#followTrigger(value, mode.edge)
  }

  /**
   * A trigger's first good value is compared with its last one in the project before: it may have come on while the
   * projects changed. After a start of the station it is no change: if the trigger is on by then, its row was logged when
   * it came on. Some devices never call a value good: their values count as they are.
   */
  #followTrigger({ q, v }: Vqt, edge: 'rising' | 'change'): void {
    if (v === null || q === 'bad') return
    const isFirstGood = q === 'good' && !this.#triggerWasGood
    const before = isFirstGood ? this.#earlierTriggerValue : this.#triggerValue
    this.#triggerValue = v
    this.#triggerWasGood ||= isFirstGood
    const isNews = before !== null && (edge === 'change' ? v !== before : isOn(v) && !isOn(before))
    if (!isNews) return
    // A good value that only confirms this one gets no second row.
    this.#earlierTriggerValue = v
    this.#take()
  }

  #takeSoon(minIntervalMs: number): void {
    if (this.#pending) return
    const wait = this.#lastRowAt + minIntervalMs - this.#host.clock.monotonic()
    if (wait <= 0) this.#take()
    else this.#pending = setTimeout(() => this.#take(), wait).unref()
  }

  #take(): void {
    clearTimeout(this.#pending)
    this.#pending = undefined
    const { clock } = this.#host
    this.#lastRowAt = clock.monotonic()
    for (const name of this.#watched) this.#logged.set(name, this.#host.tag(name))
    this.#host.capture(this.#logger, captureRow(this.#logger, this.#host, clock.now()))
  }
}

function watchedTags({ columns, mode }: DbLogger): string[] {
  if (mode.type === 'interval') return []
  if (mode.type === 'trigger') return [mode.tag]
  if (mode.tags?.length) return mode.tags
  return columns.flatMap((column) => (column.source === 'value' ? [column.tag] : []))
}

/** Texts of devices that mean "off" are off. */
function isOn(value: unknown): boolean {
  return Boolean(value) && value !== '0' && value !== 'false'
}
