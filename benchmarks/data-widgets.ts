/*
 * Times the sorting of table rows and the alignment of trend pens, each against a bare loop or
 * sort over the same amount of data. The inputs are computed and not random, so that runs can be
 * compared.
 */
import { sortedPositions } from '@zelmora/widgets/table-order'
import { alignCourses } from '@zelmora/widgets/trend-data'
import { compareTimes } from './measure.ts'

/** What the window computes for its largest table and for a full trend. */
const ROWS = 10_000
const PENS = 8
const TIMES = 20_000

/**
 * 7919 has no factor in common with 10,000, so the names are shuffled without duplicates: rows 1
 * and 2 get 7919 and 5838.
 */
const names = Array.from({ length: ROWS }, (_, row) => `Pump${(row * 7919) % ROWS}.Speed`)
const collator = new Intl.Collator(undefined, { numeric: true })
compareTimes(
  'sorting 10,000 table rows by name against sorting the bare names',
  () => sortedPositions(names, false),
  () => [...names].sort(collator.compare),
)

/**
 * The 10,000 rows share 1,000 values, so each occurs ten times and the sort has to deal with ties.
 */
const numbers = names.map((_, row) => (row * 7919) % 1000)
compareTimes(
  'sorting 10,000 table rows by value against sorting the bare numbers',
  () => sortedPositions(numbers, false),
  () => [...numbers].sort((a, b) => a - b),
)

/** Each pen has values at other times. */
const courses = Array.from({ length: PENS }, (_, pen) => ({
  times: Array.from({ length: TIMES / PENS }, (_, point) => 1e12 + (point * PENS + pen) * 100),
  values: Array.from({ length: TIMES / PENS }, (_, point) => Math.sin(point / 50 + pen)),
}))
// The pens have 2,500 points each and never share a time, so 20,000 common times result.
compareTimes(
  'bringing 8 pens to 20,000 common times against copying as many numbers',
  () => alignCourses(courses, true),
  () => {
    const lines = courses.map((): (number | null)[] => [])
    for (let time = 0; time < TIMES; time++) {
      for (let pen = 0; pen < PENS; pen++) {
        // Repeats each point eight times to reach 160,000 numbers, as many as the aligned pens
        // have.
        lines[pen]!.push(courses[pen]!.values[Math.floor(time / PENS)]!)
      }
    }
    return lines
  },
)
