/*
 * Runs `OpcUaConnection` against a real server and checks both what it reports and what reaches
 * the server's nodes. One server serves the whole file, reached through a cable that is new for
 * each test; tests that need other limits, machines or certificates start their own server and
 * pass its endpoint instead. Values and statuses arrive through callbacks, so they are mostly
 * polled with `eventually`, while the outcome of a write is what `write` resolves to. The shared
 * server and `folder` outlive a test: a node that one test changes stays so for the next unless it
 * is put back.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { DriverContext, DriverItem, DriverValue } from '@zelmora/plugin-api'
import { OpcUaParams, type DataType as TagType } from '@zelmora/project-schema'
import { Cable } from '@zelmora/project-schema/test-support'
import { ClientMonitoredItemGroup, DataType, type DataValue, StatusCodes } from 'node-opcua-client'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { OpcUaConnection } from '../src/opcua-connection.ts'
import { startTestServer, type TestServer } from '../test-support/test-server.ts'

// The real one cannot be hurried.
vi.mock('node:timers/promises', () => ({
  // The global `setTimeout` is looked up at each call, so a test's fake timers take effect here.
  // After an abort the timer still fires, but the promise is settled by then and ignores it.
  setTimeout: (ms: number, _value: unknown, options?: { signal?: AbortSignal }) =>
    new Promise<void>((resolve, reject) => {
      setTimeout(resolve, ms)
      options?.signal?.addEventListener('abort', reject)
    }),
}))

let folder: string
let server: TestServer
let cable: Cable
let port: number
let values: Map<string, DriverValue>
let statuses: string[]
let connections: OpcUaConnection[]
let isOutputOn: boolean

/**
 * While timers are faked, `vi.waitFor` itself moves the fake clock on by the interval, 10 ms,
 * before each check.
 */
const eventually = (check: () => void) => vi.waitFor(check, { timeout: 30_000, interval: 10 })
const item = (name: string, dataType: TagType = 'float64'): DriverItem => ({
  id: name,
  address: `ns=1;s=${name}`,
  dataType,
})
/** The time before which a write has to begin. */
const soon = () => performance.now() + 4500
/**
 * Undefined means that nothing has arrived yet. An uncertain value is shown like a good one; only
 * a bad one is shown by its code.
 */
const shown = (name: string) => {
  const value = values.get(name)
  return value && (value.q === 'bad' ? value.sub : value.v)
}

/**
 * `params` goes through the parser for checks and defaults, and is spread again last so that it
 * also overrides the fixed settings, as the test with misdated certificates does with
 * `knownServerFile`.
 */
function connectionTo(params: object = {}): OpcUaConnection {
  const ignore = () => {}
  const context: DriverContext = {
    log: { debug: ignore, info: ignore, warn: ignore, error: ignore },
    // Status and cause are joined by a space into one string, which is the form the tests compare
    // with.
    setStatus: (status, cause) => void statuses.push(cause ? `${status} ${cause}` : status),
    onValues: (changed) => {
      // Only the latest value of each tag is kept.
      for (const value of changed) values.set(value.id, value)
    },
    isOutputOn: () => isOutputOn,
  }
  const settings = {
    ...OpcUaParams.parse({ endpointUrl: `opc.tcp://127.0.0.1:${port}`, publishingIntervalMs: 50, ...params }),
    samplingIntervalMs: 50,
    connectionId: 'server',
    certificateFolder: join(folder, 'certificates'),
    knownServerFile: join(folder, 'known-servers', 'server.txt'),
    knownNamespacesFile: join(folder, 'known-servers', 'namespaces.txt'),
    ...params,
  }
  const connection = new OpcUaConnection(settings, context)
  connections.push(connection)
  return connection
}

/**
 * Items are set before connecting. If connecting fails this rejects, but the connection is already
 * listed and gets disconnected after the test.
 */
async function connect(names: string[], params?: object): Promise<OpcUaConnection> {
  const connection = connectionTo(params)
  await connection.setItems(names.map((name) => item(name)))
  await connection.connect()
  return connection
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'opcua-'))
  server = await startTestServer(50)
})
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true, force: true })
})
beforeEach(async () => {
  values = new Map()
  statuses = []
  connections = []
  isOutputOn = false
  // The server holds on to this array, so it is emptied and not replaced.
  server.signIns.length = 0
  cable = new Cable(server.port)
  port = await cable.open()
})
afterEach(async () => {
  // Real timers come back first: nobody would move a fake clock on while the disconnects below are
  // waiting.
  vi.useRealTimers()
  // This comes before the link is cut: without it they could not end their sessions, of which the server takes few.
  await Promise.all(connections.map((connection) => connection.disconnect()))
  cable.cut()
})

