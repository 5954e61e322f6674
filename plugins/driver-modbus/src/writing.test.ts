import type { DriverItem } from '@zelmora/plugin-api'
import { beforeEach, expect, test, vi } from 'vitest'
import { connectTo, type DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { TestDevice } from '../test-support/test-device.ts'

let device: TestDevice
let connection: DrivenConnection

beforeEach(() => {
  device = new TestDevice()
})

async function connect(items: DriverItem[], params?: object, pollMs?: number): Promise<void> {
  connection = await connectTo(device, items, params, pollMs)
}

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
  [item('hr:99'), 1, 'IllegalDataAddress: Modbus exception 2: the device lacks this register'],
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

test('a write that gets no turn in time fails then, and not only when its turn comes', async () => {
  device.fill('hr', 0, 0)
  device.gate = () => new Promise(() => {})
  await connect([item('hr:0')])
  await eventually(() => expect(device.requests).toHaveLength(1))
  const late = connection.write([{ ...item('hr:0'), value: 1 }], performance.now() + 50)
  expect(await late).toEqual([{ id: 'hr:0', ok: false, error: 'write timeout' }])
  // Only the write has failed: the question before it still waits for its answer.
  expect(connection.diagnostics().errors).toBe(1)
})

test('a confirmation of another write is no success', async () => {
  device.fill('hr', 0, 0)
  await connect([])
  const { respond } = device
  device.respond = async (request) => (request[0] === 6 ? Buffer.from([6, 0, 0, 0, 99]) : respond(request))
  const [result] = await connection.write([{ ...item('hr:0'), value: 7 }])
  expect(result).toMatchObject({ ok: false, error: expect.stringContaining('confirmed another write') })
})

test.each<[string, [string, unknown][], number]>([
  [
    'two bits',
    [
      ['hr:0.0', false],
      ['hr:0.1', false],
    ],
    0b100,
  ],
  [
    'a register and one of its bits',
    [
      ['hr:0', 0b1000],
      ['hr:0.0', true],
    ],
    0b1001,
  ],
])('a controller that takes writes at the end of its cycle keeps %s', async (_name, writes, expected) => {
  vi.useFakeTimers({ toFake: ['performance'] })
  device.fill('hr', 0, 0b111)
  await connect([])
  // The cycle ends with every third read.
  let written: (() => void)[] = []
  let reads = 0
  const write = device.write.bind(device)
  device.write = (...value) => written.push(() => write(...value)) > 0
  device.gate = async ([code]) => {
    if (code !== 3 || ++reads % 3 > 0) return
    for (const take of written) take()
    written = []
  }
  const results = await Promise.all(
    writes.map(([address, value]) =>
      connection.write([{ ...item(address, typeof value === 'boolean' ? 'bool' : 'uint16'), value }]),
    ),
  )
  expect(results.flat().map(({ ok }) => ok)).toEqual([true, true])
  for (const take of written) take()
  expect(device.places.get('hr:0')).toBe(expected)
})

test('a register that never shows what was written to it takes the next bit all the same', async () => {
  device.fill('hr', 0, 0)
  await connect([])
  device.write = (_area, _offset, value) => device.written.push(String(value)) > 0
  const bits = ['hr:0.0', 'hr:0.1'].map((address) => ({ ...item(address, 'bool'), value: true }))
  expect((await connection.write(bits)).map(({ ok }) => ok)).toEqual([true, true])
  expect(device.written).toEqual(['1', '2'])
})

/** Lets the device answer its next writes with refusals. Answers a function that ends this. */
function refuseWrites(code: number, times: number): () => void {
  const { respond } = device
  let left = times
  device.respond = async (request) => {
    if (request[0]! <= 4 || left === 0) return respond(request)
    left -= 1
    return Buffer.from([request[0]! | 0x80, code])
  }
  return () => {
    left = 0
  }
}

const BUSY = 6
const ACCEPTED = 5

test('a device that is busy gets each write again, in the order in which they were asked for', async () => {
  device.fill('hr', 0, 0b11)
  device.fill('coil', 0, 1)
  await connect([])
  refuseWrites(BUSY, 3)
  const results = await connection.write([
    { ...item('hr:0.1', 'bool'), value: false },
    { ...item('coil:0', 'bool'), value: false },
  ])
  expect(results.map(({ ok }) => ok)).toEqual([true, true])
  expect(device.written).toEqual(['hr:0 = 1', 'coil:0 = 0'])
})

test.each([
  ['for 2 s at most', 10_000, 2001],
  ['until the write is too old', 1000, 1000],
])('a device that stays busy is asked again %s', async (_name, startWithinMs, passedMs) => {
  vi.useFakeTimers({ toFake: ['performance'] })
  device.fill('coil', 0, 0)
  await connect([])
  refuseWrites(BUSY, Number.POSITIVE_INFINITY)
  const write = [{ ...item('coil:0', 'bool'), value: true }]
  const written = connection.write(write, performance.now() + startWithinMs)
  await new Promise((resolve) => setTimeout(resolve, 100))
  vi.advanceTimersByTime(passedMs)
  expect(await written).toMatchObject([{ ok: false, error: expect.stringMatching(/^ServerDeviceBusy: /) }])
})

test('behind a busy device, what an operator holds does not go on late', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  device.fill('hr', 0, 0)
  device.fill('coil', 0, 0)
  await connect([])
  connection.heldOutputs.add('coil:0')
  const getReady = refuseWrites(BUSY, Number.POSITIVE_INFINITY)
  const write = (target: DriverItem, value: unknown) => connection.write([{ ...target, value }])
  const setpoint = write(item('hr:0'), 7)
  const on = write(item('coil:0', 'bool'), true)
  const off = write(item('coil:0', 'bool'), false)
  await new Promise((resolve) => setTimeout(resolve, 100))
  vi.advanceTimersByTime(501)
  getReady()
  expect(await Promise.all([setpoint, on, off])).toMatchObject([
    [{ ok: true }],
    [{ ok: false }],
    [{ ok: true }],
  ])
  expect(device.written).toEqual(['hr:0 = 7', 'coil:0 = 0'])
})

