import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { DriverItem } from '@zelmora/plugin-api'
import { Connection } from '@zelmora/project-schema'
import { test as base, expect, onTestFinished } from 'vitest'
import { ModbusLink, type ModbusSettings } from '../src/modbus-link.ts'
import { DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { serialDevice } from '../test-support/serial-device.ts'
import { hasSerialLines, serialLine } from '../test-support/serial-line.ts'
import { TestDevice } from '../test-support/test-device.ts'

const test = base.skipIf(!hasSerialLines)

async function connect(
  device: TestDevice,
  items: DriverItem[],
  timeoutMs: number,
): Promise<DrivenConnection> {
  const server = serialDevice((request) => device.respond(request)).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const path = await serialLine(() => `TCP:127.0.0.1:${port}`)
  const connection = new DrivenConnection('modbus-rtu', { path, timeoutMs })
  onTestFinished(() => connection.disconnect())
  await connection.setItems(items, 5)
  await connection.connect()
  return connection
}

test('an answer that comes too late is not taken for the next one', async () => {
  const device = new TestDevice()
  const connection = await connect(device, [], 1000)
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

test('an answer that lost a byte spoils none of those after it', async () => {
  const device = new TestDevice()
  // The data contain what an answer begins with.
  device.fill('hr', 0, 0x0001, 0x0320)
  const answer = device.respond
  let isBroken = true
  device.respond = async (request) => {
    const whole = await answer(request)
    return isBroken ? whole.subarray(0, -1) : whole
  }
  const connection = await connect(device, [item('hr:0'), item('hr:1')], 300)
  await eventually(() => expect(connection.shown('hr:1')).toBe('bad CommFailure'))
  isBroken = false
  await eventually(() => expect(connection.shown('hr:1')).toBe(800))
})

test('a late answer is read when it comes, also when nothing else happens in the process', async () => {
  let lateAnswer = ''
  const path = await serialLine((folder) => {
    lateAnswer = join(folder, 'late-answer')
    const script = join(folder, 'device.sh')
    // Register 0 holds 7, then 8.
    writeFileSync(
      script,
      `head -c 8 > /dev/null
      until [ -e ${lateAnswer} ]; do sleep 0.01; done
      printf '\\001\\003\\002\\000\\007\\371\\206'
      head -c 8 > /dev/null
      printf '\\001\\003\\002\\000\\010\\271\\202'
      cat > /dev/null`,
    )
    return `EXEC:sh ${script}`
  })
  const settings = Connection.parse({
    id: 'plc',
    name: 'PLC',
    driver: 'modbus-rtu',
    params: { path, timeoutMs: 1000 },
  })
  const link = new ModbusLink(settings as ModbusSettings, () => {})
  onTestFinished(() => link.close())
  await link.open()
  await expect(link.read('hr', 0, 1)).rejects.toThrow('Timed out')
  writeFileSync(lateAnswer, '')
  expect(await link.read('hr', 0, 1)).toEqual([8])
})
