import { clamp } from '@zelmora/project-schema'

/** Which rows of a table are drawn, and in which order. */

export interface TableSort<Key = string> {
  key: Key
  descending: boolean
}

export function toggleSort<Key>(before: TableSort<Key> | undefined, key: Key): TableSort<Key> {
  return { key, descending: before?.key === key && !before.descending }
}

export type SortValue = number | boolean | string | null | undefined

/** Making one takes far longer than comparing with it. Runs of digits compare as numbers. */
const collator = new Intl.Collator(undefined, { numeric: true })

function compareValues(a: number | boolean | string, b: number | boolean | string): number {
  if (typeof a === 'string') return typeof b === 'string' ? collator.compare(a, b) : 1
  return typeof b === 'string' ? -1 : Number(a) - Number(b)
}

/**
 * The positions of the values in their order. What is missing or empty stands last in both directions, and equal values
 * keep their order.
 */
export function sortedPositions(values: readonly SortValue[], descending: boolean): number[] {
  const isPresent = (position: number) => (values[position] ?? '') !== ''
  const positions = values.map((_, position) => position)
  const direction = descending ? -1 : 1
  return [
    ...positions.filter(isPresent).sort((a, b) => direction * compareValues(values[a]!, values[b]!)),
    ...positions.filter((position) => !isPresent(position)),
  ]
}

interface WindowRequest {
  paging: 'pages' | 'scroll'
  page: number
  pageSize: number
  /** Pixels. */
  scrollTop: number
  viewHeight: number
  rowHeight: number
}

export interface TableWindow {
  /** The drawn rows, without the last. */
  start: number
  end: number
  /** From 0. */
  page: number
  pages: number
  /** The height of the rows that are not drawn. */
  spacer: { before: number; after: number }
}

/** Rows drawn beyond each edge, so that scrolling finds them there. */
const OVERSCAN = 10

export function tableWindow(
  count: number,
  { paging, page, pageSize, scrollTop, viewHeight, rowHeight }: WindowRequest,
): TableWindow {
  const pages = Math.max(1, Math.ceil(count / pageSize))
  const shownPage = clamp(page, 0, pages - 1)
  if (paging === 'pages') {
    const start = shownPage * pageSize
    const end = Math.min(count, start + pageSize)
    return { start, end, page: shownPage, pages, spacer: { before: 0, after: 0 } }
  }
  const top = Math.max(0, scrollTop)
  const start = Math.min(count, Math.max(0, Math.floor(top / rowHeight) - OVERSCAN))
  const end = clamp(Math.ceil((top + Math.max(0, viewHeight)) / rowHeight) + OVERSCAN, start, count)
  const spacer = { before: start * rowHeight, after: (count - end) * rowHeight }
  return { start, end, page: shownPage, pages, spacer }
}