test('reads more nodes than the server takes at once, and names those that it lacks', async () => {
  const many = Array.from({ length: 50 }, (_, index) => `N${index}`)
  await connect(['Double', 'Float', 'Int64', 'Bool', 'Text', 'Nowhere', ...many])
  // Five nodes that exist, one that does not, and 50 more: the missing one has to be reported as
  // well.
  await eventually(() => expect(values.size).toBe(56))
  expect(['Double', 'Float', 'Int64', 'Bool', 'Text', 'Nowhere', 'N49'].map(shown)).toEqual([
    1.5,
    'NotANumber',
    -1,
    false,
    'open',
    'BadNodeIdUnknown',
    49,
  ])
  const node = server.nodes.get('Double')!
  node.setValueFromSource({ dataType: DataType.Double, value: 2 }, StatusCodes.UncertainLastUsableValue)
  await eventually(() =>
    expect(values.get('Double')).toMatchObject({ v: 2, q: 'uncertain', sub: 'UncertainLastUsableValue' }),
  )
  // Put back, because later tests expect 1.5 and a good status from this shared node.
  node.setValueFromSource({ dataType: DataType.Double, value: 1.5 }, StatusCodes.Good)
})

test('a server that takes only short messages is not asked for too much at once', async () => {
  const small = await startTestServer(0, { hasShortMessages: true })
  onTestFinished(() => small.close())
  // Each name has 108 characters and an index, so 700 of them come to about 77 KB, more than one
  // message holds. The server's limit of 10,000 operations would let them all into one call, so
  // the size of the message has to be minded too.
  const names = Array.from({ length: 700 }, (_, index) => `${'Conveyor.'.repeat(12)}${index}`)
  for (const [value, name] of names.entries()) small.addNode(name, { dataType: DataType.Int32, value })
  await connect(names, { endpointUrl: `opc.tcp://127.0.0.1:${small.port}` })
  await eventually(() => expect(names.map(shown)).toEqual(names.map((_, index) => index)))
})

test('a node whose device does not answer keeps no other one from its value', async () => {
  const gateway = await startTestServer(2)
  onTestFinished(() => gateway.close())
  // This refresh function never calls back, so a read of `N0` stays open for good.
  gateway.nodes.get('N0')!.bindVariable({ refreshFunc: () => {} }, true)
  await connect(['N0', 'N1'], { endpointUrl: `opc.tcp://127.0.0.1:${gateway.port}` })
  await eventually(() => expect(shown('N1')).toBe(1))
})

test('an address that is no node id spoils no tag but its own', async () => {
  const malformed = ['Pump1', 'i=99999999999', 'ns=1;i=12x', 'ns=70000;s=A', 'g=1']
  const connection = connectionTo()
  const wrong = malformed.map((address): DriverItem => ({ id: address, address, dataType: 'float64' }))
  await connection.setItems([...wrong, item('Double')])
  await connection.connect()
  await eventually(() => expect(shown('Double')).toBe(1.5))
  // Not polled: these codes must be there by the time the good tag has its value.
  expect(malformed.map(shown)).toEqual(malformed.map(() => 'BadNodeIdInvalid'))
  const written = await connection.write([{ ...wrong[0]!, value: 1 }], soon())
  expect(written).toEqual([{ id: 'Pump1', ok: false, error: 'BadNodeIdInvalid' }])
})

