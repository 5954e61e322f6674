import { type Area, TestDevice } from '@zelmora/driver-modbus/test-support'
import { startTestServer } from '@zelmora/driver-opcua/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { DataType, StatusCodes } from 'node-opcua-client'

type Value = number | boolean

/** A controller that keeps what it is told, and what it measures, until somebody or something changes it. */
export interface PlayedController {
  /** Of its connection. */
  readonly id: string
  readonly port: number
  /** Called for each value that a station changes there, but not for one that it only repeats. */
  changed: (tag: string, value: number) => void
  /** The connection of a project that finds the controller at this port. */
  connection(port: number): NonNullable<ProjectDocument['connections']>[number]
  addressOf(tag: string): string
  read(tag: string): number
  /** Changes what the controller measures. */
  measure(tag: string, value: Value): void
  close(): unknown
}

/** The controller lacks the values of the `broken` tags, which it has addresses for. */
export type StartController = (
  id: string,
  values: Record<string, Value>,
  broken: readonly string[],
) => Promise<PlayedController>

class ModbusController extends TestDevice {
  changed: (address: string, value: number) => void = () => {}

  override write(area: Area, offset: number, value: number): boolean {
    const before = this.read(area, offset)
    const isTaken = super.write(area, offset, value)
    if (isTaken && value !== before) this.changed(`${area}:${offset}`, value)
    return isTaken
  }
}

/** From here on, a Modbus controller has no registers. */
const LACKING = 1000

export const startModbusController: StartController = async (id, values, broken) => {
  const device = new ModbusController()
  const addresses = new Map<string, string>()
  const tags = new Map<string, string>()
  const sizes = { coil: 0, hr: 0 }
  for (const [tag, value] of Object.entries(values)) {
    const area = typeof value === 'boolean' ? 'coil' : 'hr'
    const address = `${area}:${sizes[area]}`
    sizes[area] += 1
    addresses.set(tag, address)
    tags.set(address, tag)
    device.places.set(address, Number(value))
  }
  for (const [index, tag] of broken.entries()) addresses.set(tag, `hr:${LACKING + index}`)
  const controller: PlayedController = {
    id,
    port: await device.listen(),
    changed: () => {},
    connection: (port) => ({
      ...{ id, name: id, driver: 'modbus-tcp' },
      // A busy machine may hold it up for longer than a controller needs.
      params: { host: '127.0.0.1', port, timeoutMs: 10_000 },
    }),
    addressOf: (tag) => addresses.get(tag)!,
    read: (tag) => device.places.get(addresses.get(tag)!)!,
    measure: (tag, value) => device.places.set(addresses.get(tag)!, Number(value)),
    close: () => device.close(),
  }
  device.changed = (address, value) => controller.changed(tags.get(address)!, value)
  return controller
}

export const startOpcUaController: StartController = async (id, values, broken) => {
  const server = await startTestServer(0)
  const present = new Map(Object.entries(values))
  const variantOf = (value: Value) => {
    return { dataType: typeof value === 'boolean' ? DataType.Boolean : DataType.UInt16, value }
  }
  const set = (tag: string, value: Value) => {
    present.set(tag, value)
    server.nodes.get(tag)!.setValueFromSource(variantOf(value))
  }
  const controller: PlayedController = {
    id,
    port: server.port,
    changed: () => {},
    connection: (port) => ({
      ...{ id, name: id, driver: 'opcua' },
      params: { endpointUrl: `opc.tcp://127.0.0.1:${port}` },
    }),
    addressOf: (tag) => `ns=1;s=${tag}`,
    read: (tag) => Number(present.get(tag)),
    measure: set,
    close: () => server.close(),
  }
  for (const [tag, value] of present) {
    server.addNode(tag, variantOf(value))
    server.answerWrites(tag, (written) => {
      if (written !== present.get(tag)) controller.changed(tag, Number(written))
      set(tag, written as Value)
      return StatusCodes.Good
    })
  }
  for (const tag of broken) {
    server.addNode(tag, variantOf(0))
    server.nodes.get(tag)!.setValueFromSource({ dataType: DataType.Null }, StatusCodes.BadSensorFailure)
  }
  return controller
}
