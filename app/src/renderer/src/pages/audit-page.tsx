/*
 * Lists the audit records of a period, narrowed by user and action, and lets the user check the
 * hash chain behind them. The period and both search fields form one question to the engine, whose
 * answer feeds the table, the counter and the CSV export. The chain check is a separate call made
 * on a press, and its result goes to a notice and to a mark in the header. Table and export
 * describe the origin of a write with the same function.
 */
import type { AuditCheck, AuditMeta, AuditRow, AuditSource } from '@zelmora/plugin-api'
import { recordedText } from '@zelmora/project-schema'
import { Button, classes, Input, Select } from '@zelmora/ui'
import { useEngine } from '@zelmora/widgets'
import Download from 'lucide-react/icons/download'
import Search from 'lucide-react/icons/search'
import ShieldAlert from 'lucide-react/icons/shield-alert'
import ShieldCheck from 'lucide-react/icons/shield-check'
import { useState } from 'react'
import { literalCell, saveCsv } from '../csv-export.ts'
import { ipcError } from '../host.ts'
import { engNotice } from '../notices.ts'
import { fmtDateTime, usePoll } from '../page-context.ts'
import { LongTable, useOpenRow } from './long-table.tsx'
import './users-and-audit.css'

const HOUR_MS = 3_600_000
const MAX_ROWS = 1000

/**
 * Hours as text; 720 is 30 × 24.
 */
const PERIODS = [
  { value: '1', label: 'Last hour' },
  { value: '24', label: 'Last 24 hours' },
  { value: '168', label: 'Last 7 days' },
  { value: '720', label: 'Last 30 days' },
]

/**
 * Shared for the same reason as any stable default: a new array on each render would look like new
 * rows to LongTable.
 */
const NO_ROWS: readonly AuditRow[] = []

/** Who did what, and whether nobody has changed the record of it. */
export function AuditPage() {
  const client = useEngine()
  const [hours, setHours] = useState('24')
  const [user, setUser] = useState('')
  const [action, setAction] = useState('')
  // Undefined stands for not checked, being checked or check failed, and shows no mark.
  const [check, setCheck] = useState<AuditCheck>()
  const openRow = useOpenRow<number>()
  // All three inputs are in the question, as the request depends on each. A string compares by
  // value where a new array would differ on each render, and JSON keeps the parts apart even if a
  // typed text contains a comma.
  const { answer: rows = NO_ROWS } = usePoll<readonly AuditRow[]>({
    question: JSON.stringify([hours, user, action]),
    // An empty field adds no property to the request, because spreading an empty string adds
    // nothing. The action is wrapped in wildcards, so "ack" becomes "%ack%" and finds "alarm.ack";
    // the user goes out as typed.
    ask: (call) =>
      call('audit.query', {
        from: Date.now() - Number(hours) * HOUR_MS,
        ...(user && { user }),
        ...(action && { action: `%${action}%` }),
        limit: MAX_ROWS,
      }),
  })

  const verify = async () => {
    // An earlier result tells nothing of the records as they are now.
    setCheck(undefined)
    // The handler returns nothing, so a failed call leaves the result undefined, as a missing
    // client does.
    const result = await client?.call('audit.verify').catch((failure) => {
      engNotice('err', 'Audit chain not checked', ipcError(failure))
    })
    // A check that could not be made must not appear as a broken chain, so the mark stays away and
    // the handler's notice has said why.
    if (!result) return
    setCheck(result)
    if (result.ok) engNotice('ok', 'Audit chain intact', `${result.rows} records verified`)
    else engNotice('err', 'Audit chain BROKEN', `First bad record: ${result.brokenAt}`)
  }

  // Old and new values may be missing and then give an empty cell. The correlation id has no
  // column here and appears only as the tooltip of the source; without one the title is left out.
  const draw = (row: AuditRow) => {
    const { id, ts, oldValue, newValue, meta, comment } = row
    return {
      ...openRow(id),
      children: (
        <>
          <td>{fmtDateTime(ts)}</td>
          <td>{row.user}</td>
          <td>
            <span className="zm-chip">{row.action}</span>
          </td>
          <td className="target">{row.target}</td>
          <td className="note" data-label="Old">
            {recordedText(oldValue ?? '')}
          </td>
          <td className="new" data-label="New">
            {recordedText(newValue ?? '')}
          </td>
          <td className="note" data-label="Source" title={meta?.cid && `correlation ${meta.cid}`}>
            {auditSource(meta)}
          </td>
          <td data-label="Comment">{comment}</td>
        </>
      ),
    }
  }
  // The mark appears only with a check result. The export takes the rows as filtered and limited
  // for the table, not the whole trail.
  return (
    <div className="zm-page fills zm-audit">
      <header>
        <h1>Audit trail</h1>
        <div className="actions">
          {check && <ChainMark ok={check.ok} />}
          <Button onClick={verify}>Verify integrity</Button>
          <Button onClick={() => saveCsv('audit.csv', auditCsv(rows))}>
            <Download aria-hidden size={16} />
            Export CSV
          </Button>
        </div>
      </header>
      <div className="filters">
        <Select aria-label="Period" value={hours} onChange={setHours} options={PERIODS} />
        <SearchField placeholder="User" value={user} onChange={setUser} />
        <SearchField placeholder="Action contains…" value={action} onChange={setAction} />
        <span className="note">
          {rows.length === MAX_ROWS && 'the latest '}
          {rows.length} record(s)
        </span>
      </div>
      <section className="zm-section grow">
        <LongTable
          className="zm-audit-rows"
          data-testid="audit-table"
          rows={rows}
          rowKey={idOf}
          draw={draw}
          head={
            <>
              <th>Time</th>
              <th>User</th>
              <th>Action</th>
              <th>Target</th>
              <th>Old</th>
              <th>New</th>
              <th>Source</th>
              <th>Comment</th>
            </>
          }
        />
      </section>
    </div>
  )
}