test('tags keep their machine when the server numbers its namespaces anew', async () => {
  const items = [2, 3].map(
    (namespace): DriverItem => ({
      id: `M${namespace}`,
      address: `ns=${namespace};s=Name`,
      dataType: 'string',
    }),
  )
  // All servers here are met with the same file of known namespaces, so each connection is
  // measured against the numbering seen before it.
  const connectTo = async (machines: string[], tags = items) => {
    const shop = await startTestServer(0, { machines })
    onTestFinished(() => shop.close())
    const connection = connectionTo({ endpointUrl: `opc.tcp://127.0.0.1:${shop.port}` })
    await connection.setItems(tags)
    // Otherwise the values from the previous server could satisfy the next check.
    values.clear()
    await connection.connect()
    return { connection, shop }
  }
  await connectTo(['saw', 'press'])
  await eventually(() => expect(['M2', 'M3'].map(shown)).toEqual(['saw', 'press']))
  // The saw has moved from namespace 2 to 4 while the press is still number 3. `M2` must follow
  // the saw and not read the mill, which now has number 2.
  const { connection, shop } = await connectTo(['mill', 'press', 'saw'])
  await eventually(() => expect(['M2', 'M3'].map(shown)).toEqual(['saw', 'press']))
  expect(await connection.write([{ ...items[0]!, value: 'on' }], soon())).toEqual([{ id: 'M2', ok: true }])
  expect(shop.nodes.get('saw')!.readValue().value.value).toBe('on')
  // The same addresses under ids that no earlier connection used. With the press now at 2 and the
  // saw at 3, connecting is refused instead of reading from either.
  const renamed = items.map((tag) => ({ ...tag, id: `New${tag.id}` }))
  await expect(connectTo(['press', 'saw'], renamed)).rejects.toThrow(/^BadNamespacesChanged: /)

  // A machine whose program is loaded late.
  const late = await connectTo(['press'])
  await eventually(() => expect(['M2', 'M3'].map(shown)).toEqual(['BadNodeIdUnknown', 'press']))
  // Namespace 2 is the press here, so a write that took the address literally would hit the wrong
  // machine. It has to fail.
  expect(await late.connection.write([{ ...items[0]!, value: 'on' }], soon())).toMatchObject([{ ok: false }])
  // The saw turns up on a running server, and the connection has to notice this without being
  // started anew.
  late.shop.server.engine.addressSpace!.registerNamespace('urn:saw')
  await eventually(() => expect(statuses.at(-1)).toMatch(/^error NamespacesChanged: /))
})

test("writes in the node's own type, or says why not", async () => {
  const connection = await connect([])
  // One result comes back for each item, in the order given, and a refused item does not stop the
  // others.
  const results = await connection.write(
    [
      { ...item('Int16', 'float32'), value: 2.5 },
      { ...item('Bool'), value: 1 },
      { ...item('Int64'), value: -1 },
      { ...item('Int16'), value: 40_000 },
      { ...item('Text'), value: null },
      { ...item('Nowhere'), value: 1 },
    ],
    soon(),
  )
  expect(results.map(({ error, ok }) => (ok ? 'ok' : error))).toEqual([
    'ok',
    'ok',
    'ok',
    'Refusing to write 40000: outside -32768..32767',
    'Refusing to write an empty (null) value',
    'BadNodeIdUnknown',
  ])
  const held = (name: string) => server.nodes.get(name)!.readValue().value.value
  // 2.5 was rounded to 3, and the refused 40000 has left no trace.
  expect([held('Int16'), held('Bool')]).toEqual([3, true])
})

test('writes to nodes that tell little about their type', async () => {
  // Clients may write this node but not read it, so its current value cannot tell them its type.
  const secret = { dataType: DataType.Int16, value: 1 }
  server.addNode('Secret', secret, { accessLevel: 'CurrentWrite', userAccessLevel: 'CurrentWrite' })
  const connection = await connect(['Secret'])
  // Operators may not write to what is bad.
  await eventually(() =>
    expect(values.get('Secret')).toMatchObject({ q: 'uncertain', sub: 'BadNotReadable' }),
  )
  expect(await connection.write([{ ...item('Secret'), value: 7 }], soon())).toMatchObject([{ ok: true }])
  // Gives the error, or else what the node holds afterwards, with its type.
  const write = async (name: string, value: unknown) => {
    const [result] = await connection.write([{ ...item(name), value }], soon())
    return result!.error ?? server.nodes.get(name)!.readValue().value
  }
  // The declared type is abstract, so only the value that the node holds tells which number type
  // to send.
  server.addNode('Number', { dataType: DataType.UInt16, value: 1 }, { dataType: 'Number' })
  expect(await write('Number', 7)).toMatchObject({ dataType: DataType.UInt16, value: 7 })
  // The held type changes between two writes, and the second has to go by the new one.
  server.nodes.get('Number')!.setValueFromSource({ dataType: DataType.Int32, value: 1 })
  expect(await write('Number', 8)).toMatchObject({ dataType: DataType.Int32, value: 8 })

  server.addNode('Text2', { dataType: DataType.LocalizedText, value: { text: 'open' } })
  expect(await write('Text2', 4711)).toMatchObject({ value: { text: '4711' } })

  server.addNode('Changed', { dataType: DataType.Int16, value: 1 })
  // This write comes first so that the connection has met the node as an Int16. When a Double
  // takes its place under the same id, 7.5 arrives whole only if the old type is no longer used.
  expect(await write('Changed', 7)).toMatchObject({ dataType: DataType.Int16, value: 7 })
  server.removeNode('Changed')
  server.addNode('Changed', { dataType: DataType.Double, value: 1 })
  expect(await write('Changed', 7.5)).toMatchObject({ dataType: DataType.Double, value: 7.5 })
  // The test that browses the folder counts its children, so none of these may stay behind.
  for (const name of ['Number', 'Text2', 'Secret', 'Changed']) server.removeNode(name)
})

