/*
 * Shows that a table on a screen follows the tag that its query takes as a parameter. The host
 * program for databases is built once before the test, given to the engine by its path, and
 * deleted at the end.
 */
import { rmSync } from 'node:fs'
import { buildHost, element, memoryTag, screen } from '@zelmora/engine/test-support'
import { afterAll, beforeAll, test } from 'vitest'
import { openWindow } from '../../test-support/open-window.ts'

let dbHostPath: string
beforeAll(async () => {
  dbHostPath = await buildHost('db-host')
})
afterAll(() => rmSync(dbHostPath))

test('a query table follows the order that is chosen, however seldom its query runs', async () => {
  const { page, engine } = await openWindow(
    {
      id: 'plant',
      name: 'Plant',
      tags: [memoryTag('Order')],
      settings: { startScreen: 'orders', anonymousRole: 'viewer' },
      databases: [
        { id: 'plant', name: 'Plant', kind: 'sqlite', access: 'readwrite', params: { file: 'a.db' } },
      ],
      dbQueries: [
        {
          ...{ id: 'parts', name: 'Parts', databaseId: 'plant', refreshMs: 3_600_000 },
          sql: "SELECT 'part of order ' || :order AS part",
          params: [{ name: 'order', tag: 'Order' }],
        },
      ],
      screens: [
        screen('orders', [
          element('parts', 'core.table', { w: 400, h: 300, props: { rowSource: 'query', query: 'parts' } }),
        ]),
      ],
    },
    { engineOptions: { dbHostPath } },
  )
  // The query repeats by itself only after 3 600 000 ms, an hour, so the change of the tag has to
  // bring the new row. Each order has its own text, so an old row cannot end the wait.
  for (const order of [1, 2, 3]) {
    engine.parts.tags.set('Order', { v: order, q: 'good', ts: Date.now() })
    await page.getByRole('cell', { name: `part of order ${order}` }).waitFor()
  }
})
