import type { DriverItem } from '@zelmora/plugin-api'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { answerTo } from '../test-support/modbus-device.ts'
import { TestDevice } from '../test-support/test-device.ts'

let device: TestDevice
let connection: DrivenConnection
const shown = (address: string) => connection.shown(address)

async function connect(items: DriverItem[], params: object = {}, pollMs = 5): Promise<void> {
  const port = await device.listen()
  connection = new DrivenConnection('modbus-tcp', { host: '127.0.0.1', port, timeoutMs: 20_000, ...params })
  await connection.setItems(items, pollMs)
  await connection.connect()
}

beforeEach(() => {
  device = new TestDevice()
})
afterEach(async () => {
  vi.useRealTimers()
  device.gate = () => undefined
  await connection.disconnect()
  device.close()
})

test('reads every area and type', async () => {
  device.fill('hr', 0, 0xffff, 0x3fc0, 0, 0b1000, 7)
  device.fill('ir', 3, 0x7fc0, 0)
  device.fill('coil', 0, 0, 1)
  device.fill('di', 9, 1)
  await connect([
    item('hr:0', 'int16'),
    item('hr:1', 'float32'),
    item('hr:3.3', 'bool'),
    item('hr:3.2', 'bool'),
    item('hr:4', 'bool'),
    item('ir:3', 'float32'),
    item('coil:1', 'bool'),
    item('di:9', 'bool'),
    item('di:70', 'bool'),
  ])
  await eventually(() => expect(connection.values.size).toBe(9))
  expect([...connection.values.keys()].map((address) => [address, shown(address)])).toEqual([
    ['hr:0', -1],
    ['hr:1', 1.5],
    ['hr:3.3', true],
    ['hr:3.2', false],
    ['hr:4', 7],
    ['ir:3', 'bad NotANumber'],
    ['coil:1', true],
    ['di:9', true],
    ['di:70', 'bad IllegalDataAddress'],
  ])
  expect(connection.diagnostics()).toMatchObject({
    status: 'connected',
    lastError: expect.stringMatching(/^IllegalDataAddress: /),
  })
})

test('a register that the device lacks spoils no tag but its own', async () => {
  device.fill('hr', 0, 11)
  device.fill('hr', 5, 55)
  await connect([item('hr:0'), item('hr:5'), item('hr:7')])
  await eventually(() => expect(connection.values.size).toBe(3))
  expect(['hr:0', 'hr:5', 'hr:7'].map(shown)).toEqual([11, 55, 'bad IllegalDataAddress'])
  // The device is asked for the refused block only once.
  expect(device.requests.filter((request) => request === '3:0+8')).toHaveLength(1)
})

test('a tag that Modbus cannot serve spoils no other', async () => {
  device.fill('hr', 0, 11)
  await connect([item('hr:x'), item('hr:0'), item('hr:5', 'string')])
  await eventually(() => expect(shown('hr:0')).toBe(11))
  expect(['hr:x', 'hr:5'].map(shown)).toEqual(['bad InvalidAddress', 'bad InvalidAddress'])
  expect(connection.diagnostics().lastError).toMatch(/^InvalidAddress: Data type string not supported/)
})

test.each<[DriverItem, unknown, string[] | string]>([
  [item('hr:0', 'float32'), 1.5, ['hr:0 = 16320', 'hr:1 = 0']],
  [item('hr:0'), 7, ['hr:0 = 7']],
  [item('hr:0', 'bool'), true, ['hr:0 = 1']],
  [item('hr:3.3', 'bool'), true, ['hr:3 = 9']],
  [item('hr:3.0', 'bool'), false, ['hr:3 = 0']],
  [item('coil:0', 'bool'), 5, ['coil:0 = 1']],
  [item('hr:0'), -1, 'Cannot encode -1 as uint16: outside 0..65535'],
  [item('hr:0'), null, 'Refusing to write an empty (null) value'],
  [item('ir:5'), 1, 'Area ir is read-only'],
  [
    item('hr:99'),
    1,
    'IllegalDataAddress: Modbus exception 2: Illegal data address (register not supported by device)',
  ],
])('writes %j', async (target, value, expected) => {
  device.fill('hr', 0, 0, 0, 0, 1)
  device.fill('coil', 0, 0)
  await connect([])
  const [result] = await connection.write([{ ...target, value }])
  expect(result!.error ?? device.written).toEqual(expected)
  expect(result!.ok).toBe(typeof expected !== 'string')
})

