import type { ConnectionState, EngineEvent, RpcRequest, UiPatch, Vqt } from '@zelmora/plugin-api'
import { expect, test, vi } from 'vitest'
import { settled, WindowTestClock } from '../../test-support/window-test-clock.ts'
import { EngineClient } from './engine-client.ts'

const good = (v: Vqt['v'], ts = 0): Vqt => ({ v, q: 'good', ts })

/** A client with a played engine, which answers only as the test tells it. */
function connect(answers: Record<string, (params: never) => unknown> = {}) {
  const clock = new WindowTestClock()
  const requests: RpcRequest[] = []
  let receive: (frame: unknown) => void = () => {}
  const client = new EngineClient(
    {
      send(request) {
        requests.push(request)
        const answer = answers[request.method]
        if (answer) queueMicrotask(() => receive({ id: request.id, result: answer(request.params as never) }))
      },
      onMessage(callback) {
        receive = callback
      },
    },
    clock,
  )
  return {
    client,
    clock,
    requests,
    receive: (frame: unknown) => receive(frame),
    event: (event: EngineEvent) => receive(event),
    /** The tag names in each request of a method. */
    names: (method: string) =>
      requests.filter((request) => request.method === method).map(({ params }) => params?.names),
  }
}

const nothing = () => {}
const subscribeAll = { 'tags.subscribe': () => ({}) }

test('answers each request with its own reply, and fails those that wait when the connection closes', async () => {
  const { client, receive } = connect()
  const [first, second, third] = [
    client.call('session.ping'),
    client.call('project.info'),
    client.call('users.list'),
  ]
  receive({ id: 2, result: null })
  receive({ id: 1, error: { code: 'busy', message: 'Busy now' } })
  await expect(first).rejects.toMatchObject({ code: 'busy', message: 'Busy now' })
  expect(await second).toBeNull()
  receive({ event: 'disconnected' })
  const lost = { code: 'disconnected', message: 'Connection to the engine closed' }
  await expect(third).rejects.toMatchObject(lost)
  receive({ id: 99, result: 'of nobody' })
})

test('subscribes what is watched in one request, and ends it in one, two seconds after the last watch', async () => {
  const { client, clock, names } = connect(subscribeAll)
  const releases = ['A', 'B', 'A'].map((name) => client.watch(name, nothing))
  await clock.pass(16)
  expect(names('tags.subscribe')).toEqual([['A', 'B']])
  releases[0]!()
  await clock.pass(5000)
  releases[1]!()
  releases[2]!()
  await clock.pass(1999)
  expect(names('tags.unsubscribe')).toEqual([])
  await clock.pass(20)
  expect(names('tags.unsubscribe')).toEqual([['B', 'A']])
})

test('asks for many tags in several requests, and unsubscribes in several', async () => {
  const { client, clock, names } = connect({
    'tags.subscribe': ({ names }: { names: string[] }) =>
      Object.fromEntries(names.map((name) => [name, good(1)])),
  })
  const tags = Array.from({ length: 2500 }, (_, index) => `T${index}`)
  const releases = tags.map((name) => client.watch(name, nothing))
  await clock.pass(16)
  const parts = [tags.slice(0, 1000), tags.slice(1000, 2000), tags.slice(2000)]
  expect(names('tags.subscribe')).toEqual(parts)
  expect([...client.values.keys()]).toEqual(tags)
  client.resubscribe()
  expect(names('tags.subscribe')).toEqual([...parts, ...parts])
  for (const release of releases) release()
  await clock.pass(2100)
  expect(names('tags.unsubscribe')).toEqual(parts)
})

test('a tag that is watched again in time stays subscribed', async () => {
  const { client, clock, names } = connect(subscribeAll)
  const release = client.watch('A', nothing)
  await clock.pass(100)
  release()
  await clock.pass(1500)
  const again = client.watch('A', nothing)
  await clock.pass(5000)
  expect(names('tags.subscribe')).toEqual([['A'], ['A']])
  expect(names('tags.unsubscribe')).toEqual([])
  again()
  await clock.pass(1000)
  client.watch('B', nothing)()
  await clock.pass(1100)
  expect(names('tags.unsubscribe')).toEqual([['A']])
  await clock.pass(1000)
  expect(names('tags.unsubscribe')).toEqual([['A'], ['B']])
})

test('holds the value of a tag only while it is watched and the engine has one', async () => {
  let known: Record<string, Vqt> = { A: good(1) }
  const { client, clock, event } = connect({ 'tags.subscribe': () => known })
  const changed = vi.fn()
  const release = client.watch('A', changed)
  client.watch('Gone', changed)
  expect(client.answered('Gone')).toBe(false)
  await clock.pass(16)
  expect([client.values.get('A')?.v, client.values.has('Gone'), client.answered('Gone')]).toEqual([
    1,
    false,
    true,
  ])
  expect(changed).toHaveBeenCalledTimes(2)
  event({ event: 'tags', data: { A: good(2), Other: good(3) } })
  expect([...client.values.keys()]).toEqual(['A'])
  known = {}
  client.resubscribe()
  await settled()
  expect(client.values.has('A')).toBe(false)
  event({ event: 'tags', data: { A: good(4) } })
  release()
  await clock.pass(2100)
  expect(client.values.has('A')).toBe(false)
})

