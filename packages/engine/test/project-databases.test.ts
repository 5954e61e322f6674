/*
 * Runs a DatabaseManager with real host processes against a SQLite file and against Postgres and
 * MySQL servers, and checks that rows, recipes, queries and script calls survive faults.
 * startDatabases builds the manager around a hand-moved clock and a replaceable set of tag values;
 * its log function changes the values and reports the change, and the manager queues a row from
 * them. The server tests add connect, which waits for the connection and clears the log table, and
 * delivered, which moves the clock until the rows have arrived. Tests of one kind share a server,
 * so tables and views left behind reach the next test.
 */
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  type DatabaseServer,
  hasMariadb,
  linkTo,
  postgresPrograms,
  startMariadb,
  startPostgres,
} from '@zelmora/basics/test-support'
import type { DbCell } from '@zelmora/plugin-api'
import type { SqlValue } from '@zelmora/project-schema'
import Database from 'better-sqlite3'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { AuditLog } from '../src/audit/audit-log.ts'
import { DatabaseManager } from '../src/project-databases/database-manager.ts'
import { DbProc } from '../src/project-databases/database-process.ts'
import { DatabaseRecipes } from '../src/recipes/database-recipes.ts'
import { Recipes } from '../src/recipes/station-recipes.ts'
import { eventually } from '../test-support/eventually.ts'
import { buildHost } from '../test-support/host-scripts.ts'
import { openMemoryDb } from '../test-support/memory-db.ts'
import { playedProcess } from '../test-support/played-process.ts'
import { temporaryFolder } from '../test-support/temporary-folder.ts'
import { TestClock } from '../test-support/test-clock.ts'
import { element, engineer, memoryTag, packageOf, screen, testProject } from '../test-support/test-project.ts'
import { startTestStation } from '../test-support/test-station.ts'

/**
 * Unset until beforeAll has run, so startDatabases hands it on through a function and the tests
 * read it only in their bodies.
 */
let hostScript: string
beforeAll(async () => {
  hostScript = await buildHost('db-host')
})
afterAll(() => rmSync(hostScript))

/**
 * The script in the screen test spells this name out inside its SQL text, so a new name has to be
 * changed there too.
 */
const table = 'log'
/**
 * The given fields are spread last, so a test can replace a default such as queryTimeoutMs or add
 * a limit such as poolMax.
 */
const project = (database: object) =>
  testProject({
    tags: [memoryTag('Level'), memoryTag('Text', { dataType: 'string' })],
    databases: [{ id: 'plant', name: 'Plant', access: 'readwrite', queryTimeoutMs: 30_000, ...database }],
    dbLoggers: [
      {
        id: 'log',
        name: 'Log',
        databaseId: 'plant',
        table,
        columns: [
          { column: 'at', source: 'timestamp' },
          { column: 'level', source: 'value', tag: 'Level' },
          { column: 'name', source: 'value', tag: 'Text' },
        ],
        mode: { type: 'onChange', tags: ['Level'], minIntervalMs: 0 },
      },
    ],
    dbQueries: [
      {
        id: 'above',
        name: 'Above',
        databaseId: 'plant',
        sql: `SELECT level FROM ${table} WHERE level > :level ORDER BY level`,
        params: [{ name: 'level', tag: 'Level' }],
      },
    ],
    recipeTypes: [
      {
        id: 'mix',
        name: 'Mix',
        fields: [{ id: 'f', tag: 'Level', label: 'Level' }],
        store: { databaseId: 'plant', table: 'mixes', nameColumn: 'name', columns: { f: 'level' } },
      },
      {
        id: 'wash',
        name: 'Wash',
        fields: [{ id: 'f', tag: 'Level', label: 'Level' }],
        store: { databaseId: 'plant', table: 'washes', nameColumn: 'name', columns: { f: 'level' } },
      },
    ],
  })

