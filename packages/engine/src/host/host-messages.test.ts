import { EventEmitter } from 'node:events'
import { MessageChannel, type MessagePort } from 'node:worker_threads'
import type { EngineToHostMessage, HostToEngineMessage } from '@zelmora/plugin-api'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../test-support/eventually.ts'
import { RpcError } from '../base/errors.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { Session, SessionLink } from '../sessions/session.ts'
import { type HostChannel, type HostedEngine, serveHost } from './host-messages.ts'
import type { FramePort } from './port-session.ts'

class FakeEngine extends EventEmitter {
  readonly options: EngineOptions
  startEnds!: { resolve(): void; reject(error: Error): void }
  stopped = 0

  constructor(options: EngineOptions) {
    super()
    this.options = options
  }

  start = () =>
    new Promise<void>((resolve, reject) => {
      this.startEnds = { resolve, reject }
    })
  stop = async () => void this.stopped++
  attach = (link: SessionLink) =>
    ({ link, user: link.station, perms: new Set(['view']) }) as unknown as Session
  handle = async (session: Session, { id, method }: { id: unknown; method: string }) =>
    session.link.send({ id: id as number, result: `${method} by ${session.user}` })
  detach = vi.fn()
  isFresh = () => true
  isBusy = () => false
  deployment = () => 'a.zmproj'
  longestWork = () => 400
  inspectKit = async (bytes: Buffer, secrets?: string) => ({
    deployable: false,
    problems: [
      { severity: 'warning', path: '', message: 'minor' },
      { severity: 'error', path: '', message: `${bytes.length} bytes, ${secrets}` },
    ],
    kit: { ok: true, version: '2', stations: [{ path: 'a/site.json', site: 'A', errors: 0 }], secrets: null },
  })
  deployKit = async (...given: unknown[]) => {
    if (String(given[0]) !== 'kit') throw new RpcError('busy', 'A deploy is running')
    return { release: given.slice(1), site: '/site.json', secrets: null, name: 'not passed on' }
  }
}

let host: EventEmitter
let posted: EngineToHostMessage[]
let engines: FakeEngine[]
let exits: number[]
let stop: () => Promise<void>

beforeEach(() => {
  host = new EventEmitter()
  posted = []
  engines = []
  exits = []
  const channel = Object.assign(host, { postMessage: (message: EngineToHostMessage) => posted.push(message) })
  const create = (options: EngineOptions) => {
    const engine = new FakeEngine(options)
    engines.push(engine)
    return engine as unknown as HostedEngine
  }
  stop = serveHost(channel as HostChannel, create, (status) => exits.push(status)).stop
})

const tell = (data: HostToEngineMessage, ...ports: FramePort[]) => host.emit('message', { data, ports })

async function start(): Promise<FakeEngine> {
  tell({ type: 'init', options: { dataDir: '/data' } })
  engines[0]!.startEnds.resolve()
  const ready = [{ type: 'ready' }, { type: 'longestWork', ms: 400 }]
  await eventually(() => expect(posted.splice(0)).toEqual(ready))
  return engines[0]!
}

let lastCall = 0
async function call(method: string, params?: Record<string, unknown>) {
  const id = ++lastCall
  tell({ type: 'call', id, method, params })
  await eventually(() => expect(posted.at(-1)).toMatchObject({ type: 'callResult', id }))
  const { type: _type, id: _id, ...answer } = posted.pop() as { type: string; id: number }
  return answer
}

/** The desktop host's ports hand over an event with the frame as its data. */
function framePort(port: MessagePort): FramePort {
  return {
    postMessage: (frame) => port.postMessage(frame),
    start: () => port.start(),
    on: (event: string, listener: (message: { data: unknown }) => void) =>
      port.on(event as 'message', (data: unknown) => listener({ data })),
  }
}

function openWindow(clientId?: number) {
  const { port1, port2 } = new MessageChannel()
  const frames: unknown[] = []
  port1.on('message', (frame) => frames.push(frame))
  tell({ type: 'connect', station: `window ${clientId}`, clientId }, framePort(port2))
  return { port: port1, frames }
}

test('starts one engine, passes on what it reports and stops it', async () => {
  const engine = await start()
  tell({ type: 'init', options: { dataDir: '/other' } })
  expect(engines).toHaveLength(1)
  expect(engine.options.dataDir).toBe('/data')
  engine.options.log!('debug', 'a line')
  engine.emit('projectStarts')
  engine.emit('projectLoaded', {})
  expect(posted).toEqual([
    { type: 'log', level: 'debug', msg: 'a line' },
    { type: 'longestWork', ms: 400 },
    { type: 'policyChanged' },
  ])
  tell({ type: 'stop' })
  await eventually(() => expect([exits, engine.stopped]).toEqual([[0], 1]))
})

test('only without its desktop host does an engine end before all is in order', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  tell({ type: 'init', options: { dataDir: '/data' } })
  engines[0]!.stop = () => new Promise(() => {})
  void stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(exits).toEqual([])
  host.emit('close')
  await vi.advanceTimersByTimeAsync(5000)
  expect(exits).toEqual([1])
})

test('what comes during the start waits for its end, also for a failed one; a stop does not', async () => {
  tell({ type: 'init', options: { dataDir: '/data' } })
  const { port, frames } = openWindow(1)
  port.postMessage({ id: 1, method: 'session.info' })
  tell({ type: 'call', id: 5, method: 'stationState' })
  tell({ type: 'stop' })
  await eventually(() => expect(exits).toEqual([0]))
  expect(posted).toEqual([])
  engines[0]!.startEnds.reject(new Error('no disk'))
  await eventually(() => expect(frames).toEqual([{ id: 1, result: 'session.info by window 1' }]))
  expect(posted).toEqual([
    { type: 'fatal', error: expect.stringMatching(/^Error: no disk\n +at /) },
    { type: 'callResult', id: 5, result: { fresh: true, busy: false, deployed: 'a.zmproj' } },
  ])
  port.close()
})

test('knows the user of a window by its latest connection', async () => {
  const engine = await start()
  const known = { user: 'window 7', permissions: ['view'] }
  const first = openWindow(7)
  await eventually(async () => expect(await call('sessionPerms', { clientId: 7 })).toEqual({ result: known }))
  const second = openWindow(7)
  first.port.postMessage('garbage')
  first.port.close()
  await eventually(() => expect(engine.detach).toHaveBeenCalledTimes(1))
  expect(await call('sessionPerms', { clientId: '7' })).toEqual({ result: known })
  second.port.close()
  await eventually(() => expect(engine.detach).toHaveBeenCalledTimes(2))
  expect(await call('sessionPerms', { clientId: 7 })).toEqual({ result: { user: null, permissions: [] } })
})

test('answers the calls of the host', async () => {
  await start()
  const data = Buffer.from('kit').toString('base64')
  expect(await call('constructor')).toEqual({ result: undefined })
  expect(await call('inspectKit', { secrets: 5 })).toEqual({
    result: {
      ok: false,
      reason: '0 bytes, undefined',
      version: '2',
      stations: [{ path: 'a/site.json', site: 'A', errors: 0 }],
      secrets: null,
      secretsSource: null,
    },
  })
  expect(await call('installKit', { data, station: 'A', requireFresh: 1, replaces: null })).toEqual({
    result: {
      release: ['A', 'remote', undefined, { secrets: undefined, requireFresh: false, replaces: null }],
      site: '/site.json',
      secrets: null,
    },
  })
  expect(await call('installKit')).toEqual({ error: 'A deploy is running', code: 'busy' })
  expect(await call('resetSealKey')).toEqual({ error: 'engine.resetSealKey is not a function' })
})
