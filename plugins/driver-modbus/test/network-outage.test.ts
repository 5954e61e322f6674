import { Cable, canMakeNetworks, DistantPlace } from '@zelmora/basics/test-support'
import { Connection } from '@zelmora/project-schema'
import { expect, onTestFinished, test } from 'vitest'
import { ModbusLink, type ModbusSettings } from '../src/modbus-link.ts'
import { DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { TestDevice } from '../test-support/test-device.ts'

async function startDevice(): Promise<{ device: TestDevice; port: number }> {
  const device = new TestDevice()
  onTestFinished(() => device.close())
  device.fill('hr', 0, 7, 0)
  device.fill('coil', 0, 0)
  return { device, port: await device.listen() }
}

async function connect(params: object, addresses = ['hr:0']): Promise<DrivenConnection> {
  const connection = new DrivenConnection('modbus-tcp', params)
  onTestFinished(() => connection.disconnect())
  await connection.setItems(
    addresses.map((address) => item(address)),
    5,
  )
  await connection.connect()
  return connection
}

test('what failed while the network stood still does not happen when it is back', async () => {
  const { device, port } = await startDevice()
  const cable = new Cable(port)
  onTestFinished(() => cable.cut())
  const connection = await connect({ host: '127.0.0.1', port: await cable.open(), timeoutMs: 200 })
  await eventually(() => expect(connection.shown('hr:0')).toBe(7))
  cable.hold()
  await eventually(() => expect(connection.shown('hr:0')).toBe('bad CommFailure'))
  const written = await connection.write([
    { ...item('coil:0', 'bool'), value: true },
    { ...item('hr:1'), value: 1 },
    { ...item('hr:1.3', 'bool'), value: true },
  ])
  expect(written.map(({ ok }) => ok)).toEqual([false, false, false])
  cable.deliver()
  // The device answers requests in their order, so that an earlier write would have arrived by now.
  await eventually(() => expect(connection.shown('hr:0')).toBe(7))
  expect(device.written).toEqual([])
  expect(await connection.write([{ ...item('coil:0', 'bool'), value: true }])).toMatchObject([{ ok: true }])
})

test('what failed with its connection is not sent when the device answers after all', async () => {
  const { device, port } = await startDevice()
  const settings = { id: 'plc', name: 'PLC', driver: 'modbus-tcp', params: { host: '127.0.0.1', port } }
  const link = new ModbusLink(Connection.parse(settings) as ModbusSettings, () => {})
  onTestFinished(() => link.close())
  await link.open()
  let answer = () => {}
  device.gate = () => new Promise((resolve) => (answer = resolve))
  let job = Promise.resolve()
  const write = link.queue.run(() => (job = link.writeCoil(0, true, Number.POSITIVE_INFINITY)))
  await eventually(() => expect(device.requests).toHaveLength(1))
  // Nothing was heard for too long. The link itself stays open until the next one begins.
  link.queue.close('no answer')
  await expect(write).rejects.toThrow('no answer')
  device.gate = () => undefined
  answer()
  await expect(job).rejects.toThrow('no answer')
  expect(device.written).toEqual([])
})

test('a device that has fallen silent about one register takes writes to others', async () => {
  const { device, port } = await startDevice()
  device.fill('hr', 200, 8, 9)
  const connection = await connect({ host: '127.0.0.1', port, timeoutMs: 200 }, ['hr:0', 'hr:200', 'hr:201'])
  await eventually(() => expect(connection.shown('hr:200')).toBe(8))
  device.gate = (request) => (request.readUInt16BE(1) === 0 ? new Promise(() => {}) : undefined)
  await eventually(() => expect(connection.shown('hr:0')).toBe('bad CommFailure'))
  device.requests.length = 0
  await eventually(() => expect(device.requests.at(-1)).toBe('3:0+1'))
  expect(await connection.write([{ ...item('hr:200'), value: 1 }])).toMatchObject([{ ok: true }])
})

test('a device that refuses every read takes writes', async () => {
  const { device, port } = await startDevice()
  const { respond } = device
  device.respond = async (request) =>
    request[0]! <= 4 ? Buffer.from([request[0]! | 0x80, 1]) : respond(request)
  const connection = await connect({ host: '127.0.0.1', port })
  expect(await connection.write([{ ...item('coil:0', 'bool'), value: true }])).toMatchObject([{ ok: true }])
})

test.skipIf(!canMakeNetworks)('a gateway that takes one connection is reached after an outage', async () => {
  const { port } = await startDevice()
  const place = await DistantPlace.of(port)
  onTestFinished(() => place.close())
  const { host } = place
  const before = await connect({ host, port: place.port, timeoutMs: 20_000 })
  await eventually(() => expect(before.shown('hr:0')).toBe(7))
  place.pullCable()
  await before.disconnect()
  // The system does not go on trying to tell the device of the end of the connection.
  expect(place.connections()).toBe('')
  place.plugCableIn()
  const after = await connect({ host, port: place.port, timeoutMs: 20_000 })
  await eventually(() => expect(after.shown('hr:0')).toBe(7))
})