/** A station's databases, with processes of their own and a clock that the test moves. */
function startDatabases(database: object) {
  const clock = new TestClock()
  const dataDir = temporaryFolder()
  const events: string[] = []
  const processes: DbProc[] = []
  let values = new Map<string, DbCell>()
  const manager = new DatabaseManager({
    clock,
    dataDir,
    station: 'Line 1',
    hostPath: () => hostScript,
    log: (_level, message) => events.push(message),
    event: (_level, message) => events.push(message),
    secret: () => (database as { password?: string }).password,
    // A name that has no value yet reads as null with good quality, so a row can be built before
    // Text was ever set.
    tag: (name) => ({ v: values.get(name) ?? null, q: 'good', ts: 1 }),
    setErrorTag: () => {},
    audit: () => {},
    // Real processes are made, and kept in a list only so that kill can reach the first one.
    makeProcess(...given) {
      const made = new DbProc(...given)
      processes.push(made)
      return made
    },
  })
  // Registered before configure, so the manager is stopped even if configuring or a later step
  // throws.
  onTestFinished(() => manager.stop())
  const document = project(database)
  manager.configure(document)
  return {
    clock,
    dataDir,
    document,
    events,
    manager,
    kill: () => processes[0]!.kill(),
    // The map is replaced before the change is reported, because the manager reads the row's
    // columns back through tag. Only Level is reported, being the one tag that triggers the
    // logger; Text just travels along as the name column.
    log(level: number, name: string | null = null) {
      values = new Map<string, DbCell>([
        ['Level', level],
        ['Text', name],
      ])
      manager.onTagChange('Level', { v: level, q: 'good', ts: 1 })
    },
    logger: () => manager.states()[0]!.loggers[0]!,
    connected: () =>
      eventually(() => {
        // Time moves only during a backoff, which lets the pause before the next attempt run out
        // without hurrying an attempt that is under way.
        if (manager.statusOf('plant') === 'backoff') clock.pass(1000)
        expect(manager.statusOf('plant')).toBe('connected')
      }),
    // Number evens out drivers that return counts or decimals as strings. It also turns null into
    // 0 and text into NaN, so this helper suits numeric columns only.
    rows: async (sql: string, values: SqlValue[] = []) =>
      (await manager.query('plant', sql, values)).rows.map((row) => row.map(Number)),
  }
}
type Databases = ReturnType<typeof startDatabases>

/**
 * Each call has its own in-memory recipe store, so several calls on one manager act like several
 * stations that share a database. The SQLite settings here serve only to get the recipe types out
 * of project; the rows go wherever the given manager points.
 */
function recipesIn(manager: DatabaseManager, audit = new AuditLog(openMemoryDb())): DatabaseRecipes {
  const station = new Recipes(openMemoryDb(), audit)
  station.configure(project({ kind: 'sqlite', params: { file: 'a.db' } }).recipeTypes!)
  return new DatabaseRecipes(station, () => manager, { log: { log() {} }, stores: { audit } })
}

/**
 * Expects an empty log table and no recipes in mixes. On a server the caller creates both tables
 * first; for SQLite no test creates them.
 */
