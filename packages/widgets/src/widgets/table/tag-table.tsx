import { type RefObject, useEffect, useMemo, useReducer, useRef, useState } from 'react'
import { useAlarms, useTagsVersion } from '../../engine/engine-hooks.ts'
import { inParts } from '../../engine/long-lists.ts'
import { fs } from '../../paint/text-style.ts'
import { textWidth } from '../../screen/text-measure.ts'
import { tagStates } from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { mayWrite } from '../../writes/write-refusals.ts'
import { usePressing } from '../alarms/held-order.ts'
import { useMovedRows } from '../alarms/moved-rows.ts'
import { csvFileName, tableCsv } from './csv.ts'
import { TableEditing } from './edit.ts'
import { SortHeader, SpacerRow, TableFrame, useTableControls } from './frame.tsx'
import { sortedPositions, type TableSort } from './order.ts'
import {
  entrySample,
  filterEntries,
  isLiveSort,
  patternProblems,
  sortValue,
  TABLE_COLUMNS,
  type TableAlarm,
  type TableColumn,
  type TableEntry,
  tableAlarms,
  tableColumnsOf,
  tableEditOf,
  tableEntries,
  tableNote,
  tableRowView,
} from './rows.ts'
import { TagRow } from './tag-row.tsx'

/** The widths of columns in pixels. They are fixed, so that no new value moves the columns. */
const WIDTHS: Readonly<Partial<Record<TableColumn, number>>> = {
  unit: 64,
  quality: 116,
  timestamp: 148,
  alarm: 124,
  low: 104,
  high: 104,
}
const LEAST_TEXT_WIDTH = 120
const LEAST_VALUE_WIDTH = 124

/** The width of a scroll bar in pixels. */
const SCROLL_BAR = 16
/** A list of states needs so many pixels beside its text. */
const LIST_FRAME = 54

/**
 * The width in pixels at which every name is whole, also those on other pages: the end of a name tells which value
 * somebody changes.
 */
function nameWidth(entries: readonly TableEntry[]): number {
  return entries.reduce((widest, { name }) => Math.max(widest, textWidth(name, 13) + 24), LEAST_TEXT_WIDTH)
}

/** The width in pixels at which every state is whole: states that begin alike would look the same when they are cut. */
function valueWidth(entries: readonly TableEntry[]): number {
  const labels = new Set(entries.flatMap(({ tag }) => tagStates(tag).map(({ label }) => label)))
  return [...labels].reduce(
    (widest, label) => Math.max(widest, textWidth(label, 13) + LIST_FRAME),
    LEAST_VALUE_WIDTH,
  )
}

/**
 * The columns that give way in a narrow table. A name takes a second line, and then a state is cut, before values and
 * units leave the view.
 */
const GIVING_WAY = [
  ['name', LEAST_TEXT_WIDTH],
  ['value', LEAST_VALUE_WIDTH],
] as const

