import type { DriverItem } from '@zelmora/plugin-api'
import { beforeEach, expect, test, vi } from 'vitest'
import { connectTo, type DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { answerTo } from '../test-support/modbus-device.ts'
import { TestDevice } from '../test-support/test-device.ts'

let device: TestDevice
let connection: DrivenConnection
const shown = (address: string) => connection.shown(address)

beforeEach(() => {
  device = new TestDevice()
})

async function connect(items: DriverItem[], params?: object, pollMs?: number): Promise<void> {
  connection = await connectTo(device, items, params, pollMs)
}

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