test('a write that is never answered holds up only those to its own node', async () => {
  const away = await startTestServer(2)
  onTestFinished(() => away.close())
  const connection = await connect([], { endpointUrl: `opc.tcp://127.0.0.1:${away.port}` })
  const arrived: string[] = []
  const answers: (() => void)[] = []
  // Each write to `N0` is noted and then left open until the test calls the matching entry of
  // `answers`.
  away.answerWrites('N0', (value) => {
    arrived.push(`N0 ${value}`)
    return new Promise((resolve) => answers.push(() => resolve(StatusCodes.Good)))
  })
  away.answerWrites('N1', (value) => {
    arrived.push(`N1 ${value}`)
    return StatusCodes.Good
  })
  const write = (name: string, value: number, startBefore = soon()) =>
    connection.write([{ ...item(name), value }], startBefore)
  const batch = [
    { ...item('N0'), value: 1 },
    { ...item('N1'), value: 2 },
    { ...item('Nowhere'), value: 3 },
  ]
  // The batch stays open as a whole until `N0` is answered, though its other two items can be
  // settled earlier.
  const first = connection.write(batch, soon())
  // The first write still occupies `N0`, so this one waits for its turn, and its 100 ms run out.
  expect(await write('N0', 4, performance.now() + 100)).toEqual([
    { id: 'N0', ok: false, error: 'write timeout' },
  ])
  // It waits in the same way, but with a minute to spare, so it is sent once the first is
  // answered.
  const last = write('N0', 5, performance.now() + 60_000)
  expect(await write('N1', 6)).toEqual([{ id: 'N1', ok: true }])
  // The 4 that timed out was never sent and the 5 has not been sent yet, while `N1` took its
  // second write without delay.
  expect(arrived).toEqual(['N0 1', 'N1 2', 'N1 6'])
  answers[0]!()
  expect((await first).map(({ error, id }) => [id, error])).toEqual([
    ['N0', undefined],
    ['N1', undefined],
    ['Nowhere', 'BadNodeIdUnknown'],
  ])
  // The 5 follows the answer to the 1; the 4 has been skipped for good.
  await eventually(() => expect(arrived.slice(3)).toEqual(['N0 5']))
  answers[1]!()
  expect(await last).toEqual([{ id: 'N0', ok: true }])

  // The server may carry it out though nobody hears of it any more.
  const lost = write('N0', 6)
  await eventually(() => expect(arrived.at(-1)).toBe('N0 6'))
  await connection.disconnect()
  expect(await lost).toMatchObject([{ ok: false, error: expect.stringMatching(/^sent, but not answered/) }])
})

test('a write that the server takes in its own way is told as done', async () => {
  const connection = await connect([])
  // Both codes belong to the Good class without being plain `Good`, so a comparison with `Good`
  // alone would report a failure.
  for (const status of [StatusCodes.GoodClamped, StatusCodes.GoodCompletesAsynchronously]) {
    server.answerWrites('N0', () => status)
    expect(await connection.write([{ ...item('N0'), value: 1 }], soon())).toEqual([{ id: 'N0', ok: true }])
  }
})

