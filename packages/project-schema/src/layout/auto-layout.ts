import { roundHalfUp } from '@zelmora/basics'
import type { AutoLayout, Element } from '../records/elements.ts'
import { mapList } from '../records/keep-identity.ts'
import type { Sides4 } from '../records/paint-and-text-style.ts'
import { type Box, clampSize, type Size, sides4 } from './box.ts'
import { resizeElement } from './constraints.ts'

/** The keys of one axis in boxes and in `sizing`. */
const HORIZONTAL = { size: 'w', sizing: 'h', min: 'minW', max: 'maxW' } as const
const VERTICAL = { size: 'h', sizing: 'v', min: 'minH', max: 'maxH' } as const
type Axis = typeof HORIZONTAL | typeof VERTICAL

/**
 * Sums of fractional sizes have rounding errors this small. They must neither break a line that fits nor cost a pixel.
 */
const SIZE_TOLERANCE = 1e-6

/** A row or a column with its paddings, as seen along the children (main) and across them (cross). */
function directionOf(layout: Partial<AutoLayout>) {
  const [top, right, bottom, left] = layoutPadding(layout)
  return layout.mode === 'column'
    ? {
        main: VERTICAL,
        cross: HORIZONTAL,
        mainStart: top,
        mainEnd: bottom,
        crossStart: left,
        crossEnd: right,
      }
    : {
        main: HORIZONTAL,
        cross: VERTICAL,
        mainStart: left,
        mainEnd: right,
        crossStart: top,
        crossEnd: bottom,
      }
}

/** The inner space at the top, right, bottom and left. */
function layoutPadding(layout: Partial<AutoLayout>): Sides4 {
  return layout.paddingSides ?? sides4(layout.padding)
}

/** The children in the boxes that the layout gives them, in their own order; hidden ones take no place. */
export function autoLayout(
  children: Element[],
  layout: Partial<AutoLayout>,
  width: number,
  height: number,
): Element[] {
  const placed = children.filter((child) => !child.hidden)
  if (layout.reverse) placed.reverse()
  const container = { w: width, h: height }
  const boxes =
    layout.mode === 'grid' ? gridBoxes(placed, layout, container) : lineBoxes(placed, layout, container)
  if (layout.reverse) boxes.reverse()
  let next = 0
  return mapList(children, (child) => {
    if (child.hidden) return child
    const { x, y, w, h } = boxes[next++]!
    return resizeElement(child, {
      x: roundHalfUp(x),
      y: roundHalfUp(y),
      w: Math.max(1, roundHalfUp(w)),
      h: Math.max(1, roundHalfUp(h)),
    })
  })
}

function gridBoxes(children: Element[], layout: Partial<AutoLayout>, container: Size): Box[] {
  const [top, right, , left] = layoutPadding(layout)
  const { gap = 0 } = layout
  const columns = gridColumns(layout)
  const width = Math.max(1, (container.w - left - right - gap * (columns - 1)) / columns)
  const boxes: Box[] = []
  let rowTop = top
  for (const row of gridRows(children, columns)) {
    const rowHeight = largest(row.map((child) => child.h))
    row.forEach((child, column) => {
      const height = isStretched(child, layout, VERTICAL) ? rowHeight : child.h
      const y = rowTop + spaceBefore(layout.align, rowHeight - height)
      boxes.push({ x: left + column * (width + gap), y, w: width, h: height })
    })
    rowTop += rowHeight + (layout.rowGap ?? gap)
  }
  return boxes
}

function gridColumns(layout: Partial<AutoLayout>): number {
  return Math.max(1, layout.columns ?? 2)
}

function gridRows(children: Element[], columns: number): Element[][] {
  const rows: Element[][] = []
  for (let first = 0; first < children.length; first += columns) {
    rows.push(children.slice(first, first + columns))
  }
  return rows
}

function lineBoxes(children: Element[], layout: Partial<AutoLayout>, container: Size): Box[] {
  const { main, cross, mainStart, mainEnd, crossStart, crossEnd } = directionOf(layout)
  const { gap = 0 } = layout
  const available = container[main.size] - mainStart - mainEnd
  const availableAcross = container[cross.size] - crossStart - crossEnd
  const lines = layout.wrap
    ? brokenLines(itemsOf(children, main), available, gap)
    : [itemsWithShare(children, main, shareOfRest(children, main, available, gap))]

  const boxes: Box[] = []
  let lineStart = crossStart
  for (const line of lines) {
    const lineSize = lines.length === 1 ? availableAcross : largestAcross(line, cross)
    const free = available - lengthOf(line, gap)
    let position = mainStart + spaceBefore(layout.justify, free)
    const spread =
      layout.justify === 'space-between' && line.length > 1 ? Math.max(0, free) / (line.length - 1) : 0
    for (const { child, size } of line) {
      const across = isStretched(child, layout, cross)
        ? boundedSize(lineSize, child, cross)
        : child[cross.size]
      const offset = lineStart + spaceBefore(layout.align, lineSize - across)
      boxes.push(
        main === HORIZONTAL
          ? { x: position, y: offset, w: size, h: across }
          : { x: offset, y: position, w: across, h: size },
      )
      position += size + gap + spread
    }
    lineStart += lineSize + (layout.rowGap ?? gap)
  }
  return boxes
}

/** A child with its size along the line. */
interface Item {
  child: Element
  size: number
}

function itemsOf(children: Element[], main: Axis): Item[] {
  return children.map((child) => ({ child, size: child[main.size] }))
}