/** A table with a row for each tag. */
export function TagTable({ ctx }: { ctx: WidgetCtx }) {
  const { mode, client, el, project, tag, screenId, locale } = ctx
  const { props } = el
  const isLive = mode === 'live'
  const all = useMemo(() => tableEntries(props, project, tag), [props, project, tag])
  const columns = useMemo(() => tableColumnsOf(props), [props])
  const controls = useTableControls<TableColumn>(ctx)
  const { search, sort, sortBy } = controls

  const active = useAlarms()
  const needsAlarms = isLive && (columns.includes('alarm') || sort?.key === 'alarm')
  const alarms = useMemo(
    () => (needsAlarms ? tableAlarms(active, project) : NO_ALARMS),
    [needsAlarms, active, project],
  )
  const rows = useRef<HTMLTableSectionElement>(null)
  const { ordered, hold } = useOrder(ctx, all.entries, search, sort, alarms, rows)
  const pressesAt = useMovedRows(useMemo(() => ordered.map(({ name }) => name), [ordered]))
  const window = controls.windowOf(ordered.length)
  const drawn = ordered.slice(window.start, window.end)
  useTagsVersion(isLive ? drawn.map(({ name }) => name) : [])

  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const edit = tableEditOf(props)
  const [editing] = useState(() => new TableEditing(ctx, edit, redraw))
  editing.follow(ctx, edit)

  const exported = async (at: Date) => {
    const names = ordered.map(({ name }) => name)
    // The values of rows on other pages are as old as their last drawing, so that all are read anew.
    const read = (part: string[]) => client!.call('tags.read', { names: part })
    const answers = isLive && client ? (await Promise.all(inParts(names).map(read))).flat() : undefined
    const fresh = new Map(
      answers?.map(({ name, v = null, q, ts = 0, sub }) => [name, q && { v, q, ts, sub }]),
    )
    const lines = ordered.map((entry) => {
      const sample = answers ? fresh.get(entry.name) : entrySample(ctx, entry)
      const { cells } = tableRowView(entry, sample, alarms.get(entry.name), { locale, now: at.getTime() })
      return columns.map((column) => cells[column])
    })
    return tableCsv(
      columns.map((column) => TABLE_COLUMNS[column]),
      lines,
    )
  }

  const problems = mode === 'design' ? patternProblems(props).join(' · ') : ''
  const today = new Date().toDateString()
  const whole = useMemo(() => ({ name: nameWidth(all.entries), value: valueWidth(all.entries) }), [all])
  const widths = columns.map((column) => fs(ctx, { ...WIDTHS, ...whole }[column] ?? LEAST_TEXT_WIDTH))
  const wanted = Math.max(columns.indexOf('value'), columns.indexOf('unit')) + 1
  let excess = widths.slice(0, wanted).reduce((sum, width) => sum + width, SCROLL_BAR - el.w)
  for (const [column, least] of GIVING_WAY) {
    const place = columns.indexOf(column)
    if (place < 0 || place >= wanted || excess <= 0) continue
    const given = Math.min(excess, widths[place]! - fs(ctx, least))
    widths[place]! -= given
    excess -= given
  }
  const isNarrow = widths[columns.indexOf('name')]! < fs(ctx, whole.name)
  const widened = columns.includes('description') ? 'description' : 'name'
  return (
    <TableFrame
      ctx={ctx}
      controls={controls}
      rowsName="tags"
      count={ordered.length}
      window={window}
      note={problems || tableNote(all, ordered.length, search, locale)}
      exported={exported}
      fileName={(at) => csvFileName(screenId, el.id, at)}
    >
      <table
        className={isNarrow ? 'narrow' : undefined}
        style={{ minWidth: widths.reduce((sum, width) => sum + width, 0) }}
      >
        <colgroup>
          {columns.map((column, index) => (
            <col key={column} style={{ width: column === widened ? undefined : widths[index] }} />
          ))}
        </colgroup>
        <thead>
          <tr>
            {columns.map((column) => (
              <SortHeader
                key={column}
                label={TABLE_COLUMNS[column]}
                column={column}
                sort={sort}
                onSort={sortBy}
              />
            ))}
          </tr>
        </thead>
        <tbody ref={rows} {...hold}>
          <SpacerRow height={window.spacer.before} columns={columns.length} />
          {drawn.map((entry, index) => (
            <TagRow
              key={entry.name}
              presses={pressesAt(window.start + index)}
              entry={entry}
              sample={entrySample(ctx, entry)}
              isKnown={!isLive || (client?.answered(entry.name) ?? false)}
              alarm={alarms.get(entry.name)}
              columns={columns}
              editing={editing}
              draft={editing.drafts.get(entry.name)?.text}
              mayWrite={entry.isEditable && ctx.canOperate && mayWrite(ctx, entry.name)}
              locale={locale}
              today={today}
              symbolSize={fs(ctx, 14)}
            />
          ))}
          <SpacerRow height={window.spacer.after} columns={columns.length} />
        </tbody>
      </table>
    </TableFrame>
  )
}

const NO_ALARMS: ReadonlyMap<string, TableAlarm> = new Map()

/** The least time between two new orders of the rows, when they are sorted by values that change. */
const REORDER_MS = 1000
/** The time between two new orders of the rows until all their values have come. */
const FIRST_ORDERS_MS = 200

/**
 * Answers the rows that the search has found, in the chosen order. While somebody works in the rows, no new value moves
 * them.
 */
function useOrder(
  ctx: WidgetCtx,
  entries: readonly TableEntry[],
  search: string,
  sort: TableSort<TableColumn> | undefined,
  alarms: ReadonlyMap<string, TableAlarm>,
  rows: RefObject<HTMLElement | null>,
) {
  const { client, mode } = ctx
  const [turn, orderAgain] = useReducer((count: number) => count + 1, 0)
  const pointer = useRef({ isInside: false, isPressing: false })
  usePressing(rows, (isPressing) => {
    pointer.current.isPressing = isPressing
  })

  const isFollowing = mode === 'live' && isLiveSort(sort)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another sort begins anew, too
  useEffect(() => {
    if (!isFollowing || !client) return
    const nothing = () => {}
    const releases = entries.map(({ name }) => client.watch(name, nothing))
    let isComplete = false
    const isHeld = () => {
      const { isInside, isPressing } = pointer.current
      const focused = rows.current?.querySelector('input:focus, select:focus')
      return isInside || isPressing || focused !== null
    }
    const next = () => {
      const wasComplete = isComplete
      isComplete ||= entries.every(({ name }) => client.answered(name))
      if (!wasComplete || !isHeld()) orderAgain()
      timer = setTimeout(next, isComplete ? REORDER_MS : FIRST_ORDERS_MS)
    }
    let timer = setTimeout(next, FIRST_ORDERS_MS)
    return () => {
      clearTimeout(timer)
      for (const release of releases) release()
    }
  }, [isFollowing, client, entries, sort])

  // biome-ignore lint/correctness/useExhaustiveDependencies: values and alarms count at the turns alone
  const ordered = useMemo(() => {
    const found = filterEntries(entries, search)
    if (!sort) return found
    const values = found.map((entry) =>
      sortValue(entry, sort.key, entrySample(ctx, entry), alarms.get(entry.name)),
    )
    return sortedPositions(values, sort.descending).map((position) => found[position]!)
  }, [entries, search, sort, turn])

  return {
    ordered,
    hold: {
      onPointerEnter: () => {
        pointer.current.isInside = true
      },
      onPointerLeave: () => {
        pointer.current.isInside = false
      },
    },
  }
}
