import { setImmediate as answerSent, setTimeout as pause } from 'node:timers/promises'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { connectTo, DrivenConnection, eventually, item } from '../test-support/driven-connection.ts'
import { TestDevice } from '../test-support/test-device.ts'

let device: TestDevice

beforeEach(() => {
  device = new TestDevice()
  device.fill('hr', 0, 7, 0)
  device.fill('hr', 50, 8)
})

const items = [item('hr:0'), item('hr:50')]

/** Notes every value that is bad. */
function badValues(connection: DrivenConnection): unknown[] {
  const bad: unknown[] = []
  const set = connection.values.set.bind(connection.values)
  connection.values.set = (id, value) => {
    if (value.q === 'bad') bad.push([id, value.sub])
    return set(id, value)
  }
  return bad
}

test('connections to one place share a connection, and each ends by itself', async () => {
  const first = await connectTo(device, items)
  await eventually(() => expect(first.shown('hr:50')).toBe(8))
  const { host, port } = { host: '127.0.0.1', port: device.port }
  const others = [1, 2].map((unitId) => new DrivenConnection('modbus-tcp', { host, port, unitId }))
  onTestFinished(async () => void (await Promise.all(others.map((other) => other.disconnect()))))
  for (const other of others) {
    await other.setItems(items, 5)
    await other.connect()
    await eventually(() => expect(other.shown('hr:50')).toBe(8))
  }
  expect(device.links).toBe(1)
  const bad = badValues(others[1]!)
  await first.disconnect()
  await others[0]!.disconnect()
  device.places.set('hr:50', 9)
  await eventually(() => expect(others[1]!.shown('hr:50')).toBe(9))
  expect([device.links, bad]).toEqual([1, []])
  await others[1]!.disconnect()
  await eventually(() => expect(device.links).toBe(0))
})

test.each([
  ['at once', 0],
  ['when it was idle for a moment', 5],
  ['when it was idle for a while', 30],
])('a device that ends the connection after an answer, %s, is read and written', async (_when, afterMs) => {
  const { respond } = device
  const endWhenIdle = async () => {
    const asked = device.requests.length
    await answerSent()
    // On a busy machine, a single timer would end before what has come meanwhile is read.
    for (let ms = 0; ms < afterMs; ms += 1) await pause(1)
    if (device.requests.length === asked) device.dropLinks()
  }
  device.respond = async (request) => {
    const answer = await respond(request)
    void endWhenIdle()
    return answer
  }
  const connection = await connectTo(device, items, {}, 50)
  const bad = badValues(connection)
  await eventually(() => expect(device.requests.length).toBeGreaterThan(10))
  for (const value of [1, 2, 3, 4]) {
    expect(await connection.write([{ ...item('hr:1'), value }])).toMatchObject([{ ok: true }])
  }
  expect([bad, connection.statuses]).toEqual([[], ['connecting', 'connected']])
})

test('a device that ends each connection after some answers gets all writes', async () => {
  const { respond } = device
  let answers = 0
  const end = () => {
    answers = 0
    device.dropLinks()
  }
  device.respond = async (request) => {
    if (answers === 5) return new Promise(() => {})
    answers += 1
    if (answers === 5) setTimeout(end, 5)
    return respond(request)
  }
  const connection = await connectTo(device, items, {}, 50)
  const bad = badValues(connection)
  await eventually(() => expect(device.requests.length).toBeGreaterThan(10))
  for (const value of [1, 2, 3, 4, 5, 6, 7, 8]) {
    expect(await connection.write([{ ...item('hr:1'), value }])).toMatchObject([{ ok: true }])
  }
  expect([bad, connection.statuses]).toEqual([[], ['connecting', 'connected']])
})

test('a write that is lost with its connection spoils nothing else', async () => {
  const connection = await connectTo(device, items, {}, 50)
  await eventually(() => expect(connection.shown('hr:50')).toBe(8))
  const bad = badValues(connection)
  device.gate = ([functionCode]) => {
    if (functionCode === 6) device.dropLinks()
    return undefined
  }
  const write = () => connection.write([{ ...item('hr:1'), value: 1 }])
  expect(await write()).toMatchObject([{ ok: false, error: expect.stringMatching(/^sent, but not/) }])
  device.gate = () => undefined
  expect(await write()).toMatchObject([{ ok: true }])
  expect([bad, connection.statuses]).toEqual([[], ['connecting', 'connected']])
})

test.each([[[0xff, 0xfe]], [[0, 0]], [[0, 1, 0]]])('stray bytes (%j) spoil no answer', async (bytes) => {
  const connection = await connectTo(device, items, { timeoutMs: 2000 })
  await eventually(() => expect(connection.shown('hr:50')).toBe(8))
  const bad = badValues(connection)
  device.babble(...bytes)
  device.fill('hr', 0, 9, 0)
  device.fill('hr', 50, 10)
  await eventually(() => expect(items.map(({ id }) => connection.shown(id))).toEqual([9, 10]))
  expect(await connection.write([{ ...item('hr:1'), value: 5 }])).toMatchObject([{ ok: true }])
  expect(bad).toEqual([])
})

test('a device that needs a pause after each answer is written once that is known', async () => {
  const { respond } = device
  let answeredAt = 0
  device.respond = async (request) => {
    if (performance.now() - answeredAt < 40) return new Promise(() => {})
    const answer = await respond(request)
    answeredAt = performance.now()
    return answer
  }
  const connection = await connectTo(device, [], { timeoutMs: 200 })
  await eventually(async () => {
    for (const value of [1, 2, 3]) {
      expect(await connection.write([{ ...item('hr:1'), value }])).toMatchObject([{ ok: true }])
    }
  })
})
