/*
 * Plays one device of the endurance plant, over Modbus or OPC UA as the first argument says. Tag
 * values are computed from a tag's number and the current second, so they need no storage. Outputs
 * and setpoints that a client writes go through RetainedValues, which works with the file named on
 * the command line. The process prints "ready" once its server has started.
 */
import { answerTo, type DeviceMemory, modbusDevice } from '@zelmora/driver-modbus/test-support'
import { DataType, StatusCodes, Variant } from 'node-opcua-client'
import { opcUaDevice } from './opcua-device.ts'
import {
  type DeviceName,
  deviceOf,
  OUTPUTS,
  outputName,
  plantValue,
  SETPOINTS,
  setpointName,
  tagName,
  thisSecond,
} from './plant.ts'
import { RetainedValues } from './retained-values.ts'

/** One device of the plant, in a process that can be killed. */

const [device, port, tags, retainedFile, certificates] = process.argv.slice(2) as [
  DeviceName,
  string,
  string,
  string,
  string,
]
const retained = new RetainedValues(retainedFile)

const serve = { modbus: serveModbus, opcua: serveOpcUa }
await serve[device](Number(port))
console.log('ready')

async function serveModbus(port: number): Promise<void> {
  // Values change only between two requests, since the two halves of a number belong together.
  let second = thisSecond()
  setInterval(() => {
    second = thisSecond()
  }, 50)
  // Input registers hold the computed tags, coils the outputs and holding registers the setpoints.
  // Reading any other place gives undefined, and writing it gives false.
  const memory: DeviceMemory = {
    read(area, offset) {
      if (area === 'coil' && offset < OUTPUTS) return retained.get(outputName(device, offset))
      if (area === 'hr' && offset < SETPOINTS) return retained.get(setpointName(device, offset))
      if (area !== 'ir' || offset >= Number(tags)) return undefined
      // Two neighbouring registers form one number, named by the even offset. Offsets 6 and 7 both
      // take the value of 6: for 0x00012345, register 6 gives 1 and register 7 gives 0x2345.
      const value = plantValue(2 * (offset >> 1), second)
      return offset % 2 ? value & 0xffff : value >>> 16
    },
    write(area, offset, value) {
      if (area === 'coil' && offset < OUTPUTS) retained.set(outputName(device, offset), value)
      else if (area === 'hr' && offset < SETPOINTS) retained.set(setpointName(device, offset), value)
      else return false
      return true
    },
  }
  const server = modbusDevice((request) => answerTo(request, memory)).listen(port, '127.0.0.1')
  // If the port is taken, the promise rejects and the process ends without having said "ready".
  await new Promise((resolve, reject) => server.once('listening', resolve).once('error', reject))
}

async function serveOpcUa(port: number): Promise<void> {
  const { addVariable, server } = await opcUaDevice(port, certificates)
  const numbers = Array.from({ length: Number(tags) }, (_, number) => number)
  // The numbers run over all tags of the plant, and a node keeps its tag's number after the
  // filter, since both its name and its value depend on it.
  const nodes = numbers
    .filter((number) => deviceOf(number) === device)
    .map((number) => ({ number, node: addVariable(tagName(number), DataType.UInt32) }))
  const update = () => {
    const second = thisSecond()
    for (const { node, number } of nodes) {
      node.setValueFromSource({ dataType: DataType.UInt32, value: plantValue(number, second) })
    }
  }
  // Gives the nodes their first values before the server starts, not a second later.
  update()
  setInterval(update, 1000)

  // Values are retained as numbers: a written true is stored as 1, and read turns it back into
  // true for a Boolean node.
  const retain = (name: string, dataType: DataType) => {
    const read = (value: number) => (dataType === DataType.Boolean ? value === 1 : value)
    addVariable(name, dataType).bindVariable({
      get: () => new Variant({ dataType, value: read(retained.get(name)) }),
      set: ({ value }: Variant) => {
        retained.set(name, Number(value))
        return StatusCodes.Good
      },
    })
  }
  for (let index = 0; index < OUTPUTS; index += 1) retain(outputName(device, index), DataType.Boolean)
  for (let index = 0; index < SETPOINTS; index += 1) retain(setpointName(device, index), DataType.UInt16)
  await server.start()
}
