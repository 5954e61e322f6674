import { once } from 'node:events'
import type { AddressInfo, Server } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { gateway } from '../test-support/gateway.ts'
import type { Responder } from '../test-support/modbus-device.ts'
import { serialDevice } from '../test-support/serial-device.ts'
import { hasSerialLines, serialLine } from '../test-support/serial-line.ts'
import { TestDevice } from '../test-support/test-device.ts'

type Devices = Record<number, Responder>

async function portOf(server: Server): Promise<number> {
  server.listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  return (server.address() as AddressInfo).port
}

async function serialPort(devices: Devices): Promise<object> {
  const port = await portOf(serialDevice(devices))
  return { path: await serialLine(() => `TCP:127.0.0.1:${port}`) }
}

async function gatewayPort(devices: Devices, tellsOfSilence: boolean): Promise<object> {
  return { host: '127.0.0.1', port: await portOf(gateway(devices, 1000, tellsOfSilence)) }
}

test.skipIf(!hasSerialLines).each([
  ['a serial line', 'modbus-rtu', serialPort],
  ['a gateway', 'modbus-tcp', (devices: Devices) => gatewayPort(devices, true)],
  ['a gateway that says nothing of it', 'modbus-tcp', (devices: Devices) => gatewayPort(devices, false)],
  [
    'a gateway, with a long time-out,',
    'modbus-tcp',
    async (devices: Devices) => ({ ...(await gatewayPort(devices, false)), timeoutMs: 30_000 }),
  ],
] as const)(
  'dead devices on %s hardly hold up writes to the others, also when scripts write to all',
  async (_road, driver, open) => {
    const healthy = new TestDevice()
    healthy.fill('hr', 0, 0, 0)
    const params = await open({ 1: healthy.respond })
    const connections = [1, 2, 3].map((unitId) => new DrivenConnection(driver, { ...params, unitId }))
    onTestFinished(async () => {
      await Promise.all(connections.map((connection) => connection.disconnect()))
    })
    for (const connection of connections) {
      await connection.setItems([item('hr:0')], 200)
      await connection.connect()
    }
    const times: Promise<number>[] = []
    for (let value = 1; value <= 20; value += 1) {
      const askedAt = performance.now()
      const [written] = connections.map((connection) => connection.write([{ ...item('hr:1'), value }]))
      times.push(written!.then(() => performance.now() - askedAt))
      await pause(500)
    }
    // The first seconds show who is dead.
    const late = (await Promise.all(times)).slice(-8).filter((ms) => ms > 1500)
    expect(late).toEqual([])
    expect(healthy.written.at(-1)).toBe('hr:1 = 20')
  },
)

test('a healthy device is stopped though three others behind its gateway lose their power just then', async () => {
  const device = new TestDevice()
  // So many answers show how quick the devices are.
  const offsets = Array.from({ length: 10 }, (_, index) => 50 * index)
  for (const offset of offsets) device.fill('hr', offset, 1)
  const devices = Object.fromEntries([1, 2, 3, 4].map((unitId) => [unitId, device.respond]))
  const params = await gatewayPort(devices, false)
  const connections = [1, 2, 3, 4].map((unitId) => new DrivenConnection('modbus-tcp', { ...params, unitId }))
  onTestFinished(async () => {
    await Promise.all(connections.map((connection) => connection.disconnect()))
  })
  for (const connection of connections) {
    await connection.setItems(
      offsets.map((offset) => item(`hr:${offset}`)),
      60_000,
    )
    await connection.connect()
    await eventually(() => expect(connection.shown('hr:450')).toBe(1))
  }
  await pause(100)
  for (const unitId of [1, 2, 3]) delete devices[unitId]
  const stop = (connection: DrivenConnection) => connection.write([{ ...item('hr:0'), value: 0 }])
  for (const connection of connections.slice(0, 3)) void stop(connection)
  await pause(100)
  expect(await stop(connections[3]!)).toMatchObject([{ ok: true }])
})

test('a device that needs long is read beside a quick one, as its time-out allows', async () => {
  const [quick, slow] = [new TestDevice(), new TestDevice()]
  for (const device of [quick, slow]) device.fill('hr', 0, 7)
  slow.gate = () => pause(2500)
  const params = await gatewayPort({ 1: quick.respond, 2: slow.respond }, false)
  const connections = [1, 2].map(
    (unitId) => new DrivenConnection('modbus-tcp', { ...params, unitId, timeoutMs: 30_000 }),
  )
  onTestFinished(async () => {
    await Promise.all(connections.map((connection) => connection.disconnect()))
  })
  for (const connection of connections) {
    await connection.setItems([item('hr:0')], 200)
    await connection.connect()
  }
  for (const connection of connections) await eventually(() => expect(connection.shown('hr:0')).toBe(7))
})
