/*
 * Draws the active alarms as a table with details of the selected one, and lets an operator
 * acknowledge, shelve or follow them. Alarms from the engine are filtered, given their
 * definition's Loop-In and sorted, then pass through a held order before they become rows.
 * Selection is kept as a key and looked up in those rows, while the shelve dialog gets the alarm
 * itself. Requests go to the engine and their failures become toasts; no handler edits the list,
 * which changes only when the alarms arrive anew.
 */
import type { ActiveAlarm, EngineCall } from '@zelmora/plugin-api'
import {
  type AlarmDef,
  alarmMessage,
  decimalsOf,
  fmtShortMoment,
  formatNumber,
  readingText,
} from '@zelmora/project-schema'
import { Button, classes, Dialog, EmptyState, Field, IconButton, Input, Select, toast } from '@zelmora/ui'
import {
  AlarmShape,
  failureOf,
  QualityOverlay,
  qualityMark,
  SHELVE_CHOICES,
  SHELVE_DEFAULT_MINUTES,
  ShelvedNote,
  shelveReady,
  useAlarmDoubt,
  useAlarms,
  useEngine,
  useHeldOrder,
  useMovedRows,
  useNow,
  useOwnAlarms,
  useSystem,
  useTagsVersion,
} from '@zelmora/widgets'
import X from 'lucide-react/icons/x'
import { type FormEvent, useEffect, useId, useMemo, useRef, useState } from 'react'
import { fmtDateTime, useRt } from '../page-context.ts'
import { alarmClassOf, alarmDefinitions, alarmStatus, listedAlarms } from './alarm-listing.ts'
import { runLoopInAction } from './alarm-loop-in.ts'
import { LongTable } from './long-table.tsx'
import './alarms.css'

