/*
 * Runs sample children through `autoLayout` and `autoLayoutContentSize` and compares whole boxes
 * and sizes. The first table checks placement inside a container of given size; the later tests go
 * the other way and derive the container from its content. The last test joins both directions:
 * the size computed from the children is fed back into the placement, which must then stay inside
 * it. Children all share one id, so results are matched by their position in the list.
 */
import { expect, test } from 'vitest'
import { type AutoLayout, Element } from '../records/elements.ts'
import { autoLayout, autoLayoutContentSize } from './auto-layout.ts'

/**
 * `more` is spread last, so it can add `sizing` or `hidden` and can also override the defaults
 * before it.
 */
const child = (w: number, h: number, more: object = {}) =>
  Element.parse({ id: 'child', type: 'core.lamp', x: 0, y: 0, w, h, ...more })
const boxes = (elements: Element[]) => elements.map(({ x, y, w, h }) => [x, y, w, h])
const square = child(100, 100)

interface Case {
  does: string
  layout: Partial<AutoLayout>
  /**
   * Outer width and height of the container; paddings are taken off inside the layout.
   */
  size: [number, number]
  children: Element[]
  /**
   * One `[x, y, w, h]` per child in list order. A hidden child needs a row too, holding its
   * unchanged box.
   */
  expected: number[][]
}

/**
 * In the first case the filling child gets 500 - 20 (paddings) - 200 (squares) - 20 (gaps) = 260.
 * In the case justified to the end, 200 of children in 100 of room leave -100 free, so the first
 * starts at 10 - 100 = -90.
 */
const cases: Case[] = [
  {
    does: 'gives what is left to the child that fills',
    layout: { gap: 10, padding: 10 },
    size: [500, 120],
    children: [square, child(100, 100, { sizing: { h: 'fill' } }), square],
    expected: [
      [10, 10, 100, 100],
      [120, 10, 260, 100],
      [390, 10, 100, 100],
    ],
  },
  {
    does: 'spreads the free space between children',
    layout: { justify: 'space-between' },
    size: [400, 100],
    children: [square, square],
    expected: [
      [0, 0, 100, 100],
      [300, 0, 100, 100],
    ],
  },
  {
    does: 'starts left of the padding when children justified to the end are too wide',
    layout: { justify: 'end', padding: 10 },
    size: [120, 120],
    children: [square, square],
    expected: [
      [-90, 10, 100, 100],
      [10, 10, 100, 100],
    ],
  },
  {
    does: 'breaks lines, each as high as its tallest child',
    layout: { wrap: true, gap: 10, rowGap: 5, align: 'end' },
    size: [250, 400],
    children: [child(100, 20), child(100, 50), square],
    expected: [
      [0, 30, 100, 20],
      [110, 0, 100, 50],
      [0, 55, 100, 100],
    ],
  },
  {
    does: 'centres a single line in the whole height and stretches up to a maximum',
    layout: { align: 'center' },
    size: [200, 300],
    children: [square, child(50, 20, { sizing: { v: 'fill', maxH: 200 } })],
    expected: [
      [0, 100, 100, 100],
      [100, 50, 50, 200],
    ],
  },
  {
    does: 'places a column in reverse and keeps the order of the list',
    layout: { mode: 'column', reverse: true, paddingSides: [1, 2, 3, 4] },
    size: [100, 300],
    children: [child(10, 10), child(10, 20, { hidden: true }), child(10, 30)],
    expected: [
      [4, 31, 10, 10],
      [0, 0, 10, 20],
      [4, 1, 10, 30],
    ],
  },
  {
    does: 'gives every child of a grid the width of its column',
    layout: { mode: 'grid', columns: 3, gap: 10, align: 'center' },
    size: [320, 300],
    children: [child(5, 10), child(500, 30), square, child(5, 40)],
    expected: [
      [0, 45, 100, 10],
      [110, 35, 100, 30],
      [220, 0, 100, 100],
      [0, 110, 100, 40],
    ],
  },
]

test.each(cases)('an auto layout $does', ({ layout, size, children, expected }) => {
  expect(boxes(autoLayout(children, layout, ...size))).toEqual(expected)
})

/**
 * The sizes belong to the three children built in the test that uses this table. First row: 100.4
 * + 60 + 40, two gaps of 10 and two paddings of 5 make 230.4, rounded up to 231.
 */
const contents: { layout: Partial<AutoLayout>; fixed?: { w: number }; size: { w: number; h: number } }[] = [
  { layout: { gap: 10, padding: 5 }, size: { w: 231, h: 70 } },
  { layout: { mode: 'column', gap: 10 }, size: { w: 101, h: 140 } },
  { layout: { mode: 'grid', columns: 2, gap: 10 }, size: { w: 211, h: 90 } },
  { layout: { wrap: true, gap: 10 }, fixed: { w: 190 }, size: { w: 171, h: 90 } },
]

test.each<Partial<AutoLayout>>([{ wrap: true }, { mode: 'grid', columns: 2 }])(
  'a reversed container with %j is as high as its rows from the last child on',
  (layout) => {
    // Reversed, the rows are 10 and 50 high children, then the other 50: 50 + 50 = 100. Grouped in
    // list order they would give 50 + 10 = 60.
    const children = [child(50, 50), child(50, 50), child(50, 10)]
    expect(autoLayoutContentSize(children, { ...layout, reverse: true }, { w: 100 })).toEqual({
      w: 100,
      h: 100,
    })
  },
)

test('rounding errors of scaled children do not widen their container', () => {
  // The width of the child is 110.00000000000001.
  expect(autoLayoutContentSize([child(100 * 1.1, 40)], {})).toEqual({ w: 110, h: 40 })
})

test.each(contents)(
  'a container with $layout that takes the size of its content holds it',
  ({ layout, fixed, size }) => {
    const children = [child(100.4, 40), child(60, 60), child(40, 20, { sizing: { h: 'fill' } })]
    expect(autoLayoutContentSize(children, layout, fixed)).toEqual(size)
    // The wrapping case is placed at its fixed 190, where its lines were broken, not at the 171
    // its content takes.
    const width = fixed?.w ?? size.w
    for (const { x, y, w, h } of autoLayout(children, layout, width, size.h)) {
      // Position and size are both rounded to whole pixels.
      expect(x + w).toBeLessThanOrEqual(width + 1)
      expect(y + h).toBeLessThanOrEqual(size.h + 1)
    }
  },
)