async function everythingWorks(databases: Databases): Promise<void> {
  const { log, logger, manager, rows } = databases
  for (const level of [1, 2, 3]) log(level)
  await eventually(() => expect(logger()).toMatchObject({ status: 'ok', queue: 0 }))
  expect(await rows(`SELECT level FROM ${table} ORDER BY level`)).toEqual([[1], [2], [3]])
  expect(await rows(`SELECT count(*) FROM ${table} WHERE at IS NOT NULL`)).toEqual([[3]])

  expect((await manager.runQuery('above', { level: 1 })).rows).toEqual([[2], [3]])
  const query = manager.dbQuery('above')!
  // No value is passed here, so the parameter comes from its tag: Level stands at 3 after the
  // loop, and no stored level is above 3.
  expect(await manager.tableRows(query, false)).toMatchObject({ status: 'ok', columns: ['level'], rows: [] })

  const recipes = recipesIn(manager)
  // Three saves under one name must leave one recipe with the last value, also when the second
  // save changes nothing.
  for (const level of [5, 5, 6]) await recipes.save('mix', 'A', { f: level }, 'eva')
  expect(await recipes.list('mix')).toMatchObject([{ name: 'A', values: { f: 6 } }])
  const stations = [1, 2, 3].map(() => recipesIn(manager))
  // Three stations make the same change at once and one may win. The map index gives the saves the
  // values 0, 1 and 2, so whichever lands first ends the 6 that the others expect. After the first
  // duplicate B is taken, and after the first rename A is gone. What remains is B and one of C0,
  // C1 and C2, hence two recipes.
  for (const change of [
    (station: DatabaseRecipes, f: number) => station.save('mix', 'A', { f }, 'eva', { f: 6 }),
    (station: DatabaseRecipes) => station.duplicate('mix', 'A', 'B', 'eva'),
    (station: DatabaseRecipes, number: number) => station.rename('mix', 'A', `C${number}`, 'eva'),
  ]) {
    // Two of the three calls are meant to reject, which Promise.all would turn into a failure of
    // the test.
    const outcomes = await Promise.allSettled(stations.map(change))
    expect(outcomes.filter(({ status }) => status === 'fulfilled')).toHaveLength(1)
  }
  expect(await recipes.list('mix')).toHaveLength(2)

  // The request is spread after the defaults, so a call is a query unless it names another
  // function.
  const call = (request: object) =>
    manager.scriptCall({ fn: 'query', databaseId: 'plant', ...request }, 's', { cid: 'c' })
  const sql = `UPDATE ${table} SET level = ? WHERE level = ?`
  // The levels 1, 2 and 3 become 1, 2 and 9, so one row is affected and the next query, above 5,
  // finds just the 9.
  expect(await call({ fn: 'execute', sql, params: [9, 3] })).toEqual({ rowsAffected: 1 })
  expect(await call({ sql: `SELECT level AS l FROM ${table} WHERE level > ?`, params: [5] })).toMatchObject({
    rows: [{ l: 9 }],
  })
  // The database itself is readwrite; it is the query function that must refuse a statement that
  // writes, while execute may run one.
  await expect(call({ sql: `DELETE FROM ${table}` })).rejects.toMatchObject({ code: 'read_only' })
  expect(await manager.test('plant')).toMatchObject({ ok: true })
}

test('a SQLite file is there with its tables at the first row', async () => {
  const databases = startDatabases({ kind: 'sqlite', params: { file: 'plant.db' } })
  await everythingWorks(databases)
})

test.each(['deleted', 'moved'])('a SQLite file that is %s costs no row', async (what) => {
  const { clock, dataDir, log, logger, manager, rows } = startDatabases({
    kind: 'sqlite',
    params: { file: 'plant.db' },
  })
  const levels = () => rows(`SELECT level FROM ${table} ORDER BY level`)
  // The clock moves at every look, because after the file has gone the rows may have to wait for
  // another attempt.
  const written = () =>
    eventually(() => {
      clock.pass(1000)
      expect(logger()).toMatchObject({ status: 'ok', queue: 0, lastWriteTs: expect.any(Number) })
    })
  for (const level of [1, 2]) log(level)
  // Both rows must be in the first file before it goes, or they could turn up in the new one and
  // blur which file holds what.
  await written()
  const file = join(dataDir, 'databases', 'plant.db')
  const moved = join(dataDir, 'archive.db')
  // The database is still open at this point. On POSIX systems an open handle keeps writing to a
  // moved or deleted file, so 3 and 4 would vanish from the expected place if the manager did not
  // notice the change.
  if (what === 'moved') renameSync(file, moved)
  else rmSync(file)

  for (const level of [3, 4]) log(level)
  await written()
  expect(await levels()).toEqual([[3], [4]])
  expect(manager.states()).toMatchObject([{ status: 'connected' }])
  if (what === 'deleted') return
  // The moved file must hold exactly the rows from before the move, which shows that 3 and 4 did
  // not follow it.
  const archive = new Database(moved)
  onTestFinished(() => void archive.close())
  expect(archive.prepare(`SELECT level FROM ${table}`).pluck().all()).toEqual([1, 2])
})

