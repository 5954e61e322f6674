import { setTimeout as pause } from 'node:timers/promises'
import { Cable } from '@zelmora/basics/test-support'
import { DataType, type DataValue, StatusCodes } from 'node-opcua-client'
import { expect, onTestFinished, test } from 'vitest'
import {
  cable,
  connect,
  eventually,
  item,
  server,
  shown,
  soon,
  values,
} from '../test-support/served-connection.ts'
import { startTestServer } from '../test-support/test-server.ts'

test("writes in the node's own type, or says why not", async () => {
  const connection = await connect([])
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
  expect([held('Int16'), held('Bool')]).toEqual([3, true])
})

test('writes to nodes that tell little about their type', async () => {
  const secret = { dataType: DataType.Int16, value: 1 }
  server.addNode('Secret', secret, { accessLevel: 'CurrentWrite', userAccessLevel: 'CurrentWrite' })
  const connection = await connect(['Secret'])
  // Operators may not write to what is bad.
  await eventually(() =>
    expect(values.get('Secret')).toMatchObject({ q: 'uncertain', sub: 'BadNotReadable' }),
  )
  expect(await connection.write([{ ...item('Secret'), value: 7 }], soon())).toMatchObject([{ ok: true }])
  const write = async (name: string, value: unknown) => {
    const [result] = await connection.write([{ ...item(name), value }], soon())
    return result!.error ?? server.nodes.get(name)!.readValue().value
  }
  server.addNode('Number', { dataType: DataType.UInt16, value: 1 }, { dataType: 'Number' })
  expect(await write('Number', 7)).toMatchObject({ dataType: DataType.UInt16, value: 7 })
  server.nodes.get('Number')!.setValueFromSource({ dataType: DataType.Int32, value: 1 })
  expect(await write('Number', 8)).toMatchObject({ dataType: DataType.Int32, value: 8 })

  server.addNode('Text2', { dataType: DataType.LocalizedText, value: { text: 'open' } })
  expect(await write('Text2', 4711)).toMatchObject({ value: { text: '4711' } })

  server.addNode('Changed', { dataType: DataType.Int16, value: 1 })
  expect(await write('Changed', 7)).toMatchObject({ dataType: DataType.Int16, value: 7 })
  server.removeNode('Changed')
  server.addNode('Changed', { dataType: DataType.Double, value: 1 })
  expect(await write('Changed', 7.5)).toMatchObject({ dataType: DataType.Double, value: 7.5 })
  for (const name of ['Number', 'Text2', 'Secret', 'Changed']) server.removeNode(name)
})

test('a write that is never answered holds up only those to its own node', async () => {
  const away = await startTestServer(2)
  onTestFinished(() => away.close())
  const connection = await connect([], { endpointUrl: `opc.tcp://127.0.0.1:${away.port}` })
  const arrived: string[] = []
  const answers: (() => void)[] = []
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
  const first = connection.write(batch, soon())
  expect(await write('N0', 4, performance.now() + 100)).toEqual([
    { id: 'N0', ok: false, error: 'write timeout' },
  ])
  const last = write('N0', 5, performance.now() + 60_000)
  expect(await write('N1', 6)).toEqual([{ id: 'N1', ok: true }])
  expect(arrived).toEqual(['N0 1', 'N1 2', 'N1 6'])
  answers[0]!()
  expect((await first).map(({ error, id }) => [id, error])).toEqual([
    ['N0', undefined],
    ['N1', undefined],
    ['Nowhere', 'BadNodeIdUnknown'],
  ])
  await eventually(() => expect(arrived.slice(3)).toEqual(['N0 5']))
  answers[1]!()
  expect(await last).toEqual([{ id: 'N0', ok: true }])

  // The server may carry it out though nobody hears of it any more.
  const lost = write('N0', 6)
  await eventually(() => expect(arrived.at(-1)).toBe('N0 6'))
  await connection.disconnect()
  expect(await lost).toMatchObject([{ ok: false, error: expect.stringMatching(/^sent, but not answered/) }])
})

test('a slow server gets writes in their order, though it has to tell the type of the first node', async () => {
  const slow = await startTestServer(0)
  slow.addNode('Speed', { dataType: DataType.Double, value: 1 }, { dataType: 'Duration' })
  const line = new Cable(slow.port)
  let next: NodeJS.Timeout | undefined
  onTestFinished(async () => {
    clearInterval(next)
    line.cut()
    await slow.close()
  })
  const connection = await connect([], { endpointUrl: `opc.tcp://127.0.0.1:${await line.open()}` })
  await connection.write([{ ...item('Bool'), value: false }], soon())
  const arrived: string[] = []
  for (const name of ['Speed', 'Bool']) {
    slow.answerWrites(name, () => {
      arrived.push(name)
      return StatusCodes.Good
    })
  }
  line.hold()
  next = setInterval(() => {
    line.deliver()
    line.hold()
  }, 300)
  const written = await connection.write(
    [
      { ...item('Speed'), value: 7 },
      { ...item('Bool'), value: true },
    ],
    performance.now() + 60_000,
  )
  expect(written).toMatchObject([{ ok: true }, { ok: true }])
  expect(arrived).toEqual(['Speed', 'Bool'])
})

test('a write that the server takes in its own way is told as done', async () => {
  const connection = await connect([])
  for (const status of [StatusCodes.GoodClamped, StatusCodes.GoodCompletesAsynchronously]) {
    server.answerWrites('N0', () => status)
    expect(await connection.write([{ ...item('N0'), value: 1 }], soon())).toEqual([{ id: 'N0', ok: true }])
  }
})

test.each([
  ['the same', false],
  ['a new', true],
])(
  'what failed while the network stood still does not happen later, over %s connection',
  async (_which, isNew) => {
    const node = server.nodes.get('Int16')!
    const written: unknown[] = []
    const note = ({ value }: DataValue) => written.push(value.value)
    node.on('value_changed', note)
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
    const connected = isNew && connect(['Double', 'Int16'])
    cable.deliver()
    connection = (await connected) || connection
    expect(await write(3)).toMatchObject([{ ok: true }])
    await eventually(() => expect(shown('Int16')).toBe(3))
    expect(written).toEqual([1, 3])
  },
)
