/*
 * Compares the engine's way to a database with the bare `pg` driver, and a nearly full row queue
 * with an empty one. The first part needs an installed PostgreSQL: it times short queries, the
 * delivery of queued rows and a large result, all through a `DbProc`. Its steps build on each
 * other, since the large query reads the rows that the delivery has written. The second part needs
 * only the queue's own files and runs in any case.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { postgresPrograms, startPostgres } from '@zelmora/basics/test-support'
import { DbProc, LoggerDelivery, type NewRow, Outbox, systemClock } from '@zelmora/engine'
import { Database, DbLogger, loggerInsertSql } from '@zelmora/project-schema'
import pg from 'pg'
import { amount, printFigure } from './measure.ts'

/**
 * Rows on their way through the queue and the database's process, against the bare driver on the same server. Only the
 * ratios mean anything, since the server does not wait for its disk.
 */
const COLUMNS = ['at', 'a', 'b', 'c', 'd', 'name']
const ROWS = amount(100_000, 1000)
const BATCH = 500

const folder = mkdtempSync(join(tmpdir(), 'databases-benchmark-'))

/** Runs both in turn, and compares their best times. */
async function compare(
  name: string,
  run: () => Promise<unknown>,
  bare: () => Promise<unknown>,
  rounds: number,
) {
  // Index 0 holds the bare time and index 1 the measured one, in the order of the array in the
  // inner loop.
  const best = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY]
  for (let round = 0; round <= rounds; round += 1) {
    for (const [index, work] of [bare, run].entries()) {
      const start = performance.now()
      await work()
      // The first round only warms up.
      if (round > 0) best[index] = Math.min(best[index]!, performance.now() - start)
    }
  }
  printFigure(name, best[1]!, best[0]!)
}

/**
 * The values stand in the order of `COLUMNS`, with the time wrapped in `$ts`. The limit of rows is
 * far above the million that a queue gets here, so that none has to give way.
 */
const newRow = (index: number): NewRow => ({
  loggerId: 'log',
  databaseId: 'plant',
  ts: index,
  columns: COLUMNS,
  values: [{ $ts: 1.7e12 + index }, index, index / 3, true, null, 'Line 1'],
  queueMaxRows: 5_000_000,
})

async function compareServerCalls(): Promise<void> {
  const server = await startPostgres()
  const client = new pg.Client(server.connection)
  await client.connect()
  await client.query(
    'CREATE TABLE log (at timestamptz, a double precision, b double precision, c boolean, d integer, name text)',
  )
  const definition = Database.parse({
    id: 'plant',
    name: 'Plant',
    kind: 'postgres',
    access: 'readwrite',
    params: server.connection,
  })
  const limits = {
    access: 'readwrite',
    poolMax: 4,
    connectTimeoutMs: 10_000,
    queryTimeoutMs: 10_000,
  } as const
  // Within this function, `process` is this database process and not Node's global.
  const process = new DbProc(
    { id: 'plant', kind: 'postgres', ...limits, ...server.connection, tls: 'off' },
    join(import.meta.dirname, 'db-host.cjs'),
  )
  // Listens before the start, so that the status cannot be missed.
  const connected = new Promise<void>((resolve) => {
    process.on('status', (status) => status === 'connected' && resolve())
  })
  process.start()
  await connected

  const times = async (count: number, call: () => Promise<unknown>) => {
    // Waits for each call before the next, so this measures the way there and back and not what
    // runs side by side.
    for (let index = 0; index < count; index += 1) await call()
  }
  const query = (text: string) => process.query({ text, values: [] }, { maxRows: 10_000, timeoutMs: 10_000 })
  await compare(
    '20 short queries',
    () => times(20, () => query('SELECT 1')),
    () => times(20, () => client.query('SELECT 1')),
    amount(200),
  )

  const outbox = new Outbox(folder)
  const columns = COLUMNS.map((column) => ({ column, source: 'timestamp' }))
  const logger = { id: 'log', name: 'Log', databaseId: 'plant', table: 'log', columns }
  // One statement inserts 500 rows, so the bare side writes in batches too.
  const text = loggerInsertSql('postgres', 'log', COLUMNS, BATCH)
  // The flat list has 6 parameters for each of the 500 rows, 3,000 in all. The driver does not
  // know the `$ts` form, so a text of a time takes its place.
  const batch = Array.from({ length: BATCH }, (_, index) => newRow(index)).flatMap(
    ({ values: [, ...values] }) => ['2025-01-01T00:00:00.000Z', ...values],
  )
  const best = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY]
  for (let round = 0; round < amount(4); round += 1) {
    let start = performance.now()
    // 100,000 rows make 200 transactions.
    await times(ROWS / BATCH, async () => {
      await client.query('BEGIN')
      await client.query(text, batch)
      await client.query('COMMIT')
    })
    best[0] = Math.min(best[0]!, performance.now() - start)
    for (let index = 0; index < ROWS; index += 1) outbox.enqueue(newRow(index))
    const delivery = new LoggerDelivery(DbLogger.parse({ ...logger, mode: { type: 'interval', ms: 1000 } }), {
      clock: systemClock,
      host: { event: (_level, message) => console.error(message) },
      outbox,
      target: () => ({ definition, process }),
    })
    // Starts the clock after the rows are queued, so only their delivery counts. Filling the queue
    // has its own comparison below.
    start = performance.now()
    await delivery.drain()
    best[1] = Math.min(best[1]!, performance.now() - start)
  }
  // Rows left behind would mean that the time was measured for less work than the bare side did.
  if (outbox.queue('log') > 0) throw new Error('The queue was not emptied')
  printFigure(`${ROWS} queued rows written`, best[1]!, best[0]!)
  outbox.close()

  const rows = 'SELECT * FROM log LIMIT 5000'
  await compare(
    'a query of 5000 rows',
    () => query(rows),
    () => client.query({ text: rows, rowMode: 'array' }),
    amount(20),
  )
  // The clients of the server go first, and the server last.
  await process.stop()
  await client.end()
  await server.stop()
}

/** Rows queued behind a million others, against rows in an empty queue. */
async function compareFullQueue(): Promise<void> {
  const empty = new Outbox(mkdtempSync(join(folder, 'empty-')))
  const full = new Outbox(mkdtempSync(join(folder, 'full-')))
  // Filling happens outside of the measured time.
  for (let index = 0; index < amount(1_000_000, 1000); index += 1) full.enqueue(newRow(index))
  // Each round adds 10,000 rows to both queues and removes none. The empty one is thus empty only
  // at first, but stays small beside the million.
  const add = (outbox: Outbox) => async () => {
    for (let index = 0; index < 10_000; index += 1) outbox.enqueue(newRow(index))
  }
  await compare('10000 rows queued behind a million', add(full), add(empty), amount(4))
  empty.close()
  full.close()
}

if (postgresPrograms()) await compareServerCalls()
else console.log('No PostgreSQL server is installed: nothing to compare with.')
await compareFullQueue()
// Both parts keep their queues in this folder, so it can go only after they have closed them.
rmSync(folder, { recursive: true })