test('keeps the history of a tag from the first time that it is asked for', async () => {
  const { client, clock, event } = connect({ 'tags.subscribe': () => ({ A: good(7, 1) }) })
  client.watch('A', nothing)
  await clock.pass(16)
  expect(client.history('A')).toEqual([{ ts: 1, v: 7 }])
  expect(client.history('A')).toBe(client.history('A'))
  event({ event: 'tags', data: { A: good(true, 2) } })
  event({ event: 'tags', data: { A: good('text', 3) } })
  event({ event: 'tags', data: { A: { v: 5, q: 'bad', ts: 4 } } })
  expect(client.history('A')).toEqual([
    { ts: 1, v: 7 },
    { ts: 2, v: 1 },
    { ts: 4, v: 5, bad: true },
  ])
  for (let ts = 5; ts < 603; ts++) event({ event: 'tags', data: { A: good(ts, ts) } })
  const points = client.history('A')
  expect([points.length, points[0], points[1], points.at(-1)]).toEqual([
    600,
    { ts: 2, v: 1 },
    { ts: 4, v: 5, bad: true },
    { ts: 602, v: 602 },
  ])
})

test('trusts no value of an engine that is silent for five seconds, and asks again once it speaks', async () => {
  const { client, clock, event, names } = connect({ 'tags.subscribe': () => ({ A: good(1) }) })
  client.watch('A', nothing)
  await clock.pass(16)
  await clock.pass(4000)
  const plc = { id: 'plc', diag: { status: 'connected' } } as ConnectionState
  event({ event: 'connections', data: [plc] })
  await clock.pass(4000)
  expect(client.values.get('A')?.q).toBe('good')
  expect(client.connections).toEqual([plc])
  await clock.pass(1000)
  expect(client.values.get('A')).toMatchObject({ v: 1, q: 'bad', sub: 'CommFailure' })
  expect(client.connections[0]?.diag.status).toBe('connecting')
  event({ event: 'connections', data: [] })
  await settled()
  expect(client.values.get('A')?.q).toBe('good')
  expect(names('tags.subscribe')).toEqual([['A'], ['A']])
})

test('a silent engine is given no command but those that end an output', async () => {
  const { client, clock, event, requests } = connect()
  const write = (options?: object) => client.call('tags.write', { name: 'A', value: 1 }, options)
  event({ event: 'alive', data: { at: 42 } })
  void write()
  await clock.pass(5000)
  await expect(write()).rejects.toMatchObject({ code: 'too_late' })
  void write({ evenLate: true })
  expect(requests).toMatchObject([
    { method: 'session.taken', params: { at: 42 }, background: true },
    { method: 'tags.write', heard: 42 },
    { method: 'tags.write' },
  ])
  expect(requests[2]).not.toHaveProperty('heard')
})

test('a closed client tells its listeners once, refuses requests and hears nothing more', async () => {
  const { client, event, clock } = connect()
  const lost = vi.fn()
  client.on('disconnected', lost)
  client.close()
  client.close()
  event({ event: 'alarms', data: { active: [{} as never], unknown: [] } })
  await clock.pass(10_000)
  expect(lost).toHaveBeenCalledTimes(1)
  expect(client.alarms).toEqual([])
  await expect(client.call('session.ping')).rejects.toMatchObject({ code: 'disconnected' })
})

test('which alarms stand is unknown until the engine has told them', () => {
  const { client, event } = connect()
  expect(client.unknownAlarms).toBeNull()
  event({ event: 'alarms', data: { active: [], unknown: [] } })
  expect(client.unknownAlarms).toEqual([])
})

test('hands each action of a script once, to the first listener alone', () => {
  const { client, event } = connect()
  const [first, second] = [vi.fn(), vi.fn()]
  const stop = client.on('uiAction', first)
  client.on('uiAction', second)
  const action = (id: string) =>
    event({ event: 'uiAction', data: { id, type: 'closePopup', scriptId: 's', cid: 'c' } })
  action('1')
  action('1')
  expect([first.mock.calls.length, second.mock.calls.length]).toEqual([1, 0])
  stop()
  action('2')
  expect(second).toHaveBeenCalledTimes(1)
  for (let id = 3; id <= 257; id++) client.claimUiAction(String(id))
  expect([client.claimUiAction('2'), client.claimUiAction('1')]).toEqual([false, true])
})

test('asks for the whole override table after a gap and after a project, one request at a time', async () => {
  const patch = (rev: number, fields: Partial<UiPatch> = {}): UiPatch => ({
    rev,
    set: [],
    clear: [],
    ...fields,
  })
  const { client, event, requests } = connect({
    'ui.snapshot': () => patch(9, { full: true, set: [['main', 'pump', 'text', 'Runs']] }),
    'project.get': () => null,
  })
  const snapshots = () => requests.filter(({ method }) => method === 'ui.snapshot').length
  event({ event: 'ui', data: patch(7) })
  event({ event: 'ui', data: patch(9) })
  expect(snapshots()).toBe(1)
  await settled()
  expect(client.ui.overrides('main').get('pump')).toEqual({ text: 'Runs' })
  event({ event: 'ui', data: patch(10) })
  expect(snapshots()).toBe(1)
  await client.call('project.get')
  await settled()
  expect(snapshots()).toBe(2)
})