test('lists all children of a node', async () => {
  const connection = await connect([])
  expect(await connection.browse('')).toContainEqual({
    nodeId: 'ns=1;s=Plant',
    browseName: '1:Plant',
    displayName: 'Plant',
    nodeClass: 'Object',
    hasChildren: true,
  })
  const nodes = await connection.browse('ns=1;s=Plant')
  // Six fixed nodes and `N0` to `N49`. They come in the order in which they were added, so
  // `Double` is first.
  expect(nodes).toHaveLength(56)
  expect(nodes[0]).toMatchObject({ nodeId: 'ns=1;s=Double', nodeClass: 'Variable', dataType: 'float' })
  await expect(connection.browse('ns=1;s=Nowhere')).rejects.toThrow(/^BadNodeIdUnknown: /)
})

test('a refused password is tried twice, and then rarely', async () => {
  // Only the timeouts are faked; the network goes on in real time, which is why each step below is
  // polled.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const signIn = { auth: 'username', username: 'ann' }
  const refused = connect([], { ...signIn, password: 'old' })
  // Keeps a rejection from being reported as unhandled, as nobody awaits this promise.
  refused.catch(() => {})
  const waiting = (seconds: number) =>
    eventually(() =>
      expect(statuses.at(-1)).toMatch(`backoff retrying in ${seconds} s: BadUserAccessDenied: `),
    )
  await waiting(10)
  vi.advanceTimersByTime(10_000)
  await waiting(900)
  // The wait of 900 s is walked through in steps of 10, from 890 down to 10, to see the remaining
  // time reported at each.
  for (let left = 890; left > 0; left -= 10) {
    vi.advanceTimersByTime(10_000)
    await waiting(left)
  }
  // The whole countdown has passed without another sign-in.
  expect(server.signIns).toEqual(['ann old', 'ann old'])
  // The last 10 s end the wait. The third attempt is refused too, and the full 900 s start again.
  vi.advanceTimersByTime(10_000)
  await waiting(900)
  expect(server.signIns).toHaveLength(3)
  vi.useRealTimers()
  await connect([], { ...signIn, password: 'secret' })
  expect(statuses.at(-1)).toBe('connected')
})

test('a lost link shows at once, comes back by itself, and brings no late write', async () => {
  const connection = await connect(['Double', 'Int16'])
  await eventually(() => expect(shown('Double')).toBe(1.5))
  // Earlier tests write to this node, so its value is read here and not assumed.
  const before = server.nodes.get('Int16')!.readValue().value.value
  cable.cut()
  await eventually(() => expect(shown('Double')).toBe('CommFailure'))
  expect(await connection.write([{ ...item('Int16'), value: 77 }], soon())).toMatchObject([{ ok: false }])
  await eventually(() => expect(statuses.at(-1)).toMatch(/^backoff retrying: ECONNREFUSED: /))
  // The same port as before, since the connection keeps dialling the endpoint it was given.
  await cable.open(port)
  await eventually(() => expect(statuses.at(-1)).toBe('connected'))
  await eventually(() => expect(shown('Double')).toBe(1.5))
  // The 77 from the time of the outage was reported as failed, so it must not arrive after the
  // reconnect.
  expect(server.nodes.get('Int16')!.readValue().value.value).toBe(before)
})

test('while an output is on, a silent link is replaced as soon as a write has found it so', async () => {
  const connection = await connect(['Double', 'Int16'])
  await eventually(() => expect(shown('Double')).toBe(1.5))
  isOutputOn = true
  // Data is swallowed but no socket closes, so only the missing answer can show that the link is
  // gone.
  cable.isDead = true
  const off = () => connection.write([{ ...item('Int16'), value: 0 }], soon())
  expect(await off()).toMatchObject([{ ok: false, error: 'write timeout' }])
  // Checked without polling: the loss has to be reported by the time the write returns.
  expect(statuses.at(-1)).toBe('backoff retrying: ConnectionLost: the link to the server was lost')
  cable.isDead = false
  await eventually(() => expect(statuses.at(-1)).toBe('connected'))
  expect(await off()).toMatchObject([{ ok: true }])
})

test('while an output is on, the server is called again twice a second', async () => {
  await connect(['Double'])
  isOutputOn = true
  // `Date` is faked as well, so the time measured below is that of the fake clock, which
  // `eventually` moves on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const lostAt = Date.now()
  cable.cut()
  await eventually(() => expect(statuses.length).toBeGreaterThan(20))
  expect(Date.now() - lostAt).toBeLessThan(20_000)
  await cable.open(port)
  await eventually(() => expect(statuses.at(-1)).toBe('connected'))
})

