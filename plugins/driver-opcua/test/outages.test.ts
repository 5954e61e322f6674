import { Cable } from '@zelmora/basics/test-support'
import { ClientMonitoredItemGroup } from 'node-opcua-client'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  cable,
  connect,
  eventually,
  item,
  port,
  server,
  shown,
  soon,
  statuses,
  switchOutputOn,
} from '../test-support/served-connection.ts'
import { startTestServer } from '../test-support/test-server.ts'

vi.mock('node:timers/promises', () => import('../test-support/hurried-timers.ts'))

test('a lost link shows at once, comes back by itself, and brings no late write', async () => {
  const connection = await connect(['Double', 'Int16'])
  await eventually(() => expect(shown('Double')).toBe(1.5))
  const before = server.nodes.get('Int16')!.readValue().value.value
  cable.cut()
  await eventually(() => expect(shown('Double')).toBe('CommFailure'))
  expect(await connection.write([{ ...item('Int16'), value: 77 }], soon())).toMatchObject([{ ok: false }])
  await eventually(() => expect(statuses.at(-1)).toMatch(/^backoff retrying: ECONNREFUSED: /))
  await cable.open(port)
  await eventually(() => expect(statuses.at(-1)).toBe('connected'))
  await eventually(() => expect(shown('Double')).toBe(1.5))
  expect(server.nodes.get('Int16')!.readValue().value.value).toBe(before)
})

test('while an output is on, a silent link is replaced as soon as a write has found it so', async () => {
  const connection = await connect(['Double', 'Int16'])
  await eventually(() => expect(shown('Double')).toBe(1.5))
  switchOutputOn()
  cable.isDead = true
  const off = () => connection.write([{ ...item('Int16'), value: 0 }], soon())
  expect(await off()).toMatchObject([{ ok: false, error: 'write timeout' }])
  expect(statuses.at(-1)).toBe('backoff retrying: ConnectionLost: the link to the server was lost')
  cable.isDead = false
  await eventually(() => expect(statuses.at(-1)).toBe('connected'))
  expect(await off()).toMatchObject([{ ok: true }])
})

test('while an output is on, the server is called again twice a second', async () => {
  await connect(['Double'])
  switchOutputOn()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const lostAt = Date.now()
  cable.cut()
  await eventually(() => expect(statuses.length).toBeGreaterThan(8))
  expect(Date.now() - lostAt).toBeLessThan(6000)
  await cable.open(port)
  await eventually(() => expect(statuses.at(-1)).toBe('connected'))
})

test('a server with a single place is reached again after each outage', async () => {
  const small = await startTestServer(0, { mostSessions: 1 })
  const line = new Cable(small.port)
  onTestFinished(async () => {
    line.cut()
    await small.close()
  })
  const linePort = await line.open()
  await connect(['Double'], { endpointUrl: `opc.tcp://127.0.0.1:${linePort}` })
  for (let outage = 0; outage < 3; outage += 1) {
    await eventually(() => expect(shown('Double')).toBe(1.5))
    line.cut()
    await eventually(() => expect(shown('Double')).toBe('CommFailure'))
    await line.open(linePort)
  }
  await eventually(() => expect(shown('Double')).toBe(1.5))
})

test('a server that has restarted is reached again, though it knows the old session no more', async () => {
  const [before, after] = [await startTestServer(0), await startTestServer(0)]
  const lines = [new Cable(before.port), new Cable(after.port)] as const
  onTestFinished(async () => {
    lines[1].cut()
    await after.close()
  })
  const linePort = await lines[0].open()
  await connect(['Double'], { endpointUrl: `opc.tcp://127.0.0.1:${linePort}` })
  await eventually(() => expect(shown('Double')).toBe(1.5))
  lines[0].cut()
  await before.close()
  await eventually(() => expect(shown('Double')).toBe('CommFailure'))
  await lines[1].open(linePort)
  await eventually(() => expect(shown('Double')).toBe(1.5))
})

test('a server that falls silent is given up, though its link stays open', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  await connect(['Double'])
  await eventually(() => expect(shown('Double')).toBe(1.5))
  cable.isDead = true
  vi.advanceTimersByTime(10_500)
  await eventually(() =>
    expect(statuses.at(-1)).toMatch(/^error BadTimeout: the server was silent for \d+ s$/),
  )
  expect(shown('Double')).toBe('CommFailure')
  cable.cut()
})

test('a server with keep-alives rarer than its session time-out sends values, and shows when it drops them', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const quickly = (check: () => void) =>
    eventually(() => {
      vi.advanceTimersByTime(200)
      check()
    })
  await connect(['Double'], { publishingIntervalMs: 30_000 })
  await quickly(() => expect(shown('Double')).toBe(1.5))
  server.dropSubscriptions()
  await quickly(() => expect(statuses.at(-1)).toMatch(/^error SubscriptionEnded: /))
  expect(shown('Double')).toBe('CommFailure')
})

test('a subscription that ends before the first values come leaves no connection without news', async () => {
  const { create } = ClientMonitoredItemGroup
  const monitored = vi.spyOn(ClientMonitoredItemGroup, 'create')
  onTestFinished(() => monitored.mockRestore())
  monitored.mockImplementationOnce((subscription, ...rest) => {
    void subscription.terminate()
    return create(subscription, ...rest)
  })
  await expect(connect(['Double'])).rejects.toThrow(/subscription/i)
})
