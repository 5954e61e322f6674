import type { Permission } from '@zelmora/project-schema'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { PlayedDatabase } from '../../../test-support/played-database.ts'
import { temporaryFolder } from '../../../test-support/temporary-folder.ts'
import { element, screen, testProject } from '../../../test-support/test-project.ts'
import type { AuditEntry } from '../../audit/audit-log.ts'
import { systemClock } from '../../base/clock.ts'
import { DbCallError } from '../../base/errors.ts'
import { DatabaseManager } from '../../project-databases/database-manager.ts'
import { RenderedElements } from '../../screens/rendered-elements.ts'
import type { Session } from '../../sessions/session.ts'
import { databaseMethods } from './databases.ts'

/**
 * Both name the same query, but just the first has 'query' as its row source. The second is
 * therefore refused as an element that shows no database query.
 */
const tables = [
  element('orders', 'core.table', { props: { rowSource: 'query', query: 'orders' } }),
  element('tags', 'core.table', { props: { query: 'orders' } }),
]

const plant = {
  id: 'plant',
  name: 'Plant',
  kind: 'sqlite',
  params: { file: 'plant.db' },
  access: 'readwrite',
}
/**
 * The two screens hold the same elements and differ in their area, so whether rows are shown
 * depends on the area alone.
 */
const project = testProject({
  screens: [screen('mine', tables, { area: 'Line 1' }), screen('theirs', tables, { area: 'Line 2' })],
  databases: [plant, { ...plant, id: 'off', name: 'Off', enabled: false }],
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
let database: PlayedDatabase
let call: (
  method: keyof ReturnType<typeof databaseMethods>,
  params?: object,
  perms?: Permission[],
) => Promise<unknown>

beforeEach(() => {
  rows = []
  const databases = new DatabaseManager({
    clock: systemClock,
    dataDir: temporaryFolder(),
    station: '',
    hostPath: () => '',
    log: () => {},
    event: () => {},
    secret: () => undefined,
    tag: () => undefined,
    setErrorTag: () => {},
    audit: () => {},
    // Keeps hold of the played database, so that tests can set its answers through rows and read
    // from told what the manager asked of it.
    makeProcess(config) {
      database = new PlayedDatabase(config)
      return database
    },
  })
  databases.configure(project)
  // The manager is started anew for each test, so it has to be stopped even when a test fails.
  onTestFinished(() => databases.stop())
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
  // Being async, it turns an error that a method throws at once into a rejection, which the tests
  // expect. The permission of the method is not checked on this way, which is why 'view' is enough
  // here even for a restart.
  call = async (method, params = {}, perms = ['view']) => {
    const session = { perms: new Set(perms), areas: new Set(['Line 1']) } as unknown as Session
    return methods[method].run(session, params as Record<string, unknown>)
  }
})

test('a query table shows its rows only where its screen may be seen', async () => {
  const at = (screenId: string, elementId: string) => call('db.tableRows', { screenId, elementId })
  const unknown = { code: 'not_found', message: 'Unknown screen' }
  // A screen of another area gives the same error as one that does not exist, so the caller does
  // not learn that it is there.
  await expect(at('theirs', 'orders')).rejects.toMatchObject(unknown)
  await expect(at('none', 'orders')).rejects.toMatchObject(unknown)
  await expect(at('mine', 'tags')).rejects.toMatchObject({ message: 'This element shows no database query' })
  database.rows = () => [[1]]
  expect(await at('mine', 'orders')).toMatchObject({ status: 'ok', rows: [[1]], refreshMs: 5000 })
})

test.each([
  ['databases.restart', { databaseId: 'off' }, 'disabled'],
  ['databases.restart', {}, 'not_found'],
  ['databases.runQuery', { queryId: 'orders' }, 'timeout'],
  ['databases.runQuery', { queryId: 'none' }, 'not_found'],
  ['databases.discardQueue', { loggerId: 'log' }, 'not_found'],
  ['databases.discardQueue', { loggerId: 'none' }, 'not_found'],
] as const)('%s %o fails with its code and leaves no record', async (method, params, code) => {
  // Of these cases, just the query 'orders' gets as far as asking the database. The others fail
  // earlier with a code of their own, which shows that this error did not replace it.
  database.rows = () => {
    throw new DbCallError('timeout', 'late')
  }
  await expect(call(method, params)).rejects.toMatchObject({ name: 'Error', code })
  expect(rows).toEqual([])
})

test('a restart is recorded', async () => {
  expect(await call('databases.restart', { databaseId: 'plant' })).toBe(true)
  // The first start comes from configure in the setup. The restart adds the stop and the second
  // start, on the same object.
  expect(database.told).toEqual(['start', 'stop', 'start'])
  expect(rows).toMatchObject([{ user: 'eva', action: 'database.restart', target: 'plant' }])
})
