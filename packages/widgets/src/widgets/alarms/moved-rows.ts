import { type SyntheticEvent, useLayoutEffect, useRef } from 'react'

/** As long as a press may still be meant for the row that stood there before. */
const MOVED_MS = 500

/**
 * For a list that changes by itself: a row that has just come to its place takes no press there. Answers, by its place,
 * what each row needs for that. With another height, all rows below the first have moved.
 */
export function useMovedRows(keys: readonly string[], rowHeight?: number) {
  const known = useRef({ keys, rowHeight })
  const movedAt = useRef<number[]>([])
  const isRefused = useRef(false)
  useLayoutEffect(() => {
    const before = known.current
    known.current = { keys, rowHeight }
    movedAt.current = keys.map((key, place) => {
      const isOther = place < before.keys.length && before.keys[place] !== key
      const isMoved = isOther || (place > 0 && before.rowHeight !== rowHeight)
      return isMoved ? performance.now() : (movedAt.current[place] ?? Number.NEGATIVE_INFINITY)
    })
  }, [keys, rowHeight])

  const refuse = (event: SyntheticEvent<HTMLElement, MouseEvent>) => {
    // Keys act on what has the focus, which moves with its row.
    if (isRefused.current && event.nativeEvent.detail > 0) event.stopPropagation()
  }
  return (place: number) => ({
    onPointerDownCapture: () => {
      isRefused.current = performance.now() - movedAt.current[place]! < MOVED_MS
    },
    onClickCapture: refuse,
    onDoubleClickCapture: refuse,
  })
}
