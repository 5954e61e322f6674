/*
 * Shows the engine's system log and exports it. Each poll asks for the entries after the last
 * known number and merges them into the log kept so far, which is bounded in length. The filters
 * work on that kept log in the window, without asking the engine again. The list and the CSV file
 * both start from the filtered entries, but the list draws just the newest of them.
 */
import type { LogEntry } from '@zelmora/plugin-api'
import { Button, EmptyState, Input, Select } from '@zelmora/ui'
import Download from 'lucide-react/icons/download'
import { useMemo, useState } from 'react'
import { csvCell, saveCsv } from '../csv-export.ts'
import { engNotice } from '../notices.ts'
import { fmtDateTime, usePoll } from '../page-context.ts'
import { Card } from './card.tsx'

/** The engine keeps as many lines. */
const MAX_KEPT = 2000
/**
 * Limits the rows that are drawn. The count in the card's note and the CSV export still cover all
 * entries that pass the filter, up to `MAX_KEPT`.
 */
const MAX_SHOWN = 400

interface KeptLog {
  /** The oldest first. */
  entries: readonly LogEntry[]
  /** The engine's number of the newest entry. */
  last: number
}

export const EMPTY_LOG: KeptLog = { entries: [], last: 0 }

/**
 * Merges an answer into the kept log without changing either. Entries with a number up to
 * `kept.last` are ignored, so an overlapping answer adds nothing twice.
 */
export function withNewEntries(kept: KeptLog, answer: KeptLog): KeptLog {
  const fresh = answer.entries.filter(({ seq }) => seq > kept.last)
  // The same object comes back, so `entries` keeps its identity and the memoized filter in
  // `SystemLog` need not run again.
  if (fresh.length === 0) return kept
  // Only fresh entries that carry `repeated` can push out an older one. Two separate entries with
  // equal texts both stay.
  const repeated = new Set(fresh.flatMap((entry) => (entry.repeated ? [lineKey(entry)] : [])))
  const others = kept.entries.filter((entry) => !repeated.has(lineKey(entry)))
  // Fresh entries go to the end, which keeps the oldest first, and the cut then takes from the
  // front.
  return { entries: [...others, ...fresh].slice(-MAX_KEPT), last: answer.last }
}

/** The same for a line and for the entry that stands in its place once it has come again. */
function lineKey({ level, msg, repeated, source, ts }: LogEntry): string {
  // A first line at time 100 has the key time 100. When it comes again at 250 with `since` 100,
  // its key still starts with 100, so both match.
  return [repeated?.since ?? ts, source, level, msg].join(' ')
}

function textOf({ msg, repeated }: LogEntry): string {
  return repeated ? `${msg} (${repeated.times} times since ${fmtDateTime(repeated.since)})` : msg
}

const SOURCES = [
  { value: 'all', label: 'All sources' },
  { value: 'driver', label: 'Drivers' },
  { value: 'engine', label: 'Engine' },
  { value: 'script', label: 'Scripts' },
  { value: 'system', label: 'System' },
]

const LEVELS = [
  { value: 'all', label: 'All levels' },
  { value: 'warn', label: 'Warnings +' },
  { value: 'error', label: 'Errors' },
]

/**
 * The levels that pass for each choice in `LEVELS`. A new choice there needs its entry here, since
 * `filterLog` looks it up without a fallback.
 */
const LEVELS_SHOWN: Record<string, readonly LogEntry['level'][]> = {
  all: ['info', 'warn', 'error'],
  warn: ['warn', 'error'],
  error: ['error'],
}

interface LogFilter {
  source: string
  level: string
  text: string
}

/**
 * All three conditions must hold. The text is sought in `msg` alone, not in the "times since"
 * ending that `textOf` adds for display. An empty text passes everything.
 */
export function filterLog(entries: readonly LogEntry[], filter: LogFilter): LogEntry[] {
  const levels = LEVELS_SHOWN[filter.level]!
  const text = filter.text.toLowerCase()
  return entries.filter(
    ({ source, level, msg }) =>
      (filter.source === 'all' || filter.source === source) &&
      levels.includes(level) &&
      msg.toLowerCase().includes(text),
  )
}

/**
 * Times are written in UTC. The message is the one cell that gets quoted where needed; the order
 * stays oldest first, unlike on the screen.
 */
export function logCsv(entries: readonly LogEntry[]): string {
  const lines = entries.map((entry) =>
    [new Date(entry.ts).toISOString(), entry.source, entry.level, csvCell(textOf(entry))].join(),
  )
  return ['time,source,level,message', ...lines].join('\n')
}

export function SystemLog() {
  const { answer = EMPTY_LOG } = usePoll<KeptLog>({
    every: 2000,
    // The first round has nothing kept and therefore asks for everything after 0. Later rounds ask
    // from the number of the last merged answer.
    ask: async (call, kept = EMPTY_LOG) =>
      withNewEntries(kept, await call('syslog.list', { after: kept.last })),
  })
  const { entries } = answer
  const [source, setSource] = useState('all')
  const [level, setLevel] = useState('all')
  const [text, setText] = useState('')
  const passing = useMemo(() => filterLog(entries, { source, level, text }), [entries, source, level, text])

  const exportCsv = async () => {
    // Colons are not allowed in Windows file names: `2026-03-04T05:06:07.089Z` becomes
    // `2026-03-04-05-06-07`.
    const now = new Date().toISOString().slice(0, 19).replaceAll(/[:T]/g, '-')
    const path = await saveCsv(`zelmora-system-log-${now}.csv`, logCsv(passing))
    // The path is `null` when nothing was saved, and then there is no success to tell.
    if (path) engNotice('ok', 'System log exported', path)
  }
  return (
    <Card
      title="System log"
      note={`${passing.length} of ${entries.length}`}
      className="zm-log"
      data-testid="syslog"
      actions={
        <>
          <Input
            placeholder="Filter text"
            aria-label="Filter text"
            value={text}
            onChange={(event) => setText(event.currentTarget.value)}
            data-testid="syslog-q"
          />
          <Select
            aria-label="Source"
            value={source}
            onChange={setSource}
            options={SOURCES}
            data-testid="syslog-source"
          />
          <Select
            aria-label="Level"
            value={level}
            onChange={setLevel}
            options={LEVELS}
            data-testid="syslog-level"
          />
          <Button disabled={passing.length === 0} onClick={exportCsv} data-testid="syslog-export">
            <Download aria-hidden size={16} />
            CSV
          </Button>
        </>
      }
    >
      {passing.length === 0 ? (
        <EmptyState title="No events">Driver, engine, script and system events appear here.</EmptyState>
      ) : (
        <LogLines entries={passing} />
      )}
    </Card>
  )
}

/**
 * Takes the newest entries from the end and puts the newest on top. `slice` makes a copy first, so
 * `reverse` leaves the caller's array in order.
 */
function LogLines({ entries }: { entries: readonly LogEntry[] }) {
  return (
    <ol>
      {entries
        .slice(-MAX_SHOWN)
        .reverse()
        .map((entry) => (
          <li key={entry.seq} className={entry.level} data-testid="syslog-row">
            <time className="zm-mono">{fmtDateTime(entry.ts)}</time>
            <span>{entry.source}</span>
            <span className="level">{entry.level}</span>
            <span className="text">{textOf(entry)}</span>
          </li>
        ))}
    </ol>
  )
}
