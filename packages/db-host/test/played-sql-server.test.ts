import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { machineTime } from '@zelmora/basics/node'
import { makeCertificates } from '@zelmora/basics/test-support'
import type { DbAdapter, DbRuntimeConfig, DbServerConfig } from '@zelmora/plugin-api'
import type { SqlValue } from '@zelmora/project-schema'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { mssqlAdapter, mssqlConfig } from '../src/adapters/sql-server.ts'
import { toFailure } from '../src/failures.ts'
import { startTdsServer, type TdsServer } from '../test-support/tds-server.ts'

let server: TdsServer
let config: DbRuntimeConfig & DbServerConfig
let adapter: DbAdapter

const open = async (settings: Partial<DbServerConfig> = {}) => {
  const opened = mssqlAdapter({ ...config, ...settings } as typeof config)
  onTestFinished(() => opened.close())
  await opened.open()
  return opened
}
const query = (sql: string, { ms = 20_000, values = [] as SqlValue[] } = {}) =>
  adapter.query({ text: sql, values }, { maxRows: 5, maxBytes: 100_000 }, machineTime() + ms)
const codeOf = (call: Promise<unknown>) =>
  call.then(
    () => 'ok',
    (error) => toFailure(error, adapter.classify).code,
  )

async function start(tls?: Parameters<typeof startTdsServer>[0]): Promise<void> {
  server = await startTdsServer(tls)
  onTestFinished(() => server.stop())
  const limits = { poolMax: 2, connectTimeoutMs: 5000, queryTimeoutMs: 5000 }
  const login = { host: '127.0.0.1', port: server.port, database: 'plant', user: 'sa', password: 'x' }
  config = { id: 'a', kind: 'mssql', access: 'readwrite', ...limits, ...login, tls: 'off' }
}

beforeEach(async () => {
  await start()
  adapter = await open()
  server.heard = []
})

test('a query runs in a transaction that is always taken back', async () => {
  server.answer = () => ({
    columns: (['int', 'bigint', 'real', 'money', 'nvarchar'] as const).map((type) => ({ name: type, type })),
    rows: [[1, 2n ** 53n, Math.fround(12.3), 5.25, 'é']],
  })
  const { columns, rows } = await query('SELECT @zmp1, @zmp2, @zmp3, @zmp4', { values: [1, 1e20, 'a', true] })
  expect(columns).toEqual(['int', 'bigint', 'real', 'money', 'nvarchar'])
  expect(rows).toEqual([[1, '9007199254740992', 12.3, '5.25', 'é']])
  const types = '@zmp1 int, @zmp2 float, @zmp3 nvarchar(1), @zmp4 bit'
  expect(server.heard).toEqual(['BEGIN', `SELECT @zmp1, @zmp2, @zmp3, @zmp4 | ${types}`, 'ROLLBACK'])
  expect(await codeOf(query('DELETE FROM t'))).toBe('read_only')
  expect(server.heard).toHaveLength(3)
})

test('the server stops sending at the row limit', async () => {
  const rows = Array.from({ length: 100_000 }, (_, row) => [row])
  server.answer = () => ({ columns: [{ name: 'row', type: 'int' }], rows })
  expect(await query('SELECT row')).toMatchObject({ rows: [[0], [1], [2], [3], [4]], truncated: true })
  expect(server.sentRows).toBeLessThan(100_000)
})

test('a batch is written together or not at all', async () => {
  server.answer = (sql) =>
    sql.startsWith('INSERT') ? { error: { number: 208, message: "Invalid name 'tls'" } } : { affected: 2 }
  const statements = ['UPDATE t', 'INSERT t'].map((sql) => ({ text: sql, values: [] }))
  const endsAt = machineTime() + 20_000
  expect(await adapter.exec(statements, { endsAt, upsert: true })).toMatchObject({ rowsAffected: [2, 0] })
  expect(await codeOf(adapter.exec(statements, { endsAt, upsert: false }))).toBe('db_error')
  expect(server.heard).toEqual(['BEGIN', 'UPDATE t', 'COMMIT', 'BEGIN', 'UPDATE t', 'INSERT t', 'ROLLBACK'])
})

test('nothing is written once the rows are others than those it was decided on', async () => {
  server.answer = (sql) =>
    sql.startsWith('SELECT') ? { columns: [{ name: 'n', type: 'int' }], rows: [[2]] } : { affected: 1 }
  const change = (n: number) =>
    adapter.exec([{ text: 'UPDATE t', values: [] }], {
      seen: { query: { text: 'SELECT n', values: [] }, rows: [[n]] },
      endsAt: machineTime() + 20_000,
    })
  expect(await codeOf(change(1))).toBe('busy')
  expect(await change(2)).toMatchObject({ rowsAffected: [1] })
  expect(server.heard).toEqual(['BEGIN', 'SELECT n', 'ROLLBACK', 'BEGIN', 'SELECT n', 'UPDATE t', 'COMMIT'])
})

test('a late statement is cancelled, and a silent server given up', async () => {
  server.answer = (sql) => ({ slow: sql.endsWith('slow'), silent: sql.endsWith('silent') })
  expect(await codeOf(query('SELECT slow', { ms: 200 }))).toBe('timeout')
  expect(await codeOf(query('SELECT 1'))).toBe('ok')
  expect(await codeOf(query('SELECT silent', { ms: 200 }))).toMatch(/timeout|unavailable/)
})

test('the certificate is tried', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'certificates-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const { caCert, certificate, key } = makeCertificates(folder)
  await start({ key: readFileSync(key), cert: readFileSync(certificate) })
  await open({ tls: 'on' })
  await open({ tls: 'verify', caCert })
  expect(await codeOf(open({ tls: 'verify' }))).toBe('tls')
})

test('a named instance is found without a port', () => {
  expect(mssqlConfig(config)).toMatchObject({ port: server.port })
  const named = mssqlConfig({ ...config, instanceName: 'PLANT' })
  expect(named).not.toHaveProperty('port')
  expect(named.options).toMatchObject({ instanceName: 'PLANT' })
})

test('a foreign client understands the played server', async ({ skip }) => {
  server.answer = () => ({ columns: [{ name: 'n', type: 'int' }], rows: [[42]] })
  const options = ['-H', '127.0.0.1', '-p', String(server.port), '-U', 'sa', '-P', 'x']
  const client = spawn('tsql', options, { env: { ...process.env, TDSVER: '7.4' } })
  const started = await new Promise((resolve) => {
    client.on('spawn', () => resolve(true)).on('error', () => resolve(false))
  })
  if (!started && process.env.CI !== 'true') skip('FreeTDS is not installed')
  client.stdin.end('SELECT n\ngo\nexit\n')
  expect(await text(client.stdout)).toContain('42')
})
