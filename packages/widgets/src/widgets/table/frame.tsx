import { finiteNumber } from '@zelmora/basics'
import { Input, rowsInView, useScrollView } from '@zelmora/ui'
import { DownloadIcon } from 'lucide-react'
import { type CSSProperties, type ReactNode, type RefObject, useEffect, useState } from 'react'
import { fs } from '../../paint/text-style.ts'
import { useSystem } from '../../system-api.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { ControlBox } from '../shared/frames.tsx'
import { saveCsv } from './csv.ts'
import { pageOfRows, type TableSort, toggleSort } from './order.ts'
import { tableParts } from './sizes.ts'

/** The parts that every table has around its rows: search, sorting, pages and export. */

const ROW_HEIGHT = 28
const DEFAULT_PAGE_SIZE = 10
const SEARCH_DELAY_MS = 150

export function pageSizeOf({ pageSize }: Readonly<Record<string, unknown>>): number {
  const size = Math.floor(finiteNumber(pageSize) ?? DEFAULT_PAGE_SIZE)
  return size >= 1 ? size : DEFAULT_PAGE_SIZE
}

interface TableWindow {
  /** The first drawn row, and the one after the last. */
  start: number
  end: number
  /** The height of the rows that are not drawn. */
  spacer: { before: number; after: number }
  /** Absent in a table that scrolls. */
  turn?: { page: number; pages: number }
}

interface TableControls<Key> {
  /** The search text that is applied to the rows; `typed` is the one in the field. */
  search: string
  typed: string
  type(text: string): void
  clear(): void
  sort: TableSort<Key> | undefined
  sortBy(key: Key): void
  windowOf(count: number): TableWindow
  turnTo(page: number): void
  body: RefObject<HTMLDivElement | null>
  look(): void
}

export function useTableControls<Key>(ctx: WidgetCtx): TableControls<Key> {
  const { props, h } = ctx.el
  const { isPaged } = tableParts(ctx.el)
  const rowHeight = fs(ctx, ROW_HEIGHT)
  const { box: body, view, look } = useScrollView(h)
  const [typed, type] = useState('')
  const [search, setSearch] = useState('')
  const [sort, setSort] = useState<TableSort<Key>>()
  const [page, turnTo] = useState(0)

  const goToTop = () => {
    turnTo(0)
    body.current?.scrollTo({ top: 0 })
    look()
  }
  const apply = (text: string) => {
    setSearch(text)
    goToTop()
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change of the text starts the time anew
  useEffect(() => {
    if (typed === search) return
    const timer = setTimeout(() => apply(typed), SEARCH_DELAY_MS)
    return () => clearTimeout(timer)
  }, [typed, search])

  return {
    search,
    typed,
    type,
    clear() {
      type('')
      apply('')
    },
    sort,
    sortBy(key) {
      setSort(toggleSort(sort, key))
      goToTop()
    },
    windowOf(count) {
      if (isPaged) {
        const { start, end, ...turn } = pageOfRows(count, page, pageSizeOf(props))
        return { start, end, spacer: { before: 0, after: 0 }, turn }
      }
      const { start, end } = rowsInView(count, { ...view, rowHeight })
      return { start, end, spacer: { before: start * rowHeight, after: (count - end) * rowHeight } }
    },
    turnTo,
    body,
    look,
  }
}

interface TableFrameProps<Key> {
  ctx: WidgetCtx
  controls: TableControls<Key>
  /** The word for the rows in the search field. */
  rowsName: 'tags' | 'rows'
  /** The number of rows that the search has found. */
  count: number
  window: TableWindow
  note: string | undefined
  /** Makes the content of the exported file. */
  exported(at: Date): string | Promise<string>
  fileName(at: Date): string
  children: ReactNode
}

export function TableFrame<Key>({
  ctx,
  controls,
  rowsName,
  count,
  window: { turn },
  note,
  exported,
  fileName,
  children,
}: TableFrameProps<Key>) {
  const { props } = ctx.el
  const { hasBar, hasFooter } = tableParts(ctx.el)
  const hasSearch = props.search !== false
  const hasExport = props.export === true
  const { typed, type, clear, turnTo, body, look } = controls
  return (
    <ControlBox>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keys typed into a table do nothing around it */}
      <div
        className={`hmi-table hmi-data-card${turn ? '' : ' scrolling'}`}
        style={{ '--zm-ts': ctx.textScale } as CSSProperties}
        onKeyDown={(event) => event.stopPropagation()}
      >
        {hasBar && (
          <div className="bar">
            {hasSearch && (
              <Input
                type="search"
                placeholder={`Search ${rowsName}`}
                aria-label={`Search ${rowsName}`}
                value={typed}
                onChange={(event) => type(event.currentTarget.value)}
                onKeyDown={(event) => event.key === 'Escape' && clear()}
              />
            )}
            {hasExport && <ExportButton exported={exported} fileName={fileName} />}
          </div>
        )}
        <div ref={body} className="body" onScroll={look}>
          {children}
        </div>
        {note && (
          <div className="note" role="status">
            {note}
          </div>
        )}
        {hasFooter && (
          <div className="footer">
            {turn ? (
              <>
                <button
                  type="button"
                  className="hmi-action"
                  disabled={turn.page === 0}
                  onClick={() => turnTo(turn.page - 1)}
                >
                  Prev
                </button>
                <span>
                  {turn.page + 1} / {turn.pages}
                </span>
                <button
                  type="button"
                  className="hmi-action"
                  disabled={turn.page === turn.pages - 1}
                  onClick={() => turnTo(turn.page + 1)}
                >
                  Next
                </button>
              </>
            ) : (
              `${count} ${count === 1 ? 'row' : 'rows'}`
            )}
          </div>
        )}
      </div>
    </ControlBox>
  )
}

function ExportButton({ exported, fileName }: Pick<TableFrameProps<unknown>, 'exported' | 'fileName'>) {
  const save = useSystem()?.saveFile
  const [isBusy, setBusy] = useState(false)
  const press = async () => {
    if (!save) return
    setBusy(true)
    const now = new Date()
    await saveCsv(save, fileName(now), () => exported(now))
    setBusy(false)
  }
  return (
    <button
      type="button"
      className="hmi-action export"
      disabled={!save || isBusy}
      title={save ? 'Save the rows as a CSV file' : 'Export is not available here'}
      onClick={press}
    >
      <DownloadIcon aria-hidden />
      Export CSV
    </button>
  )
}

interface SortHeaderProps<Key> {
  label: string
  column: Key
  /** Whether the column holds numbers: its header then stands over their ends. */
  isNumber?: boolean
  sort: TableSort<Key> | undefined
  onSort(key: Key): void
}

export function SortHeader<Key extends string | number>({
  label,
  column,
  isNumber,
  sort,
  onSort,
}: SortHeaderProps<Key>) {
  const isSorted = sort?.key === column
  const direction = !isSorted ? 'none' : sort.descending ? 'descending' : 'ascending'
  return (
    <th data-column={column} aria-sort={direction} className={isNumber ? 'number' : undefined}>
      <button type="button" aria-label={`Sort by ${label}`} onClick={() => onSort(column)}>
        {label}
        {isSorted && (sort.descending ? ' ↓' : ' ↑')}
      </button>
    </th>
  )
}

/** Takes the place of the rows that are not drawn. */
export function SpacerRow({ height, columns }: { height: number; columns: number }) {
  if (height <= 0) return null
  return (
    <tr className="spacer" aria-hidden>
      <td colSpan={Math.max(1, columns)} style={{ height }} />
    </tr>
  )
}
