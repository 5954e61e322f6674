import type { DriverItem } from '@zelmora/plugin-api'
import { DataType, DataValue, StatusCodes } from 'node-opcua-client'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  cable,
  connect,
  connectionTo,
  eventually,
  item,
  port,
  server,
  shown,
  soon,
  statuses,
  values,
} from '../test-support/served-connection.ts'
import { startTestServer } from '../test-support/test-server.ts'

test('reads more nodes than the server takes at once, and names those that it lacks', async () => {
  const many = Array.from({ length: 50 }, (_, index) => `N${index}`)
  await connect(['Double', 'Float', 'Int64', 'Bool', 'Text', 'Nowhere', ...many])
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
  node.setValueFromSource({ dataType: DataType.Double, value: 1.5 }, StatusCodes.Good)
})

test('a server that looks at its values more seldom than it was asked to is known for it', async () => {
  server.addNode('Slow', { dataType: DataType.Double, value: 1 }, { minimumSamplingInterval: 1000 })
  await connect(['Double', 'Slow'])
  await eventually(() => expect(['Double', 'Slow'].map(shown)).toEqual([1.5, 1]))
  expect(['Double', 'Slow'].map((name) => values.get(name)!.toldWithinMs)).toEqual([100, 1050])
  server.removeNode('Slow')
})

test('a server that takes only short messages is not asked for too much at once', async () => {
  const small = await startTestServer(0, { hasShortMessages: true })
  onTestFinished(() => small.close())
  const names = Array.from({ length: 700 }, (_, index) => `${'Conveyor.'.repeat(12)}${index}`)
  for (const [value, name] of names.entries()) small.addNode(name, { dataType: DataType.Int32, value })
  await connect(names, { endpointUrl: `opc.tcp://127.0.0.1:${small.port}` })
  await eventually(() => expect(names.map(shown)).toEqual(names.map((_, index) => index)))
})

test('a node whose device does not answer keeps no other one from its value', async () => {
  const gateway = await startTestServer(2)
  onTestFinished(() => gateway.close())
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
  const connectTo = async (machines: string[], tags = items) => {
    const shop = await startTestServer(0, { machines })
    onTestFinished(() => shop.close())
    const connection = connectionTo({ endpointUrl: `opc.tcp://127.0.0.1:${shop.port}` })
    await connection.setItems(tags)
    values.clear()
    await connection.connect()
    return { connection, shop }
  }
  await connectTo(['saw', 'press'])
  await eventually(() => expect(['M2', 'M3'].map(shown)).toEqual(['saw', 'press']))
  const { connection, shop } = await connectTo(['mill', 'press', 'saw'])
  await eventually(() => expect(['M2', 'M3'].map(shown)).toEqual(['saw', 'press']))
  expect(await connection.write([{ ...items[0]!, value: 'on' }], soon())).toEqual([{ id: 'M2', ok: true }])
  expect(shop.nodes.get('saw')!.readValue().value.value).toBe('on')
  const renamed = items.map((tag) => ({ ...tag, id: `New${tag.id}` }))
  await expect(connectTo(['press', 'saw'], renamed)).rejects.toThrow(/^BadNamespacesChanged: /)

  // A machine whose program is loaded late.
  const late = await connectTo(['press'])
  await eventually(() => expect(['M2', 'M3'].map(shown)).toEqual(['BadNodeIdUnknown', 'press']))
  expect(await late.connection.write([{ ...items[0]!, value: 'on' }], soon())).toMatchObject([{ ok: false }])
  late.shop.server.engine.addressSpace!.registerNamespace('urn:saw')
  await eventually(() => expect(statuses.at(-1)).toMatch(/^error NamespacesChanged: /))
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
  expect(nodes).toHaveLength(56)
  expect(nodes[0]).toMatchObject({ nodeId: 'ns=1;s=Double', nodeClass: 'Variable', dataType: 'float' })
  await expect(connection.browse('ns=1;s=Nowhere')).rejects.toThrow(/^BadNodeIdUnknown: /)
})

test('a node that comes late, goes and is made anew is followed', async () => {
  const int16 = (value: number) => ({ dataType: DataType.Int16, value })
  const connection = await connect(['Double', 'Late'])
  const write = () => connection.write([{ ...item('Late'), value: 7 }], soon())
  await eventually(() => expect([shown('Double'), shown('Late')]).toEqual([1.5, 'BadNodeIdUnknown']))
  expect(await write()).toMatchObject([{ ok: false }])
  for (const value of [1, 2]) {
    server.addNode('Late', int16(value))
    await eventually(() => expect(shown('Late')).toBe(value))
    // The value is not written in the type of the tag, which the server would refuse.
    expect(await write()).toMatchObject([{ ok: true }])
    await eventually(() => expect(shown('Late')).toBe(7))
    server.removeNode('Late')
    await eventually(() => expect(shown('Late')).toMatch(/^BadNodeId/))
  }
  cable.cut()
  await eventually(() => expect(shown('Late')).toBe('CommFailure'))
  await cable.open(port)
  await eventually(() => expect(shown('Late')).toBe('BadNodeIdUnknown'))
  server.addNode('Late', int16(3))
  await eventually(() => expect(shown('Late')).toBe(3))
  server.removeNode('Late')
})

test('what the server does not monitor any more is read', async () => {
  const small = await startTestServer(30, { mostMonitoredItems: 12 })
  onTestFinished(() => small.close())
  const names = Array.from({ length: 30 }, (_, index) => `N${index}`)
  const connection = await connect([...names, 'Nowhere'], {
    endpointUrl: `opc.tcp://127.0.0.1:${small.port}`,
  })
  await eventually(() => expect(names.map(shown)).toEqual(names.map((_, index) => index)))
  expect(shown('Nowhere')).toBe('BadNodeIdUnknown')
  for (const name of names) small.nodes.get(name)!.setValueFromSource({ dataType: DataType.Int32, value: 77 })
  await eventually(() => expect(names.map(shown)).toEqual(names.map(() => 77)))

  const [silent, ...others] = names.toReversed() as [string, ...string[]]
  let answer = () => {}
  const refreshFunc = (tell: (error: null, value: DataValue) => void) => {
    answer = () => tell(null, new DataValue({ value: { dataType: DataType.Int32, value: 99 } }))
  }
  small.nodes.get(silent)!.bindVariable({ refreshFunc }, true)
  for (const name of others)
    small.nodes.get(name)!.setValueFromSource({ dataType: DataType.Int32, value: 88 })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await eventually(() => {
    vi.advanceTimersByTime(100)
    expect([...others, silent].map(shown)).toEqual([...others.map(() => 88), 'BadTimeout'])
  })
  vi.useRealTimers()
  await eventually(() => {
    answer()
    expect(shown(silent)).toBe(99)
  })
  await connection.disconnect()
})
