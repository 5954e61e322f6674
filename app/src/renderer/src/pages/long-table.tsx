import { classes, rowsInView, useScrollView } from '@zelmora/ui'
import { type ComponentProps, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import './pages.css'
import './long-table.css'

interface LongTableProps<Row> {
  /** A class whose style gives "--columns", the widths as a grid takes them. */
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

/**
 * A table that draws only the rows in view. All rows are "--row-height" high, so a selected one that grows lies over
 * those after it.
 */
export function LongTable<Row>(props: LongTableProps<Row>) {
  const { className, head, rows, rowKey, draw, growsAtTop, children } = props
  const { box, view, look } = useScrollView()
  const { start, end } = rowsInView(rows.length, view)

  const topKey = useRef<string | number>(undefined)
  useLayoutEffect(() => {
    const added = rows.findIndex((row) => rowKey(row) === topKey.current)
    topKey.current = rows[0] && rowKey(rows[0])
    const { scrollTop } = box.current!
    if (growsAtTop && added > 0 && scrollTop > 0) box.current!.scrollTop += added * view.rowHeight
  }, [rows, rowKey, growsAtTop, box, view.rowHeight])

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
          {rows.slice(start, end).map((row, place) => {
            const index = start + place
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
      // A press may also be the end of selecting the row's text.
      onClick: () => getSelection()?.isCollapsed && toggle(),
      onKeyDown: ({ key }) => key === 'Enter' && toggle(),
    }
  }
}