/** The alarms that pass, with what an operator does about them. Its tools stand beside the page's head. */
export function ActiveTable({ filter }: { filter(alarm: ActiveAlarm): boolean }) {
  const { project, can } = useRt()
  const locale = project?.settings.locale
  const client = useEngine()
  const sys = useSystem()
  const alarms = useAlarms()
  const doubt = useAlarmDoubt(project)
  const now = useNow(60_000)
  const definitions = useMemo(() => alarmDefinitions(project), [project])
  // The memo holds only while `filter` is the same function, so a caller that creates one on each
  // render has the list sorted each time.
  const listed = useMemo(() => listedAlarms(alarms, filter, definitions), [alarms, filter, definitions])
  const list = useRef<HTMLElement>(null)
  const rows = useHeldOrder(listed, alarms, list)
  // `pressesAt` goes by position, so the keys must be in the same order as the rows that are
  // drawn.
  const pressesAt = useMovedRows(rows.map(keyOf))
  // A key rather than an alarm, so that the details follow the alarm through updates. When its row
  // goes, `selected` becomes undefined and the details empty, but the key stays, and the same
  // alarm is selected again if it returns.
  const [selectedKey, setSelectedKey] = useState<string>()
  const [shelving, setShelving] = useState<ActiveAlarm>()

  const selected = rows.find(({ key }) => key === selectedKey)
  const unacknowledged = listed.filter(({ acked }) => !acked)
  const isOwn = useOwnAlarms()
  // The note above the table counts all unacknowledged alarms, but the button takes only these.
  // With 5 unacknowledged and 3 of them own, the note says 5 and the button sends 3 keys.
  const ownUnacknowledged = unacknowledged.filter(isOwn)
  const mayAck = can('ack')
  const mayShelve = can('shelve')

  // Does nothing without a client. The result of a request is dropped, and a rejection is shown
  // under the title `refused` with the engine's message.
  const ask = (request: (call: EngineCall) => Promise<unknown>, refused: string) => {
    if (client) request(client.call).catch((failure) => toast('err', refused, failureOf(failure).message))
  }
  // Sends all keys in one call, for a single row as well as for all. An empty list is kept out by
  // disabling the button.
  const acknowledge = (acknowledged: readonly ActiveAlarm[]) => {
    const keys = acknowledged.map(({ key }) => key)
    ask((call) => call('alarms.ack', { keys }), 'Acknowledge failed')
  }
  // The Loop-In on the alarm is already the merged one, its own or else that of its definition. An
  // alarm with neither ignores the double click and Enter.
  const loopIn = ({ loopIn }: ActiveAlarm) => {
    if (!client || !loopIn) return
    runLoopInAction(loopIn, { sys, client }).catch((failure) =>
      toast('err', 'Loop-In failed', failureOf(failure).message),
    )
  }

  // Gives the props of one table row. `index` must count within `rows`, since both the press
  // handling and the look at the next row depend on it.
  const draw = (alarm: ActiveAlarm, index: number) => {
    const { key, acked, active, shelved } = alarm
    const look = alarmClassOf(project, alarm.classId)
    const status = alarmStatus(alarm)
    const message = alarmMessage(project ?? undefined, alarm, locale)
    // The class `last` goes to an unacknowledged row directly before an acknowledged one: with
    // `acked` false, false, true it is the second row. Without an acknowledged row after it, no
    // row gets the class.
    return {
      ...pressesAt(index),
      className: classes(
        !acked && 'unacknowledged',
        !active && 'returned',
        !acked && rows[index + 1]?.acked && 'last',
      ),
      tabIndex: 0,
      'aria-selected': key === selectedKey,
      // A double click delivers its clicks first, so the row is also selected when its Loop-In
      // runs.
      onClick: () => setSelectedKey(key),
      onDoubleClick: () => loopIn(alarm),
      onKeyDown: (event: React.KeyboardEvent) => {
        // Key presses on the buttons bubble up to the row, where Enter on Ack would also run the
        // Loop-In. Repeats are ignored so that holding Enter down runs an action, perhaps a write,
        // only once.
        if (event.target !== event.currentTarget || event.repeat) return
        if (event.key === 'Enter') loopIn(alarm)
        else if (event.key === ' ') setSelectedKey(key)
        else return
        // Keeps the space bar from scrolling the page. Other keys have returned by now, so Tab and
        // the arrows work as usual.
        event.preventDefault()
      },
      children: (
        <>
          <td className="symbol">
            <AlarmShape {...look} priority={alarm.priority} size={18} />
          </td>
          <td className="time">{alarm.activeTs > 0 && fmtShortMoment(alarm.activeTs, now, locale)}</td>
          <td className="priority" title={look.name}>
            {look.name ?? alarm.priority}
          </td>
          <td className="message" title={message}>
            {message}
          </td>
          <td className="tag" title={alarm.tag}>
            <span className="zm-mono">{alarm.tag}</span>
          </td>
          <td className="value num">
            <PresentValue alarm={alarm} />
          </td>
          <td className="limit num">
            {alarm.limit !== undefined &&
              formatNumber(locale, alarm.limit, { decimals: decimalsOf(alarm.limit, 0) })}
          </td>
          <td className="state">
            <span className={`zm-chip ${status.tone}`}>
              <i className="zm-dot" />
              {status.text}
            </span>
          </td>
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: it only keeps presses of the buttons from the row */}
          <td className="buttons" onClick={keep} onDoubleClick={keep}>
            {!acked && mayAck && isOwn(alarm) && (
              <Button size="sm" className="ack" onClick={() => acknowledge([alarm])}>
                Ack
              </Button>
            )}
            {mayShelve && isOwn(alarm) && !shelved && (
              <Button size="sm" variant="ghost" className="shelve" onClick={() => setShelving(alarm)}>
                Shelve
              </Button>
            )}
            {mayShelve && isOwn(alarm) && shelved && (
              <Button
                size="sm"
                variant="ghost"
                className="shelve"
                onClick={() => ask((call) => call('alarms.unshelve', { key }), 'Unshelve failed')}
              >
                Unshelve
              </Button>
            )}
          </td>
        </>
      ),
    }
  }

  // The doubt also chooses the empty state, so that a list that is empty because the alarms are
  // unknown is not called calm.
  return (
    <>
      <div className="tools">
        <span className="note">
          {listed.length} alarm(s) · <span>{unacknowledged.length} unacknowledged</span>
        </span>
        {mayAck && (
          <Button disabled={ownUnacknowledged.length === 0} onClick={() => acknowledge(ownUnacknowledged)}>
            Acknowledge all
          </Button>
        )}
      </div>
      <section ref={list} className="zm-section list">
        <LongTable
          className="zm-active-alarms"
          rows={rows}
          rowKey={keyOf}
          draw={draw}
          head={
            <>
              <th className="symbol" />
              <th className="time">Time</th>
              <th className="priority">Priority</th>
              <th className="message">Message</th>
              <th className="tag">Tag</th>
              <th className="value num">Value</th>
              <th className="limit num">Limit</th>
              <th className="state">State</th>
              <th className="buttons" />
            </>
          }
        >
          {doubt ? (
            <EmptyState title="Alarms unknown">{doubt}</EmptyState>
          ) : (
            <EmptyState title="Nothing here">The process is calm.</EmptyState>
          )}
        </LongTable>
        {/* Below the rows, where the note moves none of them. */}
        {doubt && rows.length > 0 && <p className="doubt">{doubt}: alarms may be old or missing</p>}
      </section>
      <aside
        className="zm-section detail"
        // On a narrow page the details come up below the list, which may then be too short to show their row.
        onAnimationStart={({ target, currentTarget }) => {
          // Animations of elements inside the panel bubble up to here as well, and must not scroll
          // the list. The selected row is found by the attribute that `draw` sets.
          if (target !== currentTarget) return
          list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
        }}
      >
        {selected ? (
          <AlarmDetail
            alarm={selected}
            definition={definitions.get(selected.key)}
            onLoopIn={() => loopIn(selected)}
            onClose={() => setSelectedKey(undefined)}
          />
        ) : (
          <EmptyState title="No alarm selected">
            Select an alarm to see its cause, consequence and corrective action.
          </EmptyState>
        )}
      </aside>
      <ShelveDialog alarm={shelving} onClose={() => setShelving(undefined)} />
    </>
  )
}

