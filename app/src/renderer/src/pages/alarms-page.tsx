/*
 * Shows the alarms of the plant in four tabs, two of them live lists that differ only in the
 * filter given to the same table. The journal and the performance figures ask the engine again
 * every five seconds and draw its last answer. Only the chosen tab is mounted, so the period, the
 * open row and the polling of the journal end when the operator leaves it. The CSV export is made
 * from the rows and message texts that the journal table shows, so file and screen agree.
 */
import type { AlarmEvent, AlarmEventKind } from '@zelmora/plugin-api'
import { alarmMessage, isInService, readingText } from '@zelmora/project-schema'
import { Button, classes, Segmented, Select } from '@zelmora/ui'
import { AlarmShape } from '@zelmora/widgets'
import Download from 'lucide-react/icons/download'
import { useMemo, useState } from 'react'
import { bareCell, literalCell, saveCsv } from '../csv-export.ts'
import { fmtDateTime, usePoll, useRt } from '../page-context.ts'
import { type AlarmTone, alarmClassOf, alarmDefinitions } from './alarm-listing.ts'
import { ActiveTable } from './alarm-table.tsx'
import { LongTable, useOpenRow } from './long-table.tsx'
import './alarms.css'

/**
 * The values do three jobs: they form the type Tab, choose what AlarmsPage draws, and become a
 * class on the page's root. A new entry compiles without a matching line in AlarmsPage but then
 * shows nothing below the header.
 */
const TABS = [
  { value: 'active', label: 'Active' },
  { value: 'shelved', label: 'Shelved & suppressed' },
  { value: 'history', label: 'History' },
  { value: 'kpi', label: 'Performance' },
] as const
type Tab = (typeof TABS)[number]['value']

export function AlarmsPage() {
  const [tab, setTab] = useState<Tab>('active')
  return (
    <div className={classes('zm-page fills zm-alarms', tab)}>
      <header>
        <h1>Alarms</h1>
        <Segmented aria-label="Alarms" value={tab} onChange={setTab} options={TABS} />
      </header>
      {tab === 'active' && <ActiveTable key={tab} filter={isInService} />}
      {tab === 'shelved' && <ActiveTable key={tab} filter={isOutOfTheWay} />}
      {tab === 'history' && <History />}
      {tab === 'kpi' && <Kpis />}
    </div>
  )
}

/**
 * Being the exact opposite of isInService, this lets each alarm pass one of the two live tabs and
 * not the other.
 */
const isOutOfTheWay: typeof isInService = (alarm) => !isInService(alarm)

const REFRESH_MS = 5000
const HOUR_MS = 3_600_000
/**
 * Sent as the limit and also used to tell a cut answer: with exactly 1000 rows the count reads
 * "the latest 1000 event(s)".
 */
const MAX_EVENTS = 1000

/**
 * Hours as text, since the selected value is held as a string; 168 is 7 × 24.
 */
const PERIODS = [
  { value: '1', label: 'Last hour' },
  { value: '8', label: 'Last 8 hours' },
  { value: '24', label: 'Last 24 hours' },
  { value: '168', label: 'Last 7 days' },
]

/**
 * A kind without an entry gives undefined, so its chip gets no tone.
 */
const EVENT_TONES: Partial<Record<AlarmEventKind, AlarmTone | 'info'>> = {
  ACTIVE: 'unacknowledged',
  RTN: 'acknowledged',
  ACK: 'info',
}

/**
 * One shared array, so that the rows keep their identity while there is no answer. A new [] on
 * each render would run the layout effect of LongTable each time.
 */
const NO_EVENTS: readonly AlarmEvent[] = []

