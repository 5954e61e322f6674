import { Connection } from '@zelmora/project-schema'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { connectionStation } from '../../test-support/connection-station.ts'
import type { PlayedDevice } from '../../test-support/played-device.ts'
import { opc, plc } from '../../test-support/test-project.ts'
import { testConnection } from './connection-test.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const reading = { id: '__probe', v: 1, q: 'good' as const, ts: 1 }

test.each<[string, (driver: PlayedDevice) => void, object]>([
  [
    'a device that answers',
    (driver) => {
      driver.report('connecting')
      driver.report('connected')
      driver.emit('values', [])
      driver.emit('values', [reading])
      driver.diag.avgLatencyMs = 2.5
    },
    { ok: true, latencyMs: 2.5, note: undefined },
  ],
  [
    'a refused probe',
    (driver) => {
      driver.report('connected')
      driver.emit('values', [{ ...reading, q: 'bad', sub: 'IllegalDataAddress' }])
    },
    { ok: true, note: 'connected; probe read: IllegalDataAddress' },
  ],
  [
    'a probe without an answer',
    (driver) => driver.report('connected'),
    { ok: true, note: 'connected, but the probe read got no answer' },
  ],
  [
    'a device that is off',
    (driver) => driver.report('error', 'ECONNREFUSED: no'),
    { ok: false, error: 'ECONNREFUSED: no' },
  ],
  ['silence', () => {}, { ok: false, error: 'No answer within 6 s' }],
])('%s', async (_name, play, expected) => {
  const station = connectionStation({})
  const result = testConnection(station, Connection.parse({ ...plc, enabled: false }))
  const [driver] = station.devices
  expect(driver).toMatchObject({ connection: { enabled: true, pollMs: 200 }, running: 1 })
  play(driver!)
  await vi.runAllTimersAsync()
  expect(await result).toMatchObject(expected)
  expect(driver!.running).toBe(0)
})

test('signs in with the stored password', async () => {
  const station = connectionStation({})
  station.passwords.set('connection:opc', 'secret')
  const result = testConnection(station, Connection.parse(opc))
  expect(station.devices[0]).toMatchObject({ extra: { password: 'secret' }, items: [{ address: 'i=2258' }] })
  await vi.runAllTimersAsync()
  await result
})
