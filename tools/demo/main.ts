import { answerTo, modbusDevice } from '@zelmora/driver-modbus/test-support'
import { startOpcUaServer } from './opcua-server.ts'
import { Plant } from './plant.ts'
import { plantRegisters } from './plant-registers.ts'

/** The devices of the demo project: a pump station that exists only here. Ends with the process that started it. */

const MODBUS_PORT = 5020
const OPCUA_PORT = 4840
const STEP_MS = 100

process.on('disconnect', () => process.exit(0))
// That process may have ended while this one was loading.
if (!process.connected) process.exit(0)

const plant = new Plant()
let lastStep = performance.now()
setInterval(() => {
  const now = performance.now()
  // After a sleep the plant goes on where it was.
  plant.step(Math.min(now - lastStep, 10 * STEP_MS) / 1000)
  lastStep = now
}, STEP_MS)

const cannotServe = (what: string) => (error: Error) =>
  console.error(`The demo plant cannot serve ${what}: ${error.message}`)

const registers = plantRegisters(plant)
modbusDevice((request) => answerTo(request, registers))
  .on('error', cannotServe('Modbus'))
  .listen(MODBUS_PORT, '127.0.0.1')
startOpcUaServer(plant, OPCUA_PORT, process.argv[2] ?? 'opcua-demo').catch(cannotServe('OPC UA'))