/**
 * The present value of the tag: the alarm itself tells the value that it was raised with, perhaps an hour ago. A number
 * that no longer holds gives way to its mark, since the column has no room for both.
 */
function PresentValue({ alarm }: { alarm: ActiveAlarm }) {
  const { project } = useRt()
  const client = useEngine()
  const tag = project?.tags.find(({ name }) => name === alarm.tag)
  // Hooks must run on every render, so an alarm without a known tag passes an empty list instead
  // of skipping the call. The result is unused: the call is there to redraw the cell when the tag
  // changes, as the value is read directly below.
  useTagsVersion(tag ? [tag.name] : [])
  const present = tag && client?.values.get(tag.name)
  const mark = qualityMark(present)
  // Only an alarm whose tag is not in the project falls back to the value it was raised with. A
  // known tag without a reading gives undefined, so that an old value does not pass for the
  // present one.
  const value = tag ? present?.v : alarm.value
  return (
    <>
      {present?.q !== 'bad' &&
        (typeof value === 'number'
          ? formatNumber(project?.settings.locale, value, { decimals: tag?.decimals ?? 2 })
          : readingText(value, project?.settings.locale))}
      {mark && <QualityOverlay mark={mark} title={present?.sub} />}
    </>
  )
}

/**
 * Stands outside the component so that it is the same function on every render.
 */
const keyOf = ({ key }: ActiveAlarm) => key

/**
 * Without this, pressing Ack would also select the row, and pressing it twice quickly would run
 * the Loop-In. It covers clicks only; keys are sorted out in the row's own handler.
 */
function keep(event: React.SyntheticEvent): void {
  event.stopPropagation()
}

interface AlarmDetailProps {
  alarm: ActiveAlarm
  /**
   * Undefined for an alarm that the project does not define; cause, consequence and corrective
   * action are then left out.
   */
  definition: AlarmDef | undefined
  onLoopIn(): void
  onClose(): void
}

/**
 * The button runs the alarm's merged Loop-In, while the list below describes that of the
 * definition. They differ where the alarm brings its own: the button may say "back" and the list
 * "home".
 */