test('what a busy device has not taken is not sent any more once a newer value waits', async () => {
  device.fill('coil', 0, 0)
  await connect([])
  refuseWrites(BUSY, 1)
  const write = (value: boolean) => connection.write([{ ...item('coil:0', 'bool'), value }])
  expect(await Promise.all([write(true), write(false)])).toMatchObject([[{ ok: false }], [{ ok: true }]])
  expect(device.written).toEqual(['coil:0 = 0'])
})

test('a write that the device has accepted and will carry out is no failure', async () => {
  device.fill('coil', 0, 0)
  await connect([])
  refuseWrites(ACCEPTED, 1)
  expect(await connection.write([{ ...item('coil:0', 'bool'), value: true }])).toMatchObject([{ ok: true }])
})

test('a device that lacks the functions for single values is written by those for several', async () => {
  device.fill('hr', 0, 0)
  device.fill('coil', 0, 0)
  await connect([])
  const { respond } = device
  device.respond = (request) =>
    [5, 6].includes(request[0]!) ? Promise.resolve(Buffer.from([request[0]! | 0x80, 1])) : respond(request)
  for (const value of [1, 0]) {
    const results = await connection.write([
      { ...item('hr:0'), value },
      { ...item('coil:0', 'bool'), value },
    ])
    expect(results.map(({ ok }) => ok)).toEqual([true, true])
  }
  expect(device.written).toEqual(['hr:0 = 1', 'coil:0 = 1', 'hr:0 = 0', 'coil:0 = 0'])
})

test('a write that was answered while this process stood still is done', async () => {
  device.fill('hr', 0, 0)
  await connect([], { timeoutMs: 1000 })
  const { respond } = device
  device.respond = async (request) => {
    if (request[0] === 6)
      setImmediate(() => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1200))
    return respond(request)
  }
  expect(await connection.write([{ ...item('hr:0'), value: 7 }])).toEqual([{ id: 'hr:0', ok: true }])
})
