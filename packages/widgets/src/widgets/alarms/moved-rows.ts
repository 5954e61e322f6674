import { noteSwap } from '@zelmora/ui'
import { useLayoutEffect, useRef } from 'react'

export interface RowRef {
  ref(row: HTMLElement | null): void
}

/**
 * For a list that changes by itself: a press that was meant for one row must not reach another that has come to its
 * place. Answers what the row at a place needs for that. With another height, all rows below the first have moved.
 */
export function useMovedRows(keys: readonly string[], rowHeight?: number) {
  const known = useRef({ keys, rowHeight })
  const rows = useRef<(HTMLElement | null)[]>([])
  // The same ones each time, since a row that gets new ones is drawn again.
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
