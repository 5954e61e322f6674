import { canMakeNetworks, DistantPlace } from '@zelmora/project-schema/test-support'
import { expect, onTestFinished, test } from 'vitest'
import { DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { TestDevice } from '../test-support/test-device.ts'

async function startDevice(): Promise<{ device: TestDevice; port: number }> {
  const device = new TestDevice()
  onTestFinished(() => device.close())
  device.fill('hr', 0, 7, 0)
  device.fill('coil', 0, 0)
  return { device, port: await device.listen() }
}

async function connect(params: object): Promise<DrivenConnection> {
  const connection = new DrivenConnection('modbus-tcp', params)
  onTestFinished(() => connection.disconnect())
  await connection.setItems([item('hr:0')], 5)
  await connection.connect()
  return connection
}

test.skipIf(!canMakeNetworks)('a gateway that takes one connection is reached after an outage', async () => {
  const { port } = await startDevice()
  const place = await DistantPlace.of(port)
  onTestFinished(() => place.close())
  const { host } = place
  const before = await connect({ host, port: place.port, timeoutMs: 20_000 })
  await eventually(() => expect(before.shown('hr:0')).toBe(7))
  place.pullCable()
  await before.disconnect()
  // Nothing tries to tell the device of the end, ever more slowly.
  expect(place.connections()).toBe('')
  place.plugCableIn()
  const after = await connect({ host, port: place.port, timeoutMs: 20_000 })
  await eventually(() => expect(after.shown('hr:0')).toBe(7))
})