/** The alarm journal. */
export function History() {
  const { project } = useRt()
  const [hours, setHours] = useState('24')
  const openRow = useOpenRow<AlarmEvent['id']>()
  const { answer: rows = NO_EVENTS } = usePoll({
    every: REFRESH_MS,
    question: hours,
    // The start is worked out when the request is made, so the period moves along with the clock:
    // '24' asks from 86,400,000 ms before now.
    ask: (call) => call('alarms.history', { from: Date.now() - Number(hours) * HOUR_MS, limit: MAX_EVENTS }),
  })
  const locale = project?.settings.locale
  // Used for the cells and for the export, so both have the same words in the project's locale.
  const messageOf = (event: AlarmEvent) => alarmMessage(project ?? undefined, event, locale)

  // The open state, the focus and the press handlers come from openRow and land on the row
  // element, because LongTable spreads this object there. The titles repeat texts that may be too
  // long for their cells.
  const draw = (row: AlarmEvent) => ({
    ...openRow(row.id),
    children: (
      <>
        <td className="symbol">
          <AlarmShape {...alarmClassOf(project, row.classId)} priority={row.priority} size={16} />
        </td>
        <td className="time">{fmtDateTime(row.ts)}</td>
        <td className="event">
          <span className={classes('zm-chip', EVENT_TONES[row.event])}>{row.event}</span>
        </td>
        <td className="message" title={messageOf(row)}>
          {messageOf(row)}
        </td>
        <td className="tag" title={row.tag}>
          <span className="zm-mono">{row.tag}</span>
        </td>
        <td className="value num" title={readingText(row.value, locale)}>
          {readingText(row.value, locale)}
        </td>
        <td className="user" title={row.user}>
          {row.user}
        </td>
        <td className="note" title={row.comment}>
          {row.comment}
        </td>
      </>
    ),
  })
  // The export holds the rows now in the table, so at most MAX_EVENTS of the period. growsAtTop
  // relies on the newest event coming first: if three events arrive while the list is scrolled and
  // rows are 30 px high, LongTable moves the scroll position by 90 px and the same rows stay in
  // view.
  return (
    <>
      <div className="tools">
        <Select aria-label="Period" value={hours} onChange={setHours} options={PERIODS} />
        <span className="note">
          {rows.length === MAX_EVENTS && 'the latest '}
          {rows.length} event(s)
        </span>
        <Button onClick={() => saveCsv('alarm-history.csv', alarmHistoryCsv(rows, messageOf))}>
          <Download aria-hidden size={16} />
          Export CSV
        </Button>
      </div>
      <section className="zm-section list">
        <LongTable
          className="zm-alarm-history"
          rows={rows}
          rowKey={idOf}
          growsAtTop
          draw={draw}
          head={
            <>
              <th className="symbol" />
              <th className="time">Time</th>
              <th className="event">Event</th>
              <th className="message">Message</th>
              <th className="tag">Tag</th>
              <th className="value num">Value</th>
              <th className="user">User</th>
              <th className="note">Comment</th>
            </>
          }
        />
      </section>
    </>
  )
}

/**
 * Kept outside the component to be the same function on each render, as LongTable has rowKey among
 * the dependencies of its effect.
 */
const idOf = ({ id }: AlarmEvent) => id

/**
 * The cells must stand in the order of the head line below. Without rows the result is the head
 * line alone.
 */
export function alarmHistoryCsv(rows: readonly AlarmEvent[], messageOf: (row: AlarmEvent) => string): string {
  // The ?? keeps a value of 0 as "0" and leaves only a missing one empty. A missing comment
  // becomes a quoted empty cell through literalCell, while a missing user stays bare.
  const lines = rows.map((row) => [
    fmtDateTime(row.ts),
    row.event,
    row.priority,
    row.tag,
    row.alarmId,
    literalCell(messageOf(row)),
    bareCell(String(row.value ?? '')),
    bareCell(row.user ?? ''),
    literalCell(row.comment ?? ''),
  ])
  // Each line is still an array here; join turns it into text with commas between its cells, which
  // is why texts with commas or line breaks must be escaped before this point.
  return ['time,event,priority,tag,alarm,message,value,user,comment', ...lines].join('\n')
}

/** How well operators can follow the alarms. */
function Kpis() {
  const { project } = useRt()
  // Rebuilt only for another project, not for each answer of the poll.
  const definitions = useMemo(() => alarmDefinitions(project), [project])
  const { answer: kpis } = usePoll({ every: REFRESH_MS, ask: (call) => call('alarms.kpis') })
  // Nothing is drawn before the first answer. This return must stay below the hooks, which React
  // needs in the same order on each render.
  if (!kpis) return null
  // Whether there is a flood is the engine's decision; the count is only displayed and not
  // compared with the 10 in the text.
  const { alarmsLast10Min, flood, stale, top10Last24h } = kpis
  // The frequent alarms take their message from the present project, and the one that came with
  // the count only when the project no longer defines that key.
  return (
    <>
      <div className="figures">
        <section className={classes('zm-section', flood && 'bad')}>
          <h2>Alarms in last 10 min</h2>
          <strong>{alarmsLast10Min}</strong>
          <p>{flood ? 'Alarm flood (>10 / 10 min)' : 'ISA-18.2 target ≤ 10 per 10 min'}</p>
        </section>
        <section className={classes('zm-section', stale > 0 && 'stale')}>
          <h2>Stale alarms (&gt; 24 h)</h2>
          <strong>{stale}</strong>
          <p>Target: 0</p>
        </section>
      </div>
      <section className="zm-section most-frequent">
        <header>
          <h2>Top 10 most frequent alarms (24 h)</h2>
        </header>
        <div className="scroll">
          <table className="zm-table">
            <thead>
              <tr>
                <th>Alarm</th>
                <th>Message</th>
                <th className="num">Count</th>
              </tr>
            </thead>
            <tbody>
              {top10Last24h.map(({ akey, message, n }) => (
                <tr key={akey}>
                  <td title={akey}>
                    <span className="zm-mono">{akey}</span>
                  </td>
                  <td>
                    {/* One value would say nothing about many alarms. */}
                    {alarmMessage(
                      project ?? undefined,
                      { message: definitions.get(akey)?.message ?? message, value: '…' },
                      project?.settings.locale,
                    )}
                  </td>
                  <td className="num">{n}</td>
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      </section>
    </>
  )
}