test('a server with a single place is reached again after each outage', async () => {
  // The session of a link that was cut may still hold the only place when the connection returns,
  // and this must not lock it out.
  const small = await startTestServer(0, { mostSessions: 1 })
  const line = new Cable(small.port)
  // Vitest runs this after `afterEach`, so the connection can still end its session over this
  // line.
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

test.each([
  ['the same', false],
  ['a new', true],
])(
  'what failed while the network stood still does not happen later, over %s connection',
  async (_which, isNew) => {
    const node = server.nodes.get('Int16')!
    const written: unknown[] = []
    // Listens on the node itself and so records what the server really took, whatever the client
    // was told.
    const note = ({ value }: DataValue) => written.push(value.value)
    node.on('value_changed', note)
    // The node is shared, so the listener must not outlive the test.
    onTestFinished(() => void node.off('value_changed', note))
    let connection = await connect(['Double', 'Int16'])
    const write = (value: number, startBefore = soon()) =>
      connection.write([{ ...item('Int16'), value }], startBefore)
    expect(await write(1)).toMatchObject([{ ok: true }])
    await eventually(() => expect(shown('Int16')).toBe(1))
    cable.hold()
    // A value that was read a moment ago may still be on its way.
    await pause(50)
    expect(await write(2, performance.now() + 200)).toMatchObject([{ ok: false }])
    // Nor is its type waited for longer, where nobody has written before.
    const first = [{ ...item('Double'), value: 2 }]
    expect(await connection.write(first, performance.now() + 200)).toMatchObject([{ error: 'write timeout' }])
    if (isNew) await connection.disconnect()
    // False, or the promise of a new connection that starts while the network still stands still.
    // It is awaited only after `deliver`, because it could not finish before.
    const connected = isNew && connect(['Double', 'Int16'])
    cable.deliver()
    connection = (await connected) || connection
    expect(await write(3)).toMatchObject([{ ok: true }])
    await eventually(() => expect(shown('Int16')).toBe(3))
    // The 2 was reported as failed, so it may not show up here, neither before the 3 nor after it.
    expect(written).toEqual([1, 3])
  },
)

test('a node that comes late, goes and is made anew is followed', async () => {
  const int16 = (value: number) => ({ dataType: DataType.Int16, value })
  const connection = await connect(['Double', 'Late'])
  const write = () => connection.write([{ ...item('Late'), value: 7 }], soon())
  await eventually(() => expect([shown('Double'), shown('Late')]).toEqual([1.5, 'BadNodeIdUnknown']))
  expect(await write()).toMatchObject([{ ok: false }])
  // Two rounds, since a node that was removed and made again has to be picked up just like one
  // that is new. The values 1 and 2 tell the two nodes apart.
  for (const value of [1, 2]) {
    server.addNode('Late', int16(value))
    await eventually(() => expect(shown('Late')).toBe(value))
    // The value is not written in the type of the tag, which the server would refuse.
    expect(await write()).toMatchObject([{ ok: true }])
    await eventually(() => expect(shown('Late')).toBe(7))
    server.removeNode('Late')
    await eventually(() => expect(shown('Late')).toMatch(/^BadNodeId/))
  }
  // The link is cut while the node is missing, so the new session has to keep looking for it too.
  cable.cut()
  await eventually(() => expect(shown('Late')).toBe('CommFailure'))
  await cable.open(port)
  await eventually(() => expect(shown('Late')).toBe('BadNodeIdUnknown'))
  server.addNode('Late', int16(3))
  await eventually(() => expect(shown('Late')).toBe(3))
  server.removeNode('Late')
})

test('what the server does not monitor any more is read', async () => {
  // There is room for 12 monitored items, but 31 tags are asked for.
  const small = await startTestServer(30, { mostMonitoredItems: 12 })
  onTestFinished(() => small.close())
  const names = Array.from({ length: 30 }, (_, index) => `N${index}`)
  const connection = await connect([...names, 'Nowhere'], {
    endpointUrl: `opc.tcp://127.0.0.1:${small.port}`,
  })
  await eventually(() => expect(names.map(shown)).toEqual(names.map((_, index) => index)))
  expect(shown('Nowhere')).toBe('BadNodeIdUnknown')
  // A single read at the start would have passed the check above; this change shows that the
  // unmonitored ones are read again and again.
  for (const name of names) small.nodes.get(name)!.setValueFromSource({ dataType: DataType.Int32, value: 77 })
  await eventually(() => expect(names.map(shown)).toEqual(names.map(() => 77)))
  await connection.disconnect()
})

test('a server that falls silent is given up, though its link stays open', async () => {
  // Only intervals are faked, so the silence can be brought about with one jump of the clock.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  await connect(['Double'])
  await eventually(() => expect(shown('Double')).toBe(1.5))
  cable.isDead = true
  vi.advanceTimersByTime(10_500)
  await eventually(() =>
    expect(statuses.at(-1)).toMatch(/^error BadTimeout: the server was silent for \d+ s$/),
  )
  expect(shown('Double')).toBe('CommFailure')
  // `afterEach` disconnects before it cuts, and over this dead cable the server could not answer.
  cable.cut()
})

test('a server with keep-alives rarer than its session time-out sends values, and shows when it drops them', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const quickly = (check: () => void) =>
    eventually(() => {
      // Each poll moves the clock by 200 ms here and 10 ms in `vi.waitFor`, so a publishing
      // interval of 30 s passes in about 143 polls, or some 1.5 s of real time.
      vi.advanceTimersByTime(200)
      check()
    })
  await connect(['Double'], { publishingIntervalMs: 30_000 })
  await quickly(() => expect(shown('Double')).toBe(1.5))
  // The session and the link stay intact, so nothing but the missing subscription can give the
  // loss away.
  server.dropSubscriptions()
  await quickly(() => expect(statuses.at(-1)).toMatch(/^error SubscriptionEnded: /))
  expect(shown('Double')).toBe('CommFailure')
})

test('a subscription that ends before the first values come leaves no connection without news', async () => {
  const { create } = ClientMonitoredItemGroup
  const monitored = vi.spyOn(ClientMonitoredItemGroup, 'create')
  onTestFinished(() => monitored.mockRestore())
  // Only the first call ends the subscription beforehand; later ones behave as usual.
  monitored.mockImplementationOnce((subscription, ...rest) => {
    void subscription.terminate()
    return create(subscription, ...rest)
  })
  // Connecting has to fail with a reason instead of waiting for values that cannot come.
  await expect(connect(['Double'])).rejects.toThrow(/subscription/i)
})

test('another server at the same address gets no password', async () => {
  const secure = {
    securityMode: 'SignAndEncrypt',
    securityPolicy: 'Basic256Sha256',
    auth: 'username',
    username: 'ann',
    password: 'secret',
  }
  await connect([], secure)
  // The second connection finds the server's certificate already recorded and has to sign in all
  // the same.
  await connect([], secure)
  expect(server.signIns).toHaveLength(2)
  const file = join(folder, 'known-servers', 'server.txt')
  writeFileSync(file, 'the certificate of another server')
  await expect(connect([], secure)).rejects.toThrow(
    'BadCertificateUntrusted: the server certificate has changed; restart the connection to accept the new one',
  )
  // Still two: the refusal came before the password was sent.
  expect(server.signIns).toHaveLength(2)
  writeFileSync(file, '')
  await connect([], secure)
  expect(server.signIns).toHaveLength(3)
})

test.each([
  ['has expired', '2001-01-01'],
  ['was made with a clock in the future', '2090-01-01'],
])('a server is known also after its certificate %s', async (_name, startDate) => {
  // Valid for 365 days, so the one from 2001 ran out long ago.
  const misdated = await startTestServer(0, { certificateFrom: new Date(startDate) })
  onTestFinished(() => misdated.close())
  const secure = {
    endpointUrl: `opc.tcp://127.0.0.1:${misdated.port}`,
    securityMode: 'SignAndEncrypt',
    securityPolicy: 'Basic256Sha256',
    knownServerFile: join(folder, 'known-servers', `${startDate}.txt`),
  }
  // The first round meets the server as unknown, the second as known. Each start date has its own
  // file, as the servers have different certificates.
  for (let start = 0; start < 2; start += 1) {
    // Without this the second round could pass on the value left by the first.
    values.clear()
    const connection = await connect(['Double'], secure)
    await eventually(() => expect(shown('Double')).toBe(1.5))
    await connection.disconnect()
  }
})
