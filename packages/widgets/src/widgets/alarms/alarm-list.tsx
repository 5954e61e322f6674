import { clamp, finiteNumber } from '@zelmora/basics'
import type { ActiveAlarm, EngineCall } from '@zelmora/plugin-api'
import { alarmMessage, fmtShortMoment } from '@zelmora/project-schema'
import { classes, rowsInView, toast, useScrollView } from '@zelmora/ui'
import { CheckIcon, ListTodoIcon, UnplugIcon } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react'
import { useAlarms, useEvent, useNow, useOwnAlarms, useUnknownAlarms } from '../../engine/engine-hooks.ts'
import { fs, isNarrow } from '../../paint/text-style.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { failureOf } from '../../writes/write-intents.ts'
import type { WidgetDef } from '../shared/definition.ts'
import { AlarmShape, ControlBox } from '../shared/frames.tsx'
import { L } from '../shared/texts.ts'
import {
  ALARM_FILTER_PROPS,
  ALARM_LIST_STATES,
  alarmClassLook,
  alarmsToBeep,
  filterAlarmRows,
  isaState,
  playAlarmBeep,
  rowsWithin,
  soundingAlarmKeys,
} from './alarm-rows.ts'
import { useHeldOrder } from './held-order.ts'
import { type RowRef, useMovedRows } from './moved-rows.ts'
import { AlarmShelveForm, type ShelveRequest } from './shelve-form.tsx'
import { useAlarmDoubt } from './unknown-alarms.ts'
import './alarms.css'

export const alarmList: WidgetDef = {
  type: 'core.alarmList',
  name: 'Alarm list',
  category: 'Data',
  icon: ListTodoIcon,
  size: [520, 180],
  description: 'Active alarms with priority shapes and acknowledge',
  props: [
    { key: 'title', label: 'Title', kind: 'text', default: 'Active alarms' },
    { key: 'maxRows', label: 'Max rows', kind: 'number', default: 5 },
    ...ALARM_FILTER_PROPS,
    {
      key: 'filterStates',
      label: 'States',
      kind: 'rows',
      rowsEditor: 'alarmStates',
      columns: [{ key: 'state', label: 'State' }],
      options: ALARM_LIST_STATES,
      default: [],
      help: 'Empty shows unacknowledged, acknowledged, returned, and normal. Pick Shelved to show shelved alarms.',
    },
    {
      key: 'sound',
      label: 'Sound',
      kind: 'bool',
      default: true,
      help: 'Beep when a new unacknowledged alarm appears',
    },
  ],
  binds: [],
  render: AlarmList,
}

const DEFAULT_ROWS = 5
/** In px. Rows share the height of the list, but each has room for two lines of text. */
const ROW_HEIGHT = { least: 36, most: 44 }
/** The same for rows with the buttons below the message. */
const STACKED_ROW_HEIGHT = { least: 76, most: 84 }
/** In px. In a narrower list, the buttons of a user with this right leave the message no room beside them. */
const WIDTH_BESIDE = { ack: 270, shelve: 340 }
/** A second tap within this time is the end of a double one. */
const DOUBLE_TAP_MS = 500