function AlarmDetail({ alarm, definition, onLoopIn, onClose }: AlarmDetailProps) {
  const project = useRt().project ?? undefined
  const { key, activeTs, ackTs, ackBy, shelved, loopIn } = alarm
  return (
    <>
      <h2>{alarmMessage(project, alarm, project?.settings.locale)}</h2>
      <div className="zm-mono">{key}</div>
      <dl className="facts">
        <dt>Raised</dt>
        <dd>{activeTs > 0 ? fmtDateTime(activeTs) : '—'}</dd>
        {ackTs !== undefined && (
          <>
            <dt>Acknowledged</dt>
            <dd>
              {fmtDateTime(ackTs)} by {ackBy}
            </dd>
          </>
        )}
        {shelved && (
          <>
            <dt>Shelved</dt>
            <dd>
              until {fmtDateTime(shelved.until)} by {shelved.by}: “{shelved.reason}”
            </dd>
          </>
        )}
      </dl>
      {loopIn && (
        <Button variant="primary" size="xl" onClick={onLoopIn}>
          Loop-In ({loopIn.type})
        </Button>
      )}
      {definition && (
        <dl>
          <div>
            <dt>Cause</dt>
            <dd>{definition.cause || '—'}</dd>
          </div>
          <div>
            <dt>Consequence</dt>
            <dd>{definition.consequence || '—'}</dd>
          </div>
          <div>
            <dt>Corrective action</dt>
            <dd>{definition.action || '—'}</dd>
          </div>
          {definition.loopIn && (
            <div>
              <dt>Loop-In</dt>
              <dd className="zm-mono">{loopInText(definition.loopIn)}</dd>
            </div>
          )}
        </dl>
      )}
      <IconButton label="Close" className="close" onClick={onClose}>
        <X aria-hidden size={20} />
      </IconButton>
    </>
  )
}

/**
 * The kinds of action carry different fields, so each is tested with `in` before it is read, and
 * empty ones are left out. A write to the tag P1 reads "write · P1", without the value.
 */
function loopInText(action: NonNullable<AlarmDef['loopIn']>): string {
  const screen = 'screenId' in action && action.screenId ? ` → ${action.screenId}` : ''
  const tag = 'tag' in action && action.tag ? ` · ${action.tag}` : ''
  const script = 'scriptId' in action && action.scriptId ? ` · ${action.scriptId}` : ''
  return action.type + screen + tag + script
}

interface ShelveDialogProps {
  /** The dialog is open while there is an alarm. */
  alarm: ActiveAlarm | undefined
  onClose(): void
}

/**
 * Stays mounted while closed, so its state outlives each opening: the chosen duration is kept for
 * the next alarm, while the reason is cleared.
 */
function ShelveDialog({ alarm, onClose }: ShelveDialogProps) {
  const { project } = useRt()
  const client = useEngine()
  // The submit button is in the dialog's footer, outside the form element. This id ties the two
  // together, so that the button goes through `submit` too.
  const formId = useId()
  const [minutes, setMinutes] = useState(String(SHELVE_DEFAULT_MINUTES))
  const [reason, setReason] = useState('')
  // `submit` keeps the `alarm` of the render in which it began. The ref tells it, once the engine
  // has answered, which alarm the dialog shows by then.
  const shown = useRef(alarm)
  // Runs on closing too, when `alarm` becomes undefined, so a reason typed for one alarm is never
  // recorded for another.
  useEffect(() => {
    shown.current = alarm
    setReason('')
  }, [alarm])
  const isReady = shelveReady(Number(minutes), reason)

  const submit = async (event: FormEvent) => {
    // The browser would otherwise send the form itself and load the page anew.
    event.preventDefault()
    if (!client || !alarm || !isReady) return
    try {
      // The duration is held as text for the select and becomes a number only here and in the
      // check.
      await client.call('alarms.shelve', { key: alarm.key, minutes: Number(minutes), reason })
      toast('ok', 'Alarm shelved')
      // The operator may have gone on to another alarm.
      if (shown.current === alarm) onClose()
    } catch (failure) {
      // The dialog stays open with its entries, so the operator can try again.
      toast('err', 'Shelve failed', failureOf(failure).message)
    }
  }
  return (
    <Dialog
      open={alarm !== undefined}
      onOpenChange={onClose}
      className="zm-shelve-dialog"
      title="Shelve alarm"
      description={alarm && alarmMessage(project ?? undefined, alarm, project?.settings.locale)}
      footer={
        <>
          <Button variant="ghost" size="lg" onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" form={formId} variant="primary" size="lg" disabled={!isReady}>
            Shelve
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit}>
        {alarm && <ShelvedNote alarmKey={alarm.key} />}
        <Field label="Duration">
          <Select value={minutes} onChange={setMinutes} options={SHELVE_CHOICES} />
        </Field>
        <Field label="Reason (required, recorded in audit trail)" hint="At least 3 characters">
          <Input
            autoFocus
            value={reason}
            placeholder="e.g. Instrument under maintenance, WO-1234"
            onChange={(event) => setReason(event.currentTarget.value)}
          />
        </Field>
      </form>
    </Dialog>
  )
}