test('an operator sees on a screen what a logger and a script have written', async () => {
  const station = await startTestStation({ dbHostPath: hostScript })
  const { databases, dbLoggers, dbQueries, tags } = project({ kind: 'sqlite', params: { file: 'plant.db' } })
  const rowSource = { rowSource: 'query', query: 'above' }
  const double = `db.execute('plant', 'UPDATE log SET level = level * ?', [2])`
  const document = {
    tags: [...tags, memoryTag('Go')],
    screens: [screen('main', [element('rows', 'core.table', { props: rowSource })])],
    databases,
    dbLoggers,
    dbQueries: [{ ...dbQueries![0]!, params: [{ name: 'level', tag: 'Text' }] }],
    scripts: [{ id: 's', name: 's', trigger: { type: 'tagChange' as const, tags: ['Go'] }, code: double }],
  }
  const users = [engineer, { username: 'eva', roles: ['admin'] }]
  await station.engine.deployPackage(packageOf(document, users), 'cli')
  const client = station.connect('eva')
  // Text goes first because it is the threshold of the query in this document and also the name in
  // the row that the change of Level logs.
  await client.call('tags.write', { name: 'Text', value: '1' })
  await client.call('tags.write', { name: 'Level', value: 5 })
  const status = () => client.call('databases.status')
  // The row has to be stored before Go fires the script, or the UPDATE would find nothing to
  // double and report no affected row.
  await eventually(async () =>
    expect(await status()).toMatchObject([{ loggers: [{ queue: 0, lastWriteTs: expect.any(Number) }] }]),
  )
  await client.call('tags.write', { name: 'Go', value: 5 })
  // The script has also run when the project was loaded.
  const written = { newValue: '{"statements":1,"rowsAffected":1}', meta: { outcome: 'ok' } }
  await eventually(() => expect(station.audit('db.execute')[0]).toMatchObject(written))
  // The logged 5 was doubled once to 10, which is above the threshold of 1. A run at loading
  // leaves no trace here, as the row did not exist yet.
  expect(await client.call('db.tableRows', { screenId: 'main', elementId: 'rows' })).toMatchObject({
    rows: [[10]],
  })
})

const servers = [
  { kind: 'postgres', start: startPostgres, installed: postgresPrograms() !== undefined },
  { kind: 'mysql', start: startMariadb, installed: hasMariadb() },
] as const
/**
 * On CI a server counts as tried even if it is not installed, so its absence fails the run there
 * instead of passing as a skip.
 */
const tried = servers.filter(({ installed }) => installed || process.env.CI === 'true')
for (const { kind } of servers.filter((server) => !tried.includes(server))) {
  test.skip(`no ${kind} server is installed`, () => {})
}