test('two bits of one register, written at once, are both set', async () => {
  device.fill('hr', 100, 0)
  await connect([item('hr:100')])
  const bits = ['hr:100.3', 'hr:100.4'].map((address) => item(address, 'bool'))
  await Promise.all(bits.map((bit) => connection.write([{ ...bit, value: true }])))
  expect(device.places.get('hr:100')).toBe(0b11000)
})

test('a write waits for one request, not for the whole poll, and is not sent when it comes too late', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  for (let block = 0; block < 5; block += 1) device.fill('hr', 100 * block, 0)
  let answer = () => {}
  device.gate = (request) => (request[0] === 3 ? new Promise((resolve) => (answer = resolve)) : undefined)
  await connect([0, 1, 2, 3, 4].map((block) => item(`hr:${100 * block}`)))
  await eventually(() => expect(device.requests).toEqual(['3:0+1']))
  const inTime = connection.write([{ ...item('hr:0'), value: 1 }])
  answer()
  expect(await inTime).toEqual([{ id: 'hr:0', ok: true }])
  expect(device.requests.slice(0, 2)).toEqual(['3:0+1', '6:0+1'])

  await eventually(() => expect(device.requests).toHaveLength(3))
  const startBefore = performance.now() + 100
  const late = connection.write([{ ...item('hr:0'), value: 2 }], startBefore)
  const lateBit = connection.write([{ ...item('hr:0.5', 'bool'), value: true }], startBefore)
  vi.advanceTimersByTime(101)
  answer()
  expect(await Promise.all([late, lateBit])).toEqual([
    [{ id: 'hr:0', ok: false, error: 'write timeout' }],
    [{ id: 'hr:0.5', ok: false, error: 'write timeout' }],
  ])
  expect(device.written).toEqual(['hr:0 = 1'])
})

test('a confirmation of another write is no success', async () => {
  device.fill('hr', 0, 0)
  await connect([])
  const { respond } = device
  device.respond = async (request) => (request[0] === 6 ? Buffer.from([6, 0, 0, 0, 99]) : respond(request))
  const [result] = await connection.write([{ ...item('hr:0'), value: 7 }])
  expect(result).toMatchObject({ ok: false, error: expect.stringContaining('confirmed another write') })
})

test('an answer with less than was asked for is no value', async () => {
  device.fill('hr', 0, 0, 7)
  device.fill('coil', 0, ...Array(9).fill(1))
  // The telegrams keep their length, but announce less data.
  device.respond = async (request) => {
    const answer = answerTo(request, device)
    answer[1]! >>= 1
    return answer
  }
  await connect([item('hr:0', 'int32'), item('coil:0', 'bool'), item('coil:8', 'bool')])
  await eventually(() => expect(connection.values.size).toBe(3))
  expect(['hr:0', 'coil:0', 'coil:8'].map(shown)).toEqual(Array(3).fill('bad CommFailure'))
})

test('a link that closes ends everything at once', async () => {
  device.fill('hr', 0, 1)
  await connect([item('hr:0')], {}, 60_000)
  await eventually(() => expect(shown('hr:0')).toBe(1))
  device.gate = () => new Promise(() => {})
  const unanswered = connection.write([{ ...item('hr:0'), value: 7 }])
  await eventually(() => expect(device.requests).toContain('6:0+7'))
  device.dropLinks()
  expect(await unanswered).toMatchObject([{ ok: false }])
  expect(shown('hr:0')).toBe('bad CommFailure')
  expect(connection.statuses).toEqual([
    'connecting',
    'connected',
    expect.stringMatching(/^error (closed|ECONNRESET): /),
  ])
})

test('silence makes values bad, and after half a minute the link is given up', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  device.fill('hr', 0, 1)
  device.fill('hr', 500, 5)
  await connect([item('hr:0'), item('hr:500')], { timeoutMs: 100 })
  await eventually(() => expect([shown('hr:0'), shown('hr:500')]).toEqual([1, 5]))
  device.gate = () => new Promise(() => {})
  await eventually(() =>
    expect([shown('hr:0'), shown('hr:500')]).toEqual(['bad CommFailure', 'bad CommFailure']),
  )
  expect(connection.statuses.at(-1)).toBe('connected')
  vi.advanceTimersByTime(30_001)
  await eventually(() => expect(connection.statuses.at(-1)).toBe('error ETIMEDOUT: no answer for 30 s'))
})
