import { noteSwap } from '@zelmora/ui'
import { useLayoutEffect, useRef } from 'react'

export interface RowRef {
  ref(row: HTMLElement | null): void
}

/**
 * Keeps a press that was meant for one row of a list from another row that has just come to its place. Answers a
 * function that gives the row at each place its `ref`. When the height of the rows changes, all rows below the first
 * have moved.
 */
export function useMovedRows(keys: readonly string[], rowHeight?: number) {
  const known = useRef({ keys, rowHeight })
  const rows = useRef<(HTMLElement | null)[]>([])
  // Each place keeps its object, since a row that gets a new one is drawn again.
  const refs = useRef<RowRef[]>([])
  useLayoutEffect(() => {
    const before = known.current
    known.current = { keys, rowHeight }
    rows.current.forEach((row, place) => {
      const isOther = place < before.keys.length && before.keys[place] !== keys[place]
      if (row && (isOther || (place > 0 && before.rowHeight !== rowHeight))) noteSwap(row)
    })
  }, [keys, rowHeight])
  return (place: number): RowRef => {
    refs.current[place] ??= {
      ref: (row) => {
        rows.current[place] = row
      },
    }
    return refs.current[place]
  }
}
