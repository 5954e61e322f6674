/*
 * Drives the connection methods through the station's dispatcher as a signed-in engineer, and
 * checks their answers along with the audit rows they leave. Before a test runs, a station is
 * built with one enabled and one disabled connection and its drivers are started, so that 'plc' is
 * found running and 'off' is not. The connection test is played by a device whose report the test
 * triggers itself.
 */
import { beforeEach, expect, test } from 'vitest'
import { connectionStation } from '../../../test-support/connection-station.ts'
import { signedIn } from '../../../test-support/memory-station.ts'
import { plc } from '../../../test-support/test-project.ts'

let station: ReturnType<typeof connectionStation>
let call: (method: string, params: Record<string, unknown>) => Promise<unknown>

beforeEach(() => {
  station = connectionStation({
    connections: [plc, { ...plc, id: 'off', enabled: false }],
    variables: [{ name: 'HOST', default: '192.0.2.9' }],
  })
  station.drivers.startAll(station.state.running!)
  const eva = signedIn(station, 'eva', ['engineer'])
  call = (method, params) => station.dispatcher.call(eva, method, params)
})

test('only a running connection is restarted, and recorded', async () => {
  const notRunning = { code: 'not_found', message: 'Connection not running' }
  await expect(call('connections.restart', { connectionId: 'off' })).rejects.toMatchObject(notRunning)
  await expect(call('connections.browse', { connectionId: 'off' })).rejects.toMatchObject(notRunning)
  expect(station.stores.audit.query()).toEqual([])
  expect(await call('connections.restart', { connectionId: 'plc' })).toBe(true)
  expect(station.stores.audit.query()).toMatchObject([
    { user: 'eva', action: 'connection.restart', target: 'plc' },
  ])
})

test('a connection under test takes the variables of the station and of the request', async () => {
  const connection = { ...plc, vars: { host: 'HOST', unitId: 'UNIT' } }
  const testing = call('connections.test', { connection, vars: { UNIT: 7, HOST: { no: 'value' } } })
  const device = station.devices.at(-1)!
  expect(device.connection.params).toMatchObject({ host: '192.0.2.9', unitId: 7 })
  device.report('error', 'ECONNREFUSED: no')
  expect(await testing).toMatchObject({ ok: false, error: 'ECONNREFUSED: no' })

  // Values that do not fit are answered with ok false, while settings that break the schema reject
  // the call with the path of each problem.
  expect(await call('connections.test', { connection, vars: { UNIT: '' } })).toMatchObject({ ok: false })
  await expect(
    call('connections.test', { connection: { ...plc, name: '', params: {} } }),
  ).rejects.toMatchObject({ code: 'invalid', message: expect.stringMatching(/^name: .*; params\.host: /) })
})
