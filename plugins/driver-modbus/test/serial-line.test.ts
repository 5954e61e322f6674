import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { DrivenConnection, item } from '../test-support/driven-connection.ts'
import { serialDevice } from '../test-support/serial-device.ts'
import { hasSerialLines, serialLine } from '../test-support/serial-line.ts'
import { TestDevice } from '../test-support/test-device.ts'

test.skipIf(!hasSerialLines)('an answer that comes too late is not taken for the next one', async () => {
  const device = new TestDevice()
  const server = serialDevice(device.respond).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const path = await serialLine(() => `TCP:127.0.0.1:${port}`)
  const connection = new DrivenConnection('modbus-rtu', { path, timeoutMs: 1000 })
  onTestFinished(() => connection.disconnect())
  await connection.setItems([], 500)
  await connection.connect()

  device.fill('hr', 20, 0x00ff, 0)
  let answer = () => {}
  device.gate = () =>
    new Promise((resolve) => {
      answer = resolve
    })
  const setBit = (address: string) => connection.write([{ ...item(address, 'bool'), value: true }])
  expect(await setBit('hr:20.3')).toEqual([{ id: 'hr:20.3', ok: false, error: 'Timed out' }])
  const next = setBit('hr:21.3')
  answer()
  device.gate = () => undefined
  expect(await next).toEqual([{ id: 'hr:21.3', ok: true }])
  expect(device.written).toEqual(['hr:21 = 8'])
})