function AlarmList(ctx: WidgetCtx) {
  const { client, mode, el, project } = ctx
  const { title, maxRows, sound, ...filter } = el.props
  const isLive = mode === 'live'
  const active = useAlarms()
  const doubt = useAlarmDoubt(project, filter)
  const rows = isLive ? filterAlarmRows(active, filter) : sampleAlarms()
  const list = useRef<HTMLDivElement>(null)
  const count = Math.max(1, Math.floor(finiteNumber(maxRows) ?? DEFAULT_ROWS))
  const drawn = useHeldOrder(rowsWithin(rows, count), active, list).slice(0, count)
  const hasSound = sound !== false
  const session = useEvent('session', ({ session }) => session, null)
  const permissions = isLive ? session?.permissions : undefined
  const isOwn = useOwnAlarms()

  const [isSilenced, setSilenced] = useState(false)
  // Alarms that the engine has yet to tell are not new when it does.
  const isTold = useUnknownAlarms() !== null
  useBeep(isLive ? soundingAlarmKeys(rows) : [], {
    live: isLive && isTold,
    sound: hasSound,
    silenced: isSilenced,
  })
  const now = useNow(60_000)
  /** A key and no place, since a new alarm may come in above this one. */
  const [focused, setFocused] = useState<string>()
  const [shelving, setShelving] = useState<ShelveRequest>()
  const lastTap = useRef({ key: '', at: Number.NEGATIVE_INFINITY })

  const loopIn = (alarm: ActiveAlarm | undefined) => {
    if (!alarm?.loopIn) return
    try {
      ctx.run([alarm.loopIn])
    } catch (failure) {
      toast('err', 'Loop-In failed', failureOf(failure).message)
    }
  }
  const tap = (alarm: ActiveAlarm, event: MouseEvent) => {
    if (!isLive) return
    const { key, at } = lastTap.current
    const isRepeated = key === alarm.key && event.timeStamp - at < DOUBLE_TAP_MS
    lastTap.current = { key: alarm.key, at: event.timeStamp }
    setFocused(alarm.key)
    if (!isRepeated) loopIn(alarm)
  }
  const { box, view, look } = useScrollView(el.h)
  const isStacked = (['ack', 'shelve'] as const).some(
    (right) => permissions?.includes(right) && el.w < fs(ctx, WIDTH_BESIDE[right]),
  )
  const { least, most } = isStacked ? STACKED_ROW_HEIGHT : ROW_HEIGHT
  const rowHeight = clamp(view.height / drawn.length, fs(ctx, least), fs(ctx, most))
  const { start, end } = rowsInView(drawn.length, { ...view, rowHeight })
  const pressesAt = useMovedRows(
    drawn.map(({ key }) => key),
    rowHeight,
  )
  const focusRow = (index: number) => {
    setFocused(drawn[index]!.key)
    const { scrollTop, clientHeight } = box.current!
    const top = clamp(scrollTop, (index + 1) * rowHeight - clientHeight, index * rowHeight)
    box.current!.scrollTo({ top })
  }
  const press = (event: KeyboardEvent) => {
    if (!isLive || drawn.length === 0 || event.target !== event.currentTarget) return
    const at = drawn.findIndex(({ key }) => key === focused)
    switch (event.key) {
      case 'ArrowDown':
        focusRow(Math.min(drawn.length - 1, at + 1))
        break
      case 'ArrowUp':
        focusRow(Math.max(0, at - 1))
        break
      case 'Enter':
      case ' ':
        if (!event.repeat) loopIn(drawn[at])
        break
      default:
        return
    }
    event.preventDefault()
  }
  const ask = (request: (call: EngineCall) => Promise<unknown>, refused: string) => {
    if (client) request(client.call).catch((failure) => toast('err', refused, failureOf(failure).message))
  }

  const unacknowledged = rows.filter(({ acked }) => !acked).length
  return (
    <ControlBox>
      <div
        ref={list}
        className={classes(
          'hmi-alarm-list hmi-data-card',
          isStacked && 'stacked',
          isNarrow(ctx, 28, 13) && 'narrow',
        )}
        role="listbox"
        aria-label="Active alarms"
        tabIndex={0}
        onKeyDown={press}
        onFocus={(event) => {
          const isKnown = drawn.some(({ key }) => key === focused)
          if (event.target === event.currentTarget && !isKnown) setFocused(drawn[0]?.key)
        }}
      >
        <header>
          <span className="title">{L(ctx, title, 'Active alarms')}</span>
          {hasSound && (
            <button
              type="button"
              className="hmi-action"
              aria-pressed={isSilenced}
              onClick={() => setSilenced(!isSilenced)}
            >
              {isSilenced ? 'Silenced' : 'Silence'}
            </button>
          )}
          <span className="count">
            {doubt && <span className="doubt">{doubt}</span>}
            {!doubt && rows.length === 0 && 'All clear'}
            {rows.length > 0 && <span>{unacknowledged} unacknowledged</span>}
            {rows.length > 0 && <span>{rows.length} active</span>}
            {drawn.length < rows.length && (
              <span>
                Showing {drawn.length} of {rows.length}
              </span>
            )}
          </span>
        </header>
        {rows.length === 0 && (
          <div className="none">
            {doubt ? (
              <UnplugIcon size={fs(ctx, 20)} aria-hidden />
            ) : (
              <CheckIcon size={fs(ctx, 20)} aria-hidden />
            )}
            {doubt ? 'Alarms unknown' : 'No active alarms'}
          </div>
        )}
        <div ref={box} className="rows" style={{ gridAutoRows: rowHeight }} onScroll={look}>
          {start > 0 && <div style={{ gridRow: `span ${start}` }} />}
          {drawn.slice(start, end).map((alarm, index) => (
            <AlarmRow
              key={alarm.key}
              ctx={ctx}
              alarm={alarm}
              time={alarm.activeTs > 0 ? fmtShortMoment(alarm.activeTs, now, ctx.locale) : ''}
              presses={pressesAt(start + index)}
              look={alarmClassLook(project.alarmClasses, alarm.classId)}
              isOwn={isOwn(alarm)}
              isFocused={alarm.key === focused}
              isShelving={alarm.key === shelving?.key}
              onTap={(event) => tap(alarm, event)}
              onAck={
                permissions?.includes('ack')
                  ? () => ask((call) => call('alarms.ack', { keys: [alarm.key] }), 'Acknowledge failed')
                  : undefined
              }
              onShelve={
                permissions?.includes('shelve') && !alarm.shelved
                  ? () =>
                      setShelving({
                        key: alarm.key,
                        message: alarmMessage(ctx.project, alarm, ctx.locale),
                      })
                  : undefined
              }
              onUnshelve={
                permissions?.includes('shelve') && alarm.shelved
                  ? () => ask((call) => call('alarms.unshelve', { key: alarm.key }), 'Unshelve failed')
                  : undefined
              }
            />
          ))}
          {end < drawn.length && <div style={{ gridRow: `span ${drawn.length - end}` }} />}
        </div>
        {shelving && client && permissions?.includes('shelve') && (
          <AlarmShelveForm
            key={shelving.key}
            call={client.call}
            request={shelving}
            onDone={() => setShelving((now) => (now === shelving ? undefined : now))}
          />
        )}
      </div>
    </ControlBox>
  )
}