describe.each(tried)('$kind', ({ kind, start }) => {
  let server: DatabaseServer
  beforeAll(async () => {
    server = await start()
  })
  // The server is undefined if its start failed, and the optional call keeps that first error from
  // being followed by a second one.
  afterAll(() => server?.stop())

  // The name column takes five characters on purpose: "fits" goes in, while "too long" with its
  // eight is refused. Tests use this to spoil a single row of a batch.
  const create = `CREATE TABLE ${table} (at ${kind === 'mysql' ? 'datetime(3)' : 'timestamptz'}, level integer, name varchar(5))`

  // The default port is read at the call, when the server is already running; tests pass the port
  // of a link instead to disturb the traffic. Fields other than tls become fields of the database
  // entry, not connection parameters.
  async function connect(
    port = server.connection.port,
    { tls = 'verify', ...limits }: { tls?: string; [limit: string]: unknown } = {},
  ) {
    const { host, password, ...rest } = server.connection
    const params = { ...rest, host, port, tls, caCert: server.caCert }
    const databases = startDatabases({ kind, params, password, ...limits })
    await databases.connected()
    const run = (text: string) => databases.manager.exec('plant', [{ text, values: [] }])
    // An earlier test on the same server may have left its log table, with other columns or keys.
    // Tests that need the table create it themselves afterwards.
    await run(`DROP TABLE IF EXISTS ${table}`)
    return { ...databases, run }
  }
  /** Lets the pauses between attempts pass until all rows are there. */
  async function delivered({ clock, rows }: Databases, count: number) {
    await eventually(async () => {
      clock.pass(1000)
      // Distinct levels are counted, so a row that was sent twice cannot stand in for one that is
      // lacking. The plain count is returned, and callers compare the two: 40 distinct levels in
      // 40 rows means no duplicate.
      expect(await rows(`SELECT count(DISTINCT level) FROM ${table}`)).toEqual([[count]])
    })
    const [[written]] = (await rows(`SELECT count(*) FROM ${table}`)) as [[number]]
    return written
  }

  test('loggers, queries, recipes and scripts work', async () => {
    const databases = await connect()
    await databases.run(create)
    await databases.run('CREATE TABLE mixes (name varchar(200), level double precision)')
    await everythingWorks(databases)
  })

  test('a certificate counts if its authority is trusted by the system', async () => {
    const file = join(temporaryFolder(), 'authorities.pem')
    writeFileSync(file, server.caCert)
    // No caCert is passed in this test, so the authority can only be found through this variable.
    // It is set before the manager exists, so that a process started later can inherit it.
    vi.stubEnv('SSL_CERT_FILE', file)
    onTestFinished(() => void vi.unstubAllEnvs())
    const { password, ...params } = server.connection
    const { manager } = startDatabases({ kind, params: { ...params, tls: 'verify' }, password })
    expect(await manager.test('plant')).toMatchObject({ ok: true })
  })

  test('recipes are told apart where the database does not, and their names lose what fills a column', async () => {
    const { manager, run } = await connect()
    const loose = kind === 'postgres' ? 'COLLATE loose' : 'COLLATE utf8mb4_general_ci'
    if (kind === 'postgres') {
      // Level 1 compares base letters only, and a collation that is not deterministic lets
      // equality follow it, so Postgres takes "Sud" and "Süd" for the same key.
      await run(`CREATE COLLATION loose (provider = icu, locale = 'und-u-ks-level1', deterministic = false)`)
    }
    await run('DROP TABLE IF EXISTS mixes')
    await run(`CREATE TABLE mixes (name char(20) ${loose} PRIMARY KEY, level numeric(5, 1))`)
    const recipes = recipesIn(manager)
    // The column keeps one decimal, so 12.34 is stored as 12.3. The save returns the stored value,
    // which the next save can hand back as the expected one; 12.34 would not match the row.
    const { values } = await recipes.save('mix', 'Sud', { f: 12.34 }, 'eva', null)
    expect(values).toEqual({ f: 12.3 })
    expect(await recipes.save('mix', 'Sud', { f: 50 }, 'eva', values)).toMatchObject({ name: 'Sud' })
    expect(await recipes.get('mix', 'Süd')).toBeUndefined()
    // The key column would treat this as the existing row, so the save must be refused before it
    // overwrites Sud; the list below still shows the 50.
    await expect(recipes.save('mix', 'Süd', { f: 70 }, 'eva')).rejects.toThrow('cannot tell "Süd" from "Sud"')
    expect(await recipes.list('mix')).toMatchObject([{ name: 'Sud', values: { f: 50 } }])
    // Here the clashing row is the renamed one itself, so the new spelling is allowed.
    expect(await recipes.rename('mix', 'Sud', 'Süd', 'eva')).toMatchObject({ name: 'Süd', values: { f: 50 } })
    await run('DROP TABLE mixes')
  })

  test('lines that share a table of recipes keep apart: a name with several rows is refused', async () => {
    const { manager, run } = await connect()
    await run('DROP TABLE IF EXISTS mixes')
    await run('CREATE TABLE shared (line integer, name varchar(20), level integer)')
    // A belongs to two lines and B to one, so through the view A is ambiguous while B can be used.
    await run(`INSERT INTO shared VALUES (2, 'A', 900), (1, 'A', 12), (1, 'B', 7)`)
    await run('CREATE VIEW mixes AS SELECT * FROM shared')
    const recipes = recipesIn(manager)
    const written: number[] = []
    const io = playedProcess({
      read: () => 13,
      // push returns the new length, so the write reports success and leaves its value in written.
      write: async (_tag: string, value: number) => ({ ok: written.push(value) > 0 }),
    })
    // Renaming B to A is in the list because the target name counts as well as the source. The
    // load must fail before it writes a tag, which the later check that written holds a single 13
    // also covers.
    for (const call of [
      () => recipes.load('mix', 'A', 'eva', io, 0),
      () => recipes.save('mix', 'A', { f: 13 }, 'eva'),
      () => recipes.teachIn('mix', 'A', 'eva', io),
      () => recipes.compare('mix', 'A', io),
      () => recipes.duplicate('mix', 'A', 'C', 'eva'),
      () => recipes.rename('mix', 'A', 'C', 'eva'),
      () => recipes.rename('mix', 'B', 'A', 'eva'),
      () => recipes.delete('mix', 'A', 'eva'),
    ]) {
      await expect(call()).rejects.toThrow('Table mixes has 2 rows named "A"')
    }
    expect(await recipes.list('mix')).toMatchObject([
      { name: 'A', values: {} },
      { name: 'B', values: { f: 7 } },
    ])

    await run('CREATE OR REPLACE VIEW mixes AS SELECT * FROM shared WHERE line = 1')
    await recipes.save('mix', 'A', { f: 13 }, 'eva', { f: 12 })
    expect(await recipes.load('mix', 'A', 'eva', io, 0)).toMatchObject({ ok: true })
    expect(written).toEqual([13])
    const stored = (await manager.query('plant', 'SELECT * FROM shared ORDER BY level', [])).rows
    expect(stored).toEqual([
      [1, 'B', 7],
      [1, 'A', 13],
      [2, 'A', 900],
    ])
    // The view goes first: Postgres does not drop a table that a view depends on, and its DROP
    // TABLE IF EXISTS fails on a view named mixes, which would upset later tests.
    await run('DROP VIEW mixes')
    await run('DROP TABLE shared')
  })

  test('a recipe whose save is cut off is recorded as unanswered, and saved at the next attempt', async () => {
    const link = await linkTo(server.connection)
    onTestFinished(() => link.close())
    // Without TLS the link sees the statements as plain text, which cutsAfter needs to find its
    // moment.
    const { connected, manager, run } = await connect(link.port, { tls: 'off' })
    await run('DROP TABLE IF EXISTS mixes')
    await run('CREATE TABLE mixes (name varchar(200) PRIMARY KEY, level numeric(5, 1))')
    const audit = new AuditLog(openMemoryDb())
    const recipes = recipesIn(manager, audit)
    await recipes.save('mix', 'A', { f: 1 }, 'eva')

    // A query is sent in one message with the end of its transaction.
    for (const last of ['SERIALIZABLE', 'COMMIT']) {
      // A cut at SERIALIZABLE comes at the start of the transaction, one at COMMIT when the change
      // may already be stored. Read-only transactions are left alone, so that the cut hits the
      // save.
      link.cutsAfter = (sent) => sent.includes(last) && !sent.includes('READ ONLY')
      const save = () => recipes.save('mix', 'A', { f: 2 }, 'eva', { f: 1 })
      await expect(save()).rejects.toMatchObject({ code: 'unavailable' })
      expect(audit.query()[0]).toMatchObject({ comment: expect.stringContaining('may or may not') })
      await eventually(() => expect(manager.statusOf('plant')).toBe('backoff'))
      await connected()
      // The row may hold 1 or already 2 by now. The same save, still expecting 1, must succeed in
      // both cases.
      if (last === 'COMMIT') expect(await save()).toMatchObject({ values: { f: 2 } })
    }
    // One first save, two that were cut off and one repeated save make four entries.
    expect(audit.query()).toHaveLength(4)
    await run('DROP TABLE mixes')
  })

  test('a server that dies in the middle of the rows gets them all', async () => {
    const databases = await connect()
    await databases.run(create)
    for (let level = 0; level < 5000; level += 1) databases.log(level)
    // Waits until the queue has begun to shrink, so that the server is killed with part of the
    // rows stored and the rest still queued.
    await eventually(() => expect(databases.logger().queue).toBeLessThan(5000))
    await server.kill()
    for (let level = 5000; level < 6000; level += 1) databases.log(level)
    await server.start()
    // Only batches whose answer was lost may be in the table twice.
    expect(await delivered(databases, 6000)).toBeLessThanOrEqual(6500)
  })

  test('a link that falls silent, and a process that dies, cost no row', async () => {
    const link = await linkTo(server.connection)
    onTestFinished(() => link.close())
    const databases = await connect(link.port, { connectTimeoutMs: 3000, queryTimeoutMs: 3000 })
    await databases.run(create)
    // A silent link reports no error, so only the timeouts of 3000 ms can reveal it; the default
    // of 30,000 ms would hold the test up.
    link.silent = true
    for (let level = 0; level < 700; level += 1) databases.log(level)
    await eventually(() => expect(databases.manager.statusOf('plant')).toBe('backoff'))
    link.silent = false
    expect(await delivered(databases, 700)).toBe(700)
    databases.kill()
    databases.log(700)
    expect(await delivered(databases, 701)).toBe(701)
  })

  test('loggers and a recipe whose tables are locked hold up no other recipe', async () => {
    const databases = await connect(undefined, { poolMax: 5 })
    const { connected, document, log, manager, run } = databases
    for (const name of ['mixes', 'washes']) {
      await run(`DROP TABLE IF EXISTS ${name}`)
      await run(`CREATE TABLE ${name} (name varchar(200), level double precision)`)
    }
    await run(create)
    await manager.unload()
    // Six loggers against a pool of five connections: if each blocked logger held one, nothing
    // would be left for the recipes.
    const dbLoggers = ['1', '2', '3', '4', '5', '6'].map((id) => ({ ...document.dbLoggers![0]!, id }))
    manager.configure({ ...document, dbLoggers })
    await connected()

    // The locks last as long as the session or transaction that took them, so both statements go
    // to a single exec, and the sleep keeps the tables locked for six seconds.
    const lock =
      kind === 'mysql'
        ? [`LOCK TABLES ${table} WRITE, washes WRITE`, 'SELECT sleep(6)']
        : [`LOCK TABLE ${table}, washes`, 'SELECT pg_sleep(6)']
    const locked = manager.exec(
      'plant',
      lock.map((text) => ({ text, values: [] })),
    )
    const [, sleep] = lock
    const running =
      kind === 'mysql'
        ? `SELECT count(*) FROM information_schema.processlist WHERE info = '${sleep}'`
        : `SELECT count(*) FROM pg_stat_activity WHERE state = 'active' AND query = '${sleep}'`
    // The sleep follows the lock, so once it is seen running the lock is held. The query that
    // looks for it is not counted, as its own text only contains the searched one.
    await eventually(async () => expect(await databases.rows(running)).toEqual([[1]]))
    log(1)
    const recipes = recipesIn(manager)
    const order: string[] = []
    await Promise.all([
      locked.then(() => order.push('unlocked')),
      recipes.save('wash', 'A', { f: 1 }, 'eva').then(() => order.push('wash')),
      recipes.save('mix', 'A', { f: 1 }, 'eva').then(() => order.push('mix')),
    ])
    // The mix recipe must finish while the lock is held, and the wash recipe can finish only after
    // it is released.
    expect(order).toEqual(['mix', 'unlocked', 'wash'])
    await run('DROP TABLE mixes')
    await run('DROP TABLE washes')
  })

  test('rows whose answer is lost are not refused for their own keys', async () => {
    const link = await linkTo(server.connection)
    onTestFinished(() => link.close())
    const databases = await connect(link.port, { tls: 'off' })
    // With level as the key, sending a stored row again causes a duplicate key error, which the
    // manager must tell from a real conflict.
    await databases.run(create.replace('level integer', 'level integer PRIMARY KEY'))
    link.cutsAfter = (sent) => sent.includes('COMMIT') && !sent.includes('READ ONLY')
    for (let level = 0; level < 40; level += 1) databases.log(level)
    await eventually(() => expect(databases.manager.statusOf('plant')).toBe('backoff'))
    await databases.connected()
    expect(await delivered(databases, 40)).toBe(40)
    await eventually(() => expect(databases.logger()).toMatchObject({ status: 'ok', queue: 0 }))
    // Level 7 is already stored and this is a new row, so here the refusal is genuine and the row
    // stays in the queue.
    databases.log(7)
    await eventually(() => expect(databases.logger()).toMatchObject({ status: 'error', queue: 1 }))
  })

  test('rows wait for a missing table, and a row that is refused lets the others pass', async () => {
    const databases = await connect()
    // The table does not exist yet, as connect has dropped it, so all 20 rows wait. Once it is
    // created 19 go in, and row 7 stays queued because its name does not fit.
    for (let level = 0; level < 20; level += 1) databases.log(level, level === 7 ? 'too long' : 'fits')
    await eventually(() => expect(databases.logger()).toMatchObject({ status: 'error', queue: 20 }))
    await databases.run(create)
    expect(await delivered(databases, 19)).toBe(19)
    expect(databases.logger()).toMatchObject({
      status: 'error',
      queue: 1,
      cause: expect.stringMatching(/^db_error/),
    })
    await databases.run(
      `ALTER TABLE ${table} ${kind === 'mysql' ? 'MODIFY name varchar(20)' : 'ALTER name TYPE varchar(20)'}`,
    )
    // The column is wide enough now, and the jump of a minute brings on the next attempt for the
    // refused row.
    databases.clock.pass(60_000)
    expect(await delivered(databases, 20)).toBe(20)
    await eventually(() => expect(databases.logger()).toMatchObject({ status: 'ok', queue: 0 }))
  })

  if (kind === 'mysql') {
    test('a table without transactions gets no row twice', async () => {
      const databases = await connect()
      // MyISAM cannot roll back, so rows of a batch that come before the refused level 70 may stay
      // in the table. Sending the whole batch again would store them twice.
      await databases.run(`${create} ENGINE = MyISAM`)
      for (let level = 0; level < 100; level += 1) databases.log(level, level === 70 ? 'too long' : 'fits')
      expect(await delivered(databases, 99)).toBe(99)
    })

    test('a view takes batches, and what it is is not asked for each', async () => {
      const databases = await connect()
      await databases.run('CREATE OR REPLACE TABLE behind (at datetime(3), level integer, name varchar(5))')
      // These counters cover the whole server, so the polling of delivered is included. The limit
      // of 500 for 5000 rows leaves room for that, but not for an insert or a lookup per row.
      const counted = () =>
        databases.rows(`SELECT sum(variable_value) FROM information_schema.global_status
          WHERE variable_name IN ('Com_insert', 'Com_select')`)
      for (let level = 0; level < 5000; level += 1) databases.log(level)
      const [[before]] = (await counted()) as [[number]]
      await databases.run(`CREATE VIEW ${table} AS SELECT * FROM behind`)
      expect(await delivered(databases, 5000)).toBe(5000)
      const [[after]] = (await counted()) as [[number]]
      // Dropped before the check, so a failure there does not leave a view under the name that
      // other tests drop as a table.
      await databases.run(`DROP VIEW ${table}`)
      expect(after - before).toBeLessThan(500)
    })
  }
})
