import type { Permission } from '@zelmora/project-schema'
import { beforeEach, expect, test } from 'vitest'
import { element, screen, testProject } from '../../../test-support/test-project.ts'
import type { AuditEntry } from '../../audit/audit-log.ts'
import { UnavailableDatabases } from '../../project-databases/unavailable-databases.ts'
import { RenderedElements } from '../../screens/rendered-elements.ts'
import type { Session } from '../../sessions/session.ts'
import { databaseMethods } from './databases.ts'

const tables = [
  element('orders', 'core.table', { props: { rowSource: 'query', query: 'orders' } }),
  element('tags', 'core.table', { props: { query: 'orders' } }),
]

const database = {
  id: 'plant',
  name: 'Plant',
  kind: 'sqlite',
  params: { file: 'plant.db' },
  access: 'readwrite',
}
const project = testProject({
  screens: [screen('mine', tables, { area: 'Line 1' }), screen('theirs', tables, { area: 'Line 2' })],
  databases: [database, { ...database, id: 'off', name: 'Off', enabled: false }],
  dbQueries: [{ id: 'orders', name: 'Orders', databaseId: 'plant', sql: 'SELECT 1' }],
  dbLoggers: [
    {
      id: 'log',
      name: 'Log',
      databaseId: 'plant',
      table: 't',
      columns: [{ column: 'at', source: 'timestamp' }],
      mode: { type: 'interval', ms: 1000 },
    },
  ],
})

let rows: AuditEntry[]
let databases: UnavailableDatabases
let call: (
  method: keyof ReturnType<typeof databaseMethods>,
  params?: object,
  perms?: Permission[],
) => Promise<unknown>

beforeEach(() => {
  rows = []
  databases = new UnavailableDatabases({ audit: (entry) => rows.push(entry) })
  databases.configure(project)
  const state = { project, site: { values: {}, issues: [] } }
  const log = { log: () => {} }
  const screens = new RenderedElements({ state, tags: { list: () => [] }, log })
  const stores = { audit: { log: (entry: AuditEntry) => rows.push(entry) } }
  const methods = databaseMethods({
    databases,
    log,
    screens,
    sessions: { sessionUser: () => 'eva' },
    state,
    stores,
  })
  call = async (method, params = {}, perms = ['view']) => {
    const session = { perms: new Set(perms), areas: new Set(['Line 1']) } as unknown as Session
    return methods[method].run(session, params as Record<string, unknown>)
  }
})

test('a query table shows its rows only where its screen may be seen', async () => {
  const at = (screenId: string, elementId: string) => call('db.tableRows', { screenId, elementId })
  const unknown = { code: 'not_found', message: 'Unknown screen' }
  await expect(at('theirs', 'orders')).rejects.toMatchObject(unknown)
  await expect(at('none', 'orders')).rejects.toMatchObject(unknown)
  await expect(at('mine', 'tags')).rejects.toMatchObject({ message: 'This element shows no database query' })
  expect(await at('mine', 'orders')).toMatchObject({
    status: 'error',
    rows: [],
    refreshMs: 5000,
    error: 'unavailable',
  })
  expect(await call('db.tableRows', { screenId: 'mine', elementId: 'orders' }, ['engineer'])).toMatchObject({
    error: expect.stringMatching(/^unavailable: Plant is not running/),
  })
})

test.each([
  ['databases.restart', { databaseId: 'plant' }, 'unavailable'],
  ['databases.restart', { databaseId: 'off' }, 'disabled'],
  ['databases.restart', {}, 'not_found'],
  ['databases.runQuery', { queryId: 'orders' }, 'unavailable'],
  ['databases.runQuery', { queryId: 'none' }, 'not_found'],
  ['databases.discardQueue', { loggerId: 'log' }, 'forbidden'],
  ['databases.discardQueue', { loggerId: 'none' }, 'not_found'],
] as const)('%s %o fails with its code and leaves no record', async (method, params, code) => {
  await expect(call(method, params)).rejects.toMatchObject({ name: 'Error', code })
  expect(rows).toEqual([])
})

test('the station says plainly that no database runs', async () => {
  expect(await call('databases.status')).toMatchObject([
    { id: 'plant', status: 'unavailable', loggers: [{ id: 'log', status: 'unavailable', queue: 0 }] },
    { id: 'off', status: 'disabled', loggers: [] },
  ])
  expect(await call('databases.test', { databaseId: 'none' })).toEqual({
    ok: false,
    code: 'not_found',
    message: 'Unknown database none',
  })
})

test('a write that a script could not make is recorded without its SQL', async () => {
  const write = { databaseId: 'plant', sql: 'DELETE FROM secret_plan', params: ['hidden'] }
  const failure = { code: 'unavailable' }
  await expect(databases.scriptCall({ fn: 'query', ...write }, 's', { cid: 'c' })).rejects.toMatchObject(
    failure,
  )
  expect(rows).toEqual([])
  await expect(databases.scriptCall({ fn: 'execute', ...write }, 's', { cid: 'c' })).rejects.toMatchObject(
    failure,
  )
  const caller = { user: 'eva', sessionId: 3, station: 'panel', rights: () => ({ error: '' }) }
  databases.scriptRefused(
    { fn: 'batch', databaseId: 'plant', statements: [write, 5] },
    's',
    { cid: 'c', caller },
    'busy',
  )
  expect(rows).toMatchObject([
    {
      user: 'system',
      action: 'db.execute',
      target: 'plant',
      newValue: { statements: 1 },
      meta: { params: 1, code: 'unavailable' },
    },
    {
      user: 'eva',
      station: 'panel',
      newValue: { statements: 2 },
      meta: { outcome: 'refused', code: 'busy', sessionId: 3 },
    },
  ])
  expect(JSON.stringify(rows)).not.toMatch(/secret_plan|hidden/)
})