/** Beeps once for each alarm that begins to sound. */
function useBeep(keys: readonly string[], conditions: Parameters<typeof alarmsToBeep>[2]): void {
  const seen = useRef<ReadonlySet<string>>(undefined)
  // biome-ignore lint/correctness/useExhaustiveDependencies: lifting the silence tells nothing new
  useEffect(() => {
    const { next, beep } = alarmsToBeep(seen.current, keys, conditions)
    seen.current = next
    if (beep) playAlarmBeep()
  }, [conditions.live, conditions.sound, keys.join('\n')])
}

interface AlarmRowProps {
  ctx: WidgetCtx
  alarm: ActiveAlarm
  /** When it was raised, with the date where that is not today. */
  time: string
  presses: RowRef
  look: ReturnType<typeof alarmClassLook>
  /** The alarm is in an area of the user, who may acknowledge and shelve no others. */
  isOwn: boolean
  isFocused: boolean
  /** The form below the rows is open for this alarm. */
  isShelving: boolean
  onTap(event: MouseEvent): void
  onAck: (() => void) | undefined
  onShelve: (() => void) | undefined
  onUnshelve: (() => void) | undefined
}

function AlarmRow(props: AlarmRowProps) {
  const { ctx, alarm, time, presses, look, isOwn, isFocused, isShelving } = props
  const { onTap, onAck, onShelve, onUnshelve } = props
  const { loopIn, acked, priority } = alarm
  const message = alarmMessage(ctx.project, alarm, ctx.locale)
  const button = (text: string, press: (() => void) | undefined, more: object = {}) =>
    press && (
      <button type="button" className="hmi-action" onClick={press} {...more}>
        {text}
      </button>
    )
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the list takes the keys
    <div
      {...presses}
      className={classes(
        'row',
        !acked && 'unack',
        isShelving && 'shelving',
        loopIn && ctx.mode === 'live' && 'linked',
      )}
      role="option"
      aria-selected={isFocused}
      title={loopIn && `Loop-In: ${loopIn.type} (click or Enter)`}
      onClick={onTap}
    >
      <span className="symbol">
        <AlarmShape {...look} priority={priority} size={fs(ctx, 18)} />
      </span>
      <span className="text">
        <span className="time">{time}</span>
        <span className="message" title={message}>
          {message}
        </span>
      </span>
      <span className="status">{statusText(alarm)}</span>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: it only keeps presses of the buttons from the row */}
      <span className="buttons" onClick={(event) => event.stopPropagation()}>
        {/* Buttons without a use leave gaps: whoever presses there must not run the Loop-In. */}
        {button('ACK', onAck, { className: 'hmi-action primary', disabled: acked || !isOwn })}
        {button('Shelve', onShelve, { disabled: !isOwn })}
        {button('Unshelve', onUnshelve, { title: 'Return this alarm to service', disabled: !isOwn })}
      </span>
    </div>
  )
}

function statusText(alarm: ActiveAlarm): string {
  if (isaState(alarm) === 'UNACK_RTN') return 'RTN'
  if (alarm.acked) return 'ACK'
  return alarm.loopIn ? '↗' : ''
}

/** What the project editor shows. */
function sampleAlarms(): ActiveAlarm[] {
  const now = Date.now()
  const sample = { tag: '', alarmId: '', type: 'HI', kind: 'alarm', active: true, value: null } as const
  return [
    {
      ...sample,
      key: 'high',
      classId: 'high',
      priority: 2,
      message: 'Example: level high',
      state: 'UNACK_ACTIVE',
      acked: false,
      activeTs: now,
      loopIn: { type: 'navigate', screenId: 'overview' },
    },
    {
      ...sample,
      key: 'warning',
      classId: 'warning',
      priority: 5,
      message: 'Example: pressure warning',
      state: 'ACK_ACTIVE',
      acked: true,
      activeTs: now - 60_000,
    },
  ]
}