/**
 * Outside the component, so that LongTable gets the same function on each render.
 */
const idOf = ({ id }: AuditRow) => id

function ChainMark({ ok }: { ok: boolean }) {
  const Shield = ok ? ShieldCheck : ShieldAlert
  return (
    <span className={classes('chain', !ok && 'broken')}>
      <Shield aria-hidden size={18} />
      {ok ? 'Hash chain verified' : 'Tampering detected'}
    </span>
  )
}

/**
 * The placeholder is also the field's accessible name, so it must make sense on its own. Each
 * change of the text goes straight to the owner, which makes it part of the next question.
 */
interface SearchFieldProps {
  placeholder: string
  value: string
  onChange(value: string): void
}

function SearchField({ placeholder, value, onChange }: SearchFieldProps) {
  return (
    <span className="search">
      <Search aria-hidden size={16} />
      <Input
        aria-label={placeholder}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
      />
    </span>
  )
}

/**
 * The Record type demands a word for each kind, so a kind added to AuditSource does not compile
 * until it has one here.
 */
const KIND: Record<AuditSource['kind'], string> = {
  ui: 'Screen',
  script: 'Script',
  recipe: 'Recipe',
  alarm: 'Alarm',
  engine: 'Engine',
  sim: 'Simulation',
}

/** Where a write came from, in words. */
export function auditSource({ source, onBehalfOf, confirmed }: AuditMeta = {}): string {
  // Without a source the text is empty, even if the record names a person it was done for or was
  // confirmed.
  if (!source) return ''
  // A stored record may hold a kind without a word here, which is then shown as it is. The filter
  // drops a missing name, so a bare kind reads "Screen" without a trailing space.
  const words = [KIND[source.kind] ?? source.kind, sourceName(source)].filter(Boolean).join(' ')
  // For example, script "leadlag" on behalf of "op" reads "Script leadlag for op", and a confirmed
  // alarm source "Alarm · confirmed".
  return `${words}${onBehalfOf ? ` for ${onBehalfOf}` : ''}${confirmed ? ' · confirmed' : ''}`
}

/**
 * An element counts only together with its screen, and a recipe's script only together with the
 * recipe. The kinds not handled here have no name and give undefined.
 */
function sourceName({ kind, screenId, elementId, scriptId, recipe }: AuditSource): string | undefined {
  if (kind === 'ui' && screenId) return elementId ? `${screenId} › ${elementId}` : screenId
  if (kind === 'script') return scriptId
  if (kind === 'recipe' && recipe) return scriptId ? `${recipe} (script ${scriptId})` : recipe
  return undefined
}

/**
 * Each cell goes through literalCell, the missing ones as empty text, so each line has the same
 * eleven columns in the order of the head line. The time is written in UTC, unlike in the table,
 * so the file does not depend on the station's time zone. The hash is exported too, but not the
 * previous one.
 */
export function auditCsv(rows: readonly AuditRow[]): string {
  const lines = rows.map(({ ts, user, action, target, oldValue, newValue, station, comment, meta, hash }) =>
    [
      new Date(ts).toISOString(),
      user,
      action,
      target,
      oldValue,
      newValue,
      station,
      comment,
      auditSource(meta),
      meta?.cid,
      hash,
    ]
      .map((cell) => literalCell(cell ?? ''))
      .join(','),
  )
  return ['time,user,action,target,old,new,station,comment,source,correlation,hash', ...lines].join('\n')
}
