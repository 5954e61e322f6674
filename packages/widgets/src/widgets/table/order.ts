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

/** `page` is counted from 0. */
export function pageOfRows(count: number, page: number, pageSize: number) {
  const pages = Math.max(1, Math.ceil(count / pageSize))
  const shown = clamp(page, 0, pages - 1)
  return { page: shown, pages, start: shown * pageSize, end: Math.min(count, (shown + 1) * pageSize) }
}
