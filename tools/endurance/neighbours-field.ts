import { once } from 'node:events'
import type { Server } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import {
  answerTo,
  type DeviceMemory,
  gateway,
  modbusDevice,
  type Responder,
  serialDevice,
} from '@zelmora/driver-modbus/test-support'
import { DataType, StatusCodes, Variant } from 'node-opcua-client'
import {
  ANSWERS_AFTER_MS,
  DEAD_UNITS,
  type NeighbourPorts,
  neighbourName,
  UNITS,
} from './neighbours-plant.ts'
import { opcUaDevice } from './opcua-device.ts'

/**
 * Healthy devices beside others that are dead, slow or hang, all in one process. It logs each value that one of them
 * gets, with the time.
 */

const [addresses, certificates] = process.argv.slice(2) as [string, string]
const ports: NeighbourPorts = JSON.parse(addresses)

/**
 * A gateway waits so long for a device, and then answers in its place. Nothing passes it meanwhile, so that this must be
 * shorter than the time within which its other devices have to obey.
 */
const GATEWAY_MS = 700

function log(name: string, value: number): void {
  console.log(`${Date.now()} ${name} = ${value}`)
}

/** A device with an output and a setpoint, and with the registers that a script floods. */
function memoryOf(road: string, unit: number): DeviceMemory {
  const values = new Map<string, number>()
  return {
    read: (area, offset) =>
      area === 'coil' || area === 'hr' ? (values.get(`${area}:${offset}`) ?? 0) : undefined,
    write(area, offset, value) {
      values.set(`${area}:${offset}`, value)
      if (offset === 0) log(neighbourName(road, unit, area === 'coil' ? 'Run' : 'Speed'), value)
      return true
    },
  }
}

/** The drives on one line, without the dead ones. */
function drives(road: string) {
  const alive = UNITS.filter((unit) => !DEAD_UNITS.includes(unit))
  return Object.fromEntries(alive.map((unit) => [unit, answering(memoryOf(road, unit), ANSWERS_AFTER_MS)]))
}

function answering(memory: DeviceMemory, afterMs: number): Responder {
  return async (request) => {
    await pause(afterMs)
    return answerTo(request, memory)
  }
}

/** A controller that answers one request after another. */
function alone(road: string, answersAfterMs: number): Server {
  const respond = answering(memoryOf(road, 1), answersAfterMs)
  let last: Promise<unknown> = Promise.resolve()
  return modbusDevice((request) => {
    const answer = last.then(() => respond(request))
    last = answer
    return answer
  })
}

async function serveOpcUa(port: number): Promise<void> {
  const { addVariable, server } = await opcUaDevice(port, certificates)
  for (const [part, dataType] of [
    ['Run', DataType.Boolean],
    ['Speed', DataType.UInt16],
  ] as const) {
    const name = neighbourName('opcua', 1, part)
    let value = 0
    addVariable(name, dataType).bindVariable({
      get: () => new Variant({ dataType, value: dataType === DataType.Boolean ? value === 1 : value }),
      set: (written: Variant) => {
        value = Number(written.value)
        log(name, value)
        return StatusCodes.Good
      },
    })
  }
  // The controller behind this node is away: nobody ever answers for it.
  const stuck = addVariable(neighbourName('opcua', 2, 'Speed'), DataType.UInt16)
  stuck.setValueFromSource({ dataType: DataType.UInt16, value: 0 })
  Object.assign(stuck, { writeAttribute: () => {} })
  await server.start()
}

const servers: [Server, number][] = [
  [gateway(drives('gateway'), GATEWAY_MS, true), ports.gateway],
  [serialDevice(drives('serial')), ports.serial],
  [alone('slow', 1000), ports.slow],
  [alone('controller', ANSWERS_AFTER_MS), ports.controller],
]
for (const [server, port] of servers) await once(server.listen(port, '127.0.0.1'), 'listening')
await serveOpcUa(ports.opcua)
console.log('ready')
