import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { connectionStation } from '../../test-support/connection-station.ts'
import { TestClock } from '../../test-support/test-clock.ts'
import { checkArgon2, checkDriverHost, checkSqlite, StationSelfTest } from './station-self-test.ts'

let failures: string[]
const report = (failure: string) => void failures.push(failure)

beforeEach(() => {
  failures = []
})
afterEach(() => void vi.useRealTimers())

test('one run serves everyone for half a minute', async () => {
  const station = connectionStation({})
  const clock = new TestClock()
  const selfTest = new StationSelfTest({ ...station, clock })
  const first = selfTest.run()
  station.devices[0]!.emit('ready')
  expect(await first).toEqual({ ok: true, argon2: true, sqlite: true, driverHost: true })
  expect(station.devices[0]!.running).toBe(0)
  clock.pass(29_999)
  expect(selfTest.run()).toBe(first)
  clock.pass(1)
  station.options.driverFactory = () => {
    throw new Error('no more processes')
  }
  expect(await selfTest.run()).toEqual({ ok: false, argon2: true, sqlite: true, driverHost: false })
  expect(station.lines.at(-1)).toBe('error: station self-test: driver host: no more processes')
})

test.each([
  ['the hash is not argon2id', '$argon2i$', () => true],
  ['a fresh hash did not verify', '$argon2id$', () => false],
  ['a wrong secret verified', '$argon2id$', () => true],
])('argon2: %s', async (failure, hash, fits) => {
  expect(await checkArgon2(report, { hash: async () => hash, verify: async () => fits() })).toBe(false)
  expect(failures).toEqual([`argon2: ${failure}`])
})

test('the database check leaves nothing behind and survives a closed database', () => {
  const { db } = connectionStation({}).stores
  expect(checkSqlite(db, report)).toBe(true)
  expect(db.prepare('SELECT count(*) FROM sqlite_temp_master').pluck().get()).toBe(0)
  db.close()
  expect(checkSqlite(db, report)).toBe(false)
  expect(failures).toEqual([expect.stringMatching(/^sqlite: /)])
})

test('a driver host that says nothing is named', async () => {
  vi.useFakeTimers()
  const station = connectionStation({})
  station.options.driverHostPath = ''
  const check = checkDriverHost(station, report)
  await vi.runAllTimersAsync()
  expect(await check).toBe(false)
  expect(station.devices[0]!.running).toBe(0)
  expect(failures).toEqual(['driver host: no ready message within 10 s (no driver host path)'])
})