/** Like `itemsOf`, but children that fill the line take an equal share, each within its own bounds. */
function itemsWithShare(children: Element[], main: Axis, share: number): Item[] {
  return children.map((child) => ({
    child,
    size: fills(child, main) ? boundedSize(share, child, main) : child[main.size],
  }))
}

/** The share of each child that fills: what the other children and the gaps leave. */
function shareOfRest(children: Element[], main: Axis, available: number, gap: number): number {
  const fixed = children.filter((child) => !fills(child, main)).map((child) => child[main.size])
  const rest = available - sum(fixed) - gap * (children.length - 1)
  return Math.max(1, rest / (children.length - fixed.length))
}

/**
 * A share for each child that fills, by which all of them keep the room that they take now and none gets smaller than
 * its minimum.
 */
function shareOfContent(children: Element[], main: Axis): number {
  const filling = children.filter((child) => fills(child, main))
  const average = sum(filling.map((child) => child[main.size])) / filling.length
  return Math.max(average, largest(filling.map((child) => child.sizing?.[main.min] ?? 1)))
}

function fills(child: Element, axis: Axis): boolean {
  return child.sizing?.[axis.sizing] === 'fill'
}

function isStretched(child: Element, layout: Partial<AutoLayout>, cross: Axis): boolean {
  return layout.align === 'stretch' || fills(child, cross)
}

function boundedSize(size: number, child: Element, axis: Axis): number {
  return clampSize(size, child.sizing?.[axis.min], child.sizing?.[axis.max])
}

function brokenLines(items: Item[], available: number, gap: number): Item[][] {
  const lines: Item[][] = []
  let line: Item[] = []
  let position = 0
  for (const item of items) {
    if (line.length > 0 && position + item.size > available + SIZE_TOLERANCE) {
      lines.push(line)
      line = []
      position = 0
    }
    line.push(item)
    position += item.size + gap
  }
  lines.push(line)
  return lines
}

/** The container's size on the axis that does not follow its content. */
interface FixedSize {
  w?: number | undefined
  h?: number | undefined
}

/**
 * The size in which `autoLayout` places the visible children without overflow. Wrapping lines break at the
 * `fixed` size.
 */
export function autoLayoutContentSize(
  children: Element[],
  layout: Partial<AutoLayout>,
  fixed: FixedSize = {},
): Size {
  const visible = children.filter((child) => !child.hidden)
  if (layout.reverse) visible.reverse()
  return layout.mode === 'grid' ? gridContentSize(visible, layout) : lineContentSize(visible, layout, fixed)
}

function gridContentSize(children: Element[], layout: Partial<AutoLayout>): Size {
  const [top, right, bottom, left] = layoutPadding(layout)
  const { gap = 0 } = layout
  const columns = gridColumns(layout)
  const rowHeights = gridRows(children, columns).map((row) => largest(row.map((child) => child.h)))
  return {
    w: wholeSize(left + right + columns * largest(children.map((child) => child.w)) + gap * (columns - 1)),
    h: wholeSize(top + bottom + stackedSize(rowHeights, layout.rowGap ?? gap)),
  }
}

function lineContentSize(children: Element[], layout: Partial<AutoLayout>, fixed: FixedSize): Size {
  const { main, cross, mainStart, mainEnd, crossStart, crossEnd } = directionOf(layout)
  const { gap = 0 } = layout
  const available = (fixed[main.size] ?? Number.POSITIVE_INFINITY) - mainStart - mainEnd
  const lines = layout.wrap
    ? brokenLines(itemsOf(children, main), available, gap)
    : [itemsWithShare(children, main, shareOfContent(children, main))]
  const along = largest(lines.map((line) => lengthOf(line, gap)))
  const across = lines.map((line) =>
    Math.max(largestAcross(line, cross), largestMinimum(line, layout, cross)),
  )
  const mainSize = wholeSize(mainStart + mainEnd + along)
  const crossSize = wholeSize(crossStart + crossEnd + stackedSize(across, layout.rowGap ?? gap))
  return main === HORIZONTAL ? { w: mainSize, h: crossSize } : { w: crossSize, h: mainSize }
}

/**
 * The size in whole pixels, rounded up: in a smaller one the children would overflow, and a wrapping line would break.
 */
function wholeSize(size: number): number {
  return Math.ceil(size - SIZE_TOLERANCE)
}

/** How much of the free space lies before what is placed; it is negative where that is too large. */
function spaceBefore(
  placement: AutoLayout['align'] | AutoLayout['justify'] | undefined,
  free: number,
): number {
  if (placement === 'center') return free / 2
  return placement === 'end' ? free : 0
}

function lengthOf(line: Item[], gap: number): number {
  return stackedSize(
    line.map((item) => item.size),
    gap,
  )
}

function largestAcross(line: Item[], cross: Axis): number {
  return largest(line.map((item) => item.child[cross.size]))
}

/** The largest minimum in a line, since stretching never makes a child smaller than its minimum. */
function largestMinimum(line: Item[], layout: Partial<AutoLayout>, cross: Axis): number {
  const stretched = line.filter(({ child }) => isStretched(child, layout, cross))
  return largest(stretched.map(({ child }) => child.sizing?.[cross.min] ?? 1))
}

/** Sizes one after the other, with a gap between neighbours. */
function stackedSize(sizes: number[], gap: number): number {
  return sum(sizes) + gap * Math.max(0, sizes.length - 1)
}

function sum(sizes: number[]): number {
  return sizes.reduce((total, size) => total + size, 0)
}

function largest(sizes: number[]): number {
  return sizes.reduce((most, size) => Math.max(most, size), 0)
}
