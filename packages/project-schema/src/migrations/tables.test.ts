/*
 * Checks that this step adds a search setting of false only where a table has none; a stored null
 * counts as a setting and stays.
 */
import { expect, test } from 'vitest'
import { convert } from '../../test-support/migration-steps.ts'
import { migrate28to29 } from './tables.ts'

test('a stored table shows no search field unless it said so', () => {
  const table = (props?: object) => ({ type: 'core.table', ...(props && { props }) })
  expect(
    convert(migrate28to29, table(), table({ rows: 5 }), table({ search: true }), table({ search: null })),
  ).toEqual([
    table({ search: false }),
    table({ rows: 5, search: false }),
    table({ search: true }),
    table({ search: null }),
  ])
})
