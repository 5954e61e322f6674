/*
 * Draws a table of tags: the props give the entries and columns, the search and sort of the
 * controls give the order, and a window of that order gives the rows to draw. Values are not kept
 * in state here; entrySample reads them at each drawing. The order is a separate matter: useOrder
 * takes it anew when the entries, search or sort change, or when its own timer asks, so a new
 * value alone does not move a row. The export runs over the whole order, not just over the window.
 */
import type { Vqt } from '@zelmora/plugin-api'
import { decimalsOf } from '@zelmora/project-schema'
import { type CSSProperties, type RefObject, useEffect, useMemo, useReducer, useRef, useState } from 'react'
import { useAlarms, useTagsVersion } from '../../engine/engine-hooks.ts'
import { inParts } from '../../engine/long-lists.ts'
import { fs } from '../../paint/text-style.ts'
import { stateName } from '../../values/value-format.ts'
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
import { tableNeeds, tableWidths } from './sizes.ts'
import { TagRow } from './tag-row.tsx'

/** A table with a row for each tag. */
export function TagTable({ ctx }: { ctx: WidgetCtx }) {
  const { mode, client, el, project, tag, screenId, locale } = ctx
  const { props } = el
  const isLive = mode === 'live'
  // This has to stay memoized: useOrder watches all.entries by identity, and a new array would
  // release and renew the watch of every tag and start the ordering over.
  const all = useMemo(() => tableEntries(props, project, tag), [props, project, tag])
  const columns = useMemo(() => tableColumnsOf(props), [props])
  const controls = useTableControls<TableColumn>(ctx)
  const { search, sort, sortBy } = controls

  const active = useAlarms()
  // Alarms are worked out only in live mode, when a column shows them or the sort needs them.
  // Otherwise the lookups below all find nothing.
  const needsAlarms = isLive && (columns.includes('alarm') || sort?.key === 'alarm')
  const alarms = useMemo(
    () => (needsAlarms ? tableAlarms(active, project) : NO_ALARMS),
    [needsAlarms, active, project],
  )
  const rows = useRef<HTMLTableSectionElement>(null)
  const { ordered, hold } = useOrder(ctx, all.entries, search, sort, alarms, rows)
  // Positions count in the whole order, not in the window. With a window that starts at 40, the
  // third drawn row asks for position 42.
  const pressesAt = useMovedRows(useMemo(() => ordered.map(({ name }) => name), [ordered]))
  const window = controls.windowOf(ordered.length)
  const drawn = ordered.slice(window.start, window.end)
  useTagsVersion(isLive ? drawn.map(({ name }) => name) : [])

  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const edit = tableEditOf(props)
  // One object serves the table for as long as it is mounted, so that drafts outlast a redraw. The
  // initializer sees only the first ctx and edit, which is why follow passes on the current ones
  // at each drawing.
  const [editing] = useState(() => new TableEditing(ctx, edit, redraw))
  editing.follow(ctx, edit)

  // Reads the values of all ordered rows in parts, side by side. If one part fails, the whole
  // export rejects, so no half-filled table results.
  const exported = async (at: Date) => {
    const names = ordered.map(({ name }) => name)
    // The values of rows on other pages are as old as their last drawing, so that all are read anew.
    const read = (part: string[]) => client!.call('tags.read', { names: part })
    const answers = isLive && client ? (await Promise.all(inParts(names).map(read))).flat() : undefined
    // Keyed by name, so the order of the answers does not matter. An answer without a value counts
    // as null and one without a time as 0; one without q gives no sample at all.
    const fresh = new Map(
      answers?.map(({ name, v = null, q, ts = 0, sub }) => [name, q && { v, q, ts, sub }]),
    )
    // The order and the alarms are those of the drawing that made this function, while ages count
    // from the moment of the export.
    const lines = ordered.map((entry) => {
      const sample = answers ? fresh.get(entry.name) : entrySample(ctx, entry)
      const { cells } = tableRowView(entry, sample, alarms.get(entry.name), { locale, now: at.getTime() })
      return columns.map((column) => plainNumber(entry, column, sample) ?? cells[column])
    })
    return tableCsv(
      columns.map((column) => TABLE_COLUMNS[column]),
      lines,
    )
  }

  // When this is not empty, it takes the place of the usual note in the frame.
  const problems = mode === 'design' ? patternProblems(props).join(' · ') : ''
  const today = new Date().toDateString()
  const needs = useMemo(() => tableNeeds(all.entries), [all])
  // The widened column gets no width in the colgroup and takes what the others leave, but its
  // width still counts in the minimum width of the table.
  const { widths, control, widened, isNarrow } = tableWidths(columns, needs, ctx)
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
        style={
          {
            minWidth: widths.reduce((sum, width) => sum + width, 0),
            '--control': `${control}px`,
          } as CSSProperties
        }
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

/** The number in a cell, with its decimals, as every spreadsheet reads it. */
function plainNumber(entry: TableEntry, column: TableColumn, sample: Vqt | undefined): string | undefined {
  // Undefined means that the cell keeps its displayed text. A value that has a state name stays
  // that name, too. Otherwise toFixed writes a point and no grouping: 1234.5 with two decimals
  // becomes 1234.50.
  const value = sortValue(entry, column, sample, undefined)
  const { tag } = entry
  const decimals = tag?.decimals ?? 1
  if (typeof value !== 'number') return undefined
  if (column === 'low' || column === 'high') return value.toFixed(decimalsOf(value, decimals))
  return column === 'value' && stateName(value, tag) === undefined ? value.toFixed(decimals) : undefined
}

/**
 * One shared map, so that its identity stays the same from drawing to drawing while no alarms are
 * needed.
 */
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
  // Each turn is a request to sort again with the values of that moment.
  const [turn, orderAgain] = useReducer((count: number) => count + 1, 0)
  // A ref and not state, since moving the pointer in or out must not redraw the table.
  const pointer = useRef({ isInside: false, isPressing: false })
  usePressing(rows, (isPressing) => {
    pointer.current.isPressing = isPressing
  })

  const isFollowing = mode === 'live' && isLiveSort(sort)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another sort begins anew, too
  useEffect(() => {
    if (!isFollowing || !client) return
    const nothing = () => {}
    // Watches every entry, not just the drawn ones, because a row of another page may belong on
    // this one. The callback does nothing: the timer below decides when new values count.
    const releases = entries.map(({ name }) => client.watch(name, nothing))
    let isComplete = false
    const isHeld = () => {
      const { isInside, isPressing } = pointer.current
      const focused = rows.current?.querySelector('input:focus, select:focus')
      return isInside || isPressing || focused !== null
    }
    // Until every tag has answered, the rows are ordered every 200 ms, even while held. If the
    // last answer comes at 500 ms, the turn at 600 ms still orders, because wasComplete was read
    // before the check; the next comes at 1600 ms, and only if nobody holds the rows.
    const next = () => {
      const wasComplete = isComplete
      isComplete ||= entries.every(({ name }) => client.answered(name))
      if (!wasComplete || !isHeld()) orderAgain()
      timer = setTimeout(next, isComplete ? REORDER_MS : FIRST_ORDERS_MS)
    }
    let timer = setTimeout(next, FIRST_ORDERS_MS)
    // Without this, an old timer would go on ordering beside the new one, and the watches would
    // pile up with each change of the sort.
    return () => {
      clearTimeout(timer)
      for (const release of releases) release()
    }
  }, [isFollowing, client, entries, sort])

  // biome-ignore lint/correctness/useExhaustiveDependencies: values and alarms count at the turns alone
  const ordered = useMemo(() => {
    // The filter comes first, since the positions point into found: positions 2, 0, 1 put found[2]
    // on top. Without a sort, the rows keep the order of the entries.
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
