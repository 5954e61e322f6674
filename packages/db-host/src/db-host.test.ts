import { machineTime } from '@zelmora/basics/node'
import type { DbAdapter, DbHostReport, DbHostRequest, DbRuntimeConfig } from '@zelmora/plugin-api'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DbHost } from './db-host.ts'
import { DbFailure } from './failures.ts'

const config = {
  id: 'plant',
  kind: 'sqlite',
  access: 'readwrite',
  poolMax: 1,
  connectTimeoutMs: 5000,
  queryTimeoutMs: 5000,
  file: '/databases/a.db',
  autoCreate: true,
} as const satisfies DbRuntimeConfig

let sent: DbHostReport[]
let exits: number[]
let host: DbHost
let made: number
let close: () => Promise<void>
/** How the played database behaves at each call. */
let open: () => Promise<void>
let work: () => Promise<unknown>

const statuses = () =>
  sent.flatMap((report) =>
    report.t === 'status' ? [[report.status, report.error].filter(Boolean).join(' ')] : [],
  )
const answerTo = async (request: Partial<DbHostRequest>) => {
  await host.receive({ reqId: 7, timeoutMs: 1000, statements: [], ...request } as DbHostRequest)
  return sent.at(-1)
}
const query = (more: object = {}) => answerTo({ t: 'query', ...more })
const diagnostics = () => answerTo({ t: 'diag' })

beforeEach(() => {
  vi.useFakeTimers()
  sent = []
  exits = []
  made = 0
  close = async () => {}
  open = async () => {}
  work = async () => ({ rowsAffected: [1], ms: 1 })
  const adapter = {
    classify: () => 'db_error',
    poolSize: () => 1,
    open: () => open(),
    query: () => work(),
    exec: () => work(),
    ensure: () => work(),
    test: async () => ({ ms: 2, server: `A\n${'x'.repeat(200)}` }),
    close: () => close(),
  } as unknown as DbAdapter
  host = new DbHost({
    adapterFor() {
      made += 1
      return adapter
    },
    send: (report) => sent.push(report),
    exit: (code) => exits.push(code),
  })
})

afterEach(() => {
  vi.useRealTimers()
})

test('a database that cannot be reached is tried after growing pauses, and at once for a test', async () => {
  expect(await query()).toEqual({ t: 'fail', reqId: 7, code: 'unavailable', message: 'Not connected yet' })
  open = async () => {
    throw new DbFailure('auth', 'no')
  }
  await host.receive({ t: 'init', db: config })
  expect(statuses()).toEqual(['connecting', 'backoff auth: no'])
  expect(await query()).toMatchObject({ message: 'Not connected (auth: no)' })
  for (const [attempts, seconds] of [1, 2, 4, 8, 16, 30, 30].entries()) {
    await vi.advanceTimersByTimeAsync(seconds * 1000 - 1)
    expect(made).toBe(attempts + 1)
    await vi.advanceTimersByTimeAsync(1)
    expect(made).toBe(attempts + 2)
  }
  open = async () => {}
  expect(await answerTo({ t: 'test' })).toEqual({
    t: 'ok',
    reqId: 7,
    test: { ms: 2, server: `A ${'x'.repeat(118)}` },
  })
  expect(statuses().at(-1)).toBe('connected')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(made).toBe(9)
})

test('an attempt that hangs comes to its end, and others wait for the same', async () => {
  open = () => new Promise(() => {})
  host.receive({ t: 'init', db: config })
  const tested = answerTo({ t: 'test' })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await tested).toMatchObject({ message: 'Not connected (unavailable: No connection within 10 s)' })
  expect(made).toBe(1)
})

test('only a lost connection is made anew', async () => {
  await host.receive({ t: 'init', db: config })
  work = async () => {
    throw new Error('no such table')
  }
  expect(await query()).toMatchObject({ code: 'db_error', message: 'no such table' })
  expect(statuses()).toEqual(['connecting', 'connected'])
  work = async () => {
    throw new DbFailure('unavailable', 'gone')
  }
  await query()
  expect(statuses().at(-1)).toBe('backoff unavailable: gone')
  await vi.advanceTimersByTimeAsync(1000)
  expect(statuses().slice(-2)).toEqual(['connecting', 'connected'])
  expect(await diagnostics()).toEqual({ t: 'diag', diag: { pending: 0, ok: 0, errors: 2, poolSize: 1 } })
})

test('a test that connects while the lost connection still closes is the last to do so', async () => {
  await host.receive({ t: 'init', db: config })
  work = async () => {
    throw new DbFailure('unavailable', 'gone')
  }
  close = () => new Promise((resolve) => setTimeout(resolve, 100))
  await query()
  const tested = answerTo({ t: 'test' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await tested).toMatchObject({ t: 'ok' })
  expect(statuses()).toEqual([
    'connecting',
    'connected',
    'backoff unavailable: gone',
    'connecting',
    'connected',
  ])
})

test('what comes too late is not started', async () => {
  await host.receive({ t: 'init', db: config })
  work = () => expect.fail('started')
  expect(await query({ endsAt: machineTime() - 1 })).toMatchObject({ code: 'timeout' })
})

test('writes are refused before they reach a database', async () => {
  await host.receive({ t: 'init', db: config })
  expect(await answerTo({ t: 'exec', upsert: true })).toMatchObject({ code: 'param_count' })
  await host.receive({ t: 'init', db: { ...config, access: 'read' } })
  expect(await answerTo({ t: 'exec' })).toMatchObject({ code: 'read_only' })
  expect(await answerTo({ t: 'ensure', ddl: '' })).toMatchObject({ code: 'forbidden' })
  expect(await diagnostics()).toMatchObject({ diag: { errors: 1, pending: 0 } })
})

test('a batch that is under way may end before the process does', async () => {
  await host.receive({ t: 'init', db: config })
  let commit = (_result: object) => {}
  work = () =>
    new Promise((resolve) => {
      commit = resolve
    })
  host.receive({ t: 'exec', reqId: 8, statements: [], timeoutMs: 5000 })
  const stopped = host.receive({ t: 'stop' })
  await vi.advanceTimersByTimeAsync(1000)
  expect(exits).toEqual([])
  commit({ rowsAffected: [], ms: 1 })
  await stopped
  expect(sent.at(-1)).toMatchObject({ t: 'ok', reqId: 8 })
  expect(exits).toEqual([0])
})

test('a stop waits for no hanging batch, and ends all attempts', async () => {
  open = () => new Promise(() => {})
  host.receive({ t: 'init', db: config })
  await host.receive({ t: 'stop' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(statuses()).toEqual(['connecting'])
  expect(exits).toEqual([0])
})
