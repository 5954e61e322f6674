/*
 * Compares scripts before and after the rewriting, with the short watcher names W and R so that
 * the inserted text stands out. The numbers in the results are lines of the script.
 */
import { expect, test } from 'vitest'
import { watchDropped } from './dropped-values.ts'

const watch = (code: string) => watchDropped(code, { value: 'W', results: 'R' })

// An undefined result means that the script must come back unchanged.
test.each([
  ['save()', 'W((save()), 1)'],
  ["'use strict'; n++; x = save(); const y = save()", undefined],
  ['\nok && save(), more?.()\nvoid save()', '\nW((ok && save(), more?.()), 2)\nvoid W((save()), 3)'],
  ['n++\n(async () => { save() })()', 'n++\nW(((async () => { W((save()), 2) })()), 2)'],
  [
    'rows.forEach((row) => save(row)); rows.forEach((row) => { n += row })',
    'W((rows.forEach(R(((row) => save(row)), 1))), 1); W((rows.forEach((row) => { n += row })), 1)',
  ],
  [
    'rows.forEach(async function (row) { await 1 }) // end',
    'W((rows.forEach(R((async function (row) { await 1 }), 1))), 1) // end',
  ],
  ['save(', 'save('],
])('%s', (code, watched = code) => {
  expect(watch(code)).toBe(watched)
})
