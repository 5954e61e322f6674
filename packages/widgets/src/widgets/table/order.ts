import { clamp } from '@zelmora/basics'

/** Which rows of a table are drawn, and in which order. */

export interface TableSort<Key = string> {
  key: Key
  descending: boolean
}

export function toggleSort<Key>(before: TableSort<Key> | undefined, key: Key): TableSort<Key> {
  return { key, descending: before?.key === key && !before.descending }
}

export type SortValue = number | boolean | string | null | undefined

/**
 * Compares texts, and runs of digits in them as numbers. Made only once, since that takes far longer than comparing.
 */
const collator = new Intl.Collator(undefined, { numeric: true })

function compareValues(a: number | boolean | string, b: number | boolean | string): number {
  if (typeof a === 'string') return typeof b === 'string' ? collator.compare(a, b) : 1
  return typeof b === 'string' ? -1 : Number(a) - Number(b)
}

/**
 * The positions of the values in sorted order. Missing and empty values are last in both directions, and equal values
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

/** The rows of a page. `page` is counted from 0. */
export function pageOfRows(count: number, page: number, pageSize: number) {
  const pages = Math.max(1, Math.ceil(count / pageSize))
  const shown = clamp(page, 0, pages - 1)
  return { page: shown, pages, start: shown * pageSize, end: Math.min(count, (shown + 1) * pageSize) }
}
