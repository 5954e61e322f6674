import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { seededRandom } from '@zelmora/basics/test-support'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { modbusDevice, type Responder } from '../test-support/modbus-device.ts'
import { serialDevice } from '../test-support/serial-device.ts'
import { hasSerialLines, serialLine } from '../test-support/serial-line.ts'
import { TestDevice } from '../test-support/test-device.ts'

/** The link stands still for seconds, as radio and Wi-Fi links do, and then delivers everything in its order. */

const OFFSETS = [0, 100, 200, 300]
/** No two registers hold the same, so that a mix-up shows. The highest bit is free for writes. */
const contentOf = (offset: number) => 0x1100 + offset
const isContentOf = (offset: number, value: number) => (value & 0x7fff) === contentOf(offset)

let device: TestDevice
/** How long the link stands still before the next request reaches the device. */
let standstillMs: () => number

beforeEach(() => {
  device = new TestDevice()
  for (const offset of OFFSETS) device.fill('hr', offset, contentOf(offset))
  standstillMs = () => 0
})
afterEach(() => {
  // In no case did a register get the content of another one.
  for (const entry of device.written) {
    const [offset, value] = entry.match(/\d+/g)!.map(Number)
    expect([entry, isContentOf(offset!, value!)]).toEqual([entry, true])
  }
})

async function openLink(driver: 'modbus-tcp' | 'modbus-rtu'): Promise<object> {
  let last: Promise<unknown> = Promise.resolve()
  const respond: Responder = (request) => {
    const answer = last.then(async () => {
      await pause(standstillMs())
      return device.respond(request)
    })
    last = answer
    return answer
  }
  const server = (driver === 'modbus-tcp' ? modbusDevice : serialDevice)(respond).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  return driver === 'modbus-tcp'
    ? { host: '127.0.0.1', port }
    : { path: await serialLine(() => `TCP:127.0.0.1:${port}`) }
}

async function connect(driver: 'modbus-tcp' | 'modbus-rtu', params: object): Promise<DrivenConnection> {
  const connection = new DrivenConnection(driver, params)
  onTestFinished(() => connection.disconnect())
  await connection.setItems(
    OFFSETS.map((offset) => item(`hr:${offset}`)),
    5,
  )
  // A busy machine may need longer for the first call than the time-out.
  await eventually(() => connection.connect())
  return connection
}

const shown = (connection: DrivenConnection) => OFFSETS.map((offset) => connection.shown(`hr:${offset}`))
const setBit = (connection: DrivenConnection, offset: number, value = true) =>
  connection.write([{ ...item(`hr:${offset}.15`, 'bool'), value }])

test.skipIf(!hasSerialLines).each([
  [1200, true],
  [2700, false],
])(
  'a bit that is set while the line stands still for %i ms is set in its own register, or refused',
  async (ms, ok) => {
    const connection = await connect('modbus-rtu', { ...(await openLink('modbus-rtu')), timeoutMs: 1000 })
    await eventually(() => expect(shown(connection)).toEqual(OFFSETS.map(contentOf)))
    const pauses = [ms]
    standstillMs = () => pauses.pop() ?? 0
    await eventually(() => expect(pauses).toEqual([]))
    expect(await setBit(connection, 200)).toMatchObject([{ ok }])
    await eventually(() => expect(shown(connection).filter((value) => typeof value !== 'number')).toEqual([]))
    expect(device.written).toEqual(ok ? [`hr:200 = ${contentOf(200) | 0x8000}`] : [])
  },
)

test.skipIf(!hasSerialLines)(
  'an answer that the last connection left is not taken for one to this',
  async () => {
    const params = { ...(await openLink('modbus-rtu')), timeoutMs: 1000 }
    const last = await connect('modbus-rtu', params)
    await eventually(() => expect(shown(last)).toEqual(OFFSETS.map(contentOf)))
    standstillMs = () => 200
    await pause(100)
    await last.disconnect()
    const next = await connect('modbus-rtu', params)
    await eventually(() => expect(shown(next)).toEqual(OFFSETS.map(contentOf)))
  },
)

test.each([
  ['modbus-rtu', 100, 1],
  ['modbus-rtu', 100, 2],
  ['modbus-tcp', 100, 3],
] as const)(
  'over %s no answer passes for another one (time-out %i ms, seed %i)',
  async (driver, timeoutMs, seed) => {
    if (driver === 'modbus-rtu' && !hasSerialLines) return
    const random = seededRandom(seed)
    const connection = await connect(driver, { ...(await openLink(driver)), timeoutMs })
    standstillMs = () => (random(12) === 0 ? random(6 * timeoutMs) : random(5))
    const results = { written: 0, failed: 0 }
    for (let step = 0; step < 40; step += 1) {
      const [result] = await setBit(connection, OFFSETS[random(OFFSETS.length)]!, random(2) === 0)
      results[result!.ok ? 'written' : 'failed'] += 1
      const values = shown(connection)
      for (const [index, value] of values.entries()) {
        if (typeof value === 'number')
          expect([value, isContentOf(OFFSETS[index]!, value)]).toEqual([value, true])
      }
    }
    expect(results.written).toBeGreaterThan(results.failed)
  },
)

test.skipIf(!hasSerialLines)(
  'a time-out that is too short for the line gives no values, instead of wrong ones',
  async () => {
    const connection = await connect('modbus-rtu', { ...(await openLink('modbus-rtu')), timeoutMs: 100 })
    await eventually(() => expect(shown(connection)).toEqual(OFFSETS.map(contentOf)))
    standstillMs = () => 250
    await eventually(() => expect(shown(connection)).toEqual(OFFSETS.map(() => 'bad CommFailure')))
    for (let step = 0; step < 40; step += 1) {
      await pause(50)
      expect(shown(connection)).toEqual(OFFSETS.map(() => 'bad CommFailure'))
    }
    standstillMs = () => 0
    await eventually(() => expect(shown(connection)).toEqual(OFFSETS.map(contentOf)))
  },
)
