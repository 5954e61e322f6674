import { classes } from '@zelmora/ui'
import { type ComponentProps, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import './pages.css'
import './long-table.css'

interface LongTableProps<Row> {
  /** Its style gives "--columns", the widths as a grid takes them. */
  className: string
  /** The cells of the head. */
  head: ReactNode
  rows: readonly Row[]
  rowKey(row: Row): string | number
  /** The row with its cells as children. */
  draw(row: Row, index: number): ComponentProps<'tr'>
  /** New rows come in at the top and leave a scrolled list where it is. */
  growsAtTop?: boolean | undefined
  /** Below the head of a table without rows. */
  children?: ReactNode
  'data-testid'?: string | undefined
}

/** Rows above and below those in view. */
const SPARE_ROWS = 6

/**
 * A table that draws only the rows in view, since a thousand of them hold up the window at each change. All rows are
 * "--row-height" high, so a selected one that grows lies over those after it.
 */
export function LongTable<Row>(props: LongTableProps<Row>) {
  const { className, head, rows, rowKey, draw, growsAtTop, children } = props
  const box = useRef<HTMLDivElement>(null)
  const [view, setView] = useState<RowsInView>({ first: 0, end: 40 })

  const look = () => {
    const { scrollTop, clientHeight } = box.current!
    const next = rowsInView(scrollTop, clientHeight, rowHeightIn(box.current!))
    setView((now) => (now.first === next.first && now.end === next.end ? now : next))
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads nothing of the properties
  useLayoutEffect(() => {
    const resized = new ResizeObserver(look)
    resized.observe(box.current!)
    return () => resized.disconnect()
  }, [])

  const topKey = useRef<string | number>(undefined)
  useLayoutEffect(() => {
    const added = rows.findIndex((row) => rowKey(row) === topKey.current)
    topKey.current = rows[0] && rowKey(rows[0])
    const { scrollTop } = box.current!
    if (growsAtTop && added > 0 && scrollTop > 0) box.current!.scrollTop += added * rowHeightIn(box.current!)
  }, [rows, rowKey, growsAtTop])

  return (
    <div ref={box} className="scroll" onScroll={look}>
      <table
        className={classes('zm-table zm-long-table', className)}
        aria-rowcount={rows.length + 1}
        data-testid={props['data-testid']}
      >
        <thead>
          <tr>{head}</tr>
        </thead>
        <tbody style={{ height: `calc(${rows.length} * var(--row-height))` }}>
          {rows.slice(view.first, view.end).map((row, place) => {
            const index = view.first + place
            return (
              <tr
                key={rowKey(row)}
                aria-rowindex={index + 2}
                style={{ top: `calc(${index} * var(--row-height))` }}
                {...draw(row, index)}
              />
            )
          })}
        </tbody>
      </table>
      {rows.length === 0 && children}
    </div>
  )
}

/** For `draw`: a press on a row, or Enter, shows what its cells have no room for, above the rows after it. */
export function useOpenRow<Key extends string | number>() {
  const [openKey, setOpenKey] = useState<Key>()
  return (key: Key): ComponentProps<'tr'> => {
    const isOpen = key === openKey
    const toggle = () => setOpenKey(isOpen ? undefined : key)
    return {
      className: isOpen ? 'open' : undefined,
      tabIndex: 0,
      'aria-selected': isOpen,
      // Not at the end of selecting its text.
      onClick: () => getSelection()?.isCollapsed && toggle(),
      onKeyDown: ({ key }) => key === 'Enter' && toggle(),
    }
  }
}

interface RowsInView {
  first: number
  /** After the last one. */
  end: number
}

/** In whole steps, so that few movements draw anew. Measures in pixels. */
function rowsInView(scrollTop: number, height: number, rowHeight: number): RowsInView {
  const step = SPARE_ROWS / 2
  const top = Math.floor(scrollTop / rowHeight / step) * step
  return {
    first: Math.max(0, top - SPARE_ROWS),
    end: top + Math.ceil(height / rowHeight) + step + SPARE_ROWS,
  }
}

function rowHeightIn(box: Element): number {
  return Number.parseFloat(getComputedStyle(box).getPropertyValue('--row-height'))
}
