import { finiteNumber } from '@zelmora/project-schema'
import { Input } from '@zelmora/ui'
import { DownloadIcon } from 'lucide-react'
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import { fs } from '../../paint/text-style.ts'
import { useSystem } from '../../system-api.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { ControlBox } from '../shared/frames.tsx'
import { saveCsv } from './csv.ts'
import { type TableSort, type TableWindow, tableWindow, toggleSort } from './order.ts'

/** What every table has around its rows: search, sorting, pages and export. */

const ROW_HEIGHT = 28
const DEFAULT_PAGE_SIZE = 10
const SEARCH_DELAY_MS = 150

export function pageSizeOf({ pageSize }: Readonly<Record<string, unknown>>): number {
  const size = Math.floor(finiteNumber(pageSize) ?? DEFAULT_PAGE_SIZE)
  return size >= 1 ? size : DEFAULT_PAGE_SIZE
}

interface TableControls<Key> {
  /** As applied to the rows. */
  search: string
  typed: string
  type(text: string): void
  clear(): void
  sort: TableSort<Key> | undefined
  sortBy(key: Key): void
  windowOf(count: number): TableWindow
  turnTo(page: number): void
  body: RefObject<HTMLDivElement | null>
  scrolled(): void
}

export function useTableControls<Key>(ctx: WidgetCtx): TableControls<Key> {
  const { props, h } = ctx.el
  const isScrolling = props.paging === 'scroll'
  const rowHeight = fs(ctx, ROW_HEIGHT)
  const body = useRef<HTMLDivElement>(null)
  const [typed, type] = useState('')
  const [search, setSearch] = useState('')
  const [sort, setSort] = useState<TableSort<Key>>()
  const [page, turnTo] = useState(0)
  const [scrollTop, setScrollTop] = useState(0)
  const [viewHeight, setViewHeight] = useState(Math.max(rowHeight, h))

  const goToTop = () => {
    turnTo(0)
    setScrollTop(0)
    body.current?.scrollTo({ top: 0 })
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
  useEffect(() => {
    const element = body.current
    if (!isScrolling || !element) return
    const observer = new ResizeObserver(() => setViewHeight(element.clientHeight || rowHeight))
    observer.observe(element)
    return () => observer.disconnect()
  }, [isScrolling, rowHeight])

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
    windowOf: (count) =>
      tableWindow(count, {
        paging: isScrolling ? 'scroll' : 'pages',
        page,
        pageSize: pageSizeOf(props),
        scrollTop,
        viewHeight,
        rowHeight,
      }),
    turnTo,
    body,
    scrolled: () => isScrolling && setScrollTop(body.current?.scrollTop ?? 0),
  }
}

interface TableFrameProps<Key> {
  ctx: WidgetCtx
  controls: TableControls<Key>
  /** What is searched for. */
  rowsName: 'tags' | 'rows'
  /** After the search. */
  count: number
  window: TableWindow
  note: string | undefined
  /** The content of the exported file. */
  exported(at: Date): string | Promise<string>
  fileName(at: Date): string
  children: ReactNode
}

export function TableFrame<Key>({
  ctx,
  controls,
  rowsName,
  count,
  window: { page, pages },
  note,
  exported,
  fileName,
  children,
}: TableFrameProps<Key>) {
  const { props } = ctx.el
  const hasSearch = props.search !== false
  const hasExport = props.export === true
  const isScrolling = props.paging === 'scroll'
  const { typed, type, clear, turnTo, body, scrolled } = controls
  return (
    <ControlBox>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keys typed into a table do nothing around it */}
      <div
        className={`hmi-table hmi-data-card${isScrolling ? ' scrolling' : ''}`}
        onKeyDown={(event) => event.stopPropagation()}
      >
        {(hasSearch || hasExport) && (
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
        <div ref={body} className="body" onScroll={scrolled}>
          {children}
        </div>
        {note && (
          <div className="note" role="status">
            {note}
          </div>
        )}
        <div className="footer">
          {isScrolling ? (
            `${count} ${count === 1 ? 'row' : 'rows'}`
          ) : (
            <>
              <button
                type="button"
                className="hmi-action"
                disabled={page === 0}
                onClick={() => turnTo(page - 1)}
              >
                Prev
              </button>
              <span>
                {page + 1} / {pages}
              </span>
              <button
                type="button"
                className="hmi-action"
                disabled={page === pages - 1}
                onClick={() => turnTo(page + 1)}
              >
                Next
              </button>
            </>
          )}
        </div>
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
  /** Its header stands over the ends of the numbers. */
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

/** Stands for the rows that are not drawn. */
export function SpacerRow({ height, columns }: { height: number; columns: number }) {
  if (height <= 0) return null
  return (
    <tr className="spacer" aria-hidden>
      <td colSpan={Math.max(1, columns)} style={{ height }} />
    </tr>
  )
}
