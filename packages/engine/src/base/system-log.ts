import type { Log, LogLevel } from './log.ts'

export type LogSource = 'engine' | 'system' | 'script' | 'driver' | 'database'

export interface LogEntry {
  /** 1 for the first entry since the engine started, one more for each. */
  seq: number
  ts: number
  source: LogSource
  level: Exclude<LogLevel, 'debug'>
  msg: string
  /** What sessions without "engineer" read instead, when the text names hosts, causes or script text. */
  safe?: string
}

const KEPT_ENTRIES = 2000

const SYSTEM_LINE = /^(?:engine |site config|project |could not resume|retention|deploy|rollback)/

/** The engine's log: a sink that the host chooses, and a ring of the newest entries for the station console. */
export class SystemLog {
  /** The sink alone: the line does not enter the ring. */
  readonly sink: Log
  readonly #now: () => number
  #entries: LogEntry[] = []
  #last = 0

  constructor(sink: Log = printLine, now: () => number = Date.now) {
    this.sink = sink
    this.#now = now
  }

  /** The number of the newest entry ever made, also when it has left the ring. */
  get last(): number {
    return this.#last
  }

  readonly log: Log = (level, message) => {
    this.sink(level, message)
    this.event(sourceOf(message), level, message)
  }

  /** Adds one entry to the ring alone. */
  event(source: LogSource, level: LogLevel, msg: string, safe?: string): void {
    if (level === 'debug') return
    this.#last += 1
    const entry: LogEntry = { seq: this.#last, ts: this.#now(), source, level, msg }
    if (safe !== undefined && safe !== msg) entry.safe = safe
    this.#entries.push(entry)
    if (this.#entries.length > KEPT_ENTRIES) this.#entries = this.#entries.slice(-KEPT_ENTRIES)
  }

  entriesAfter(seq: number): LogEntry[] {
    return this.#entries.filter((entry) => entry.seq > seq)
  }
}

/** Tells by its beginning what a line is about. */
function sourceOf(message: string): LogSource {
  if (message.startsWith('[script:') || message.startsWith('script ')) return 'script'
  return SYSTEM_LINE.test(message) ? 'system' : 'engine'
}

function printLine(level: LogLevel, message: string): void {
  if (level !== 'debug') console.log(`[engine:${level}] ${message}`)
}
