import { useLayoutEffect, useRef, useState } from 'react'

/** Draws only the rows in view. In long tables and lists, thousands of rows would hold up the window at each change. */

/** A box that scrolls, in pixels. */
interface ScrollView {
  top: number
  height: number
  /** The value of "--row-height" in the box. A list that calculates its row height puts that here. */
  rowHeight: number
}

/** So many pixels are drawn beyond each edge, so that scrolling finds rows there. */
const SPARE = 280
/** Scrolling by less than this draws nothing anew. */
const STEP = 100

/** The rows to be drawn: the first one, and the one after the last. */
export function rowsInView(count: number, { top, height, rowHeight }: ScrollView) {
  const within = (row: number) => Math.min(Math.max(0, row), count)
  return {
    start: within(Math.floor((top - SPARE) / rowHeight)),
    end: within(Math.ceil((top + STEP + height + SPARE) / rowHeight)),
  }
}

/** Follows how a box scrolls. `startHeight` holds until the box is measured. */
export function useScrollView(startHeight = innerHeight) {
  const box = useRef<HTMLDivElement>(null)
  const [view, setView] = useState<ScrollView>({ top: 0, height: startHeight, rowHeight: 32 })
  const look = () => {
    const { scrollTop, clientHeight } = box.current!
    const top = Math.floor(scrollTop / STEP) * STEP
    const rowHeight = Number.parseFloat(getComputedStyle(box.current!).getPropertyValue('--row-height'))
    const isSame = (now: ScrollView) =>
      now.top === top && now.height === clientHeight && Object.is(now.rowHeight, rowHeight)
    setView((now) => (isSame(now) ? now : { top, height: clientHeight, rowHeight }))
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads nothing of the properties
  useLayoutEffect(() => {
    const resized = new ResizeObserver(look)
    resized.observe(box.current!)
    return () => resized.disconnect()
  }, [])
  return { box, view, look }
}
