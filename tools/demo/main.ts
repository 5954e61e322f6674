import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onEndSignal } from '@zelmora/basics/node'
import { answerTo, modbusDevice } from '@zelmora/driver-modbus/test-support'
import { startOpcUaServer } from './opcua-server.ts'
import { Plant } from './plant.ts'
import { plantRegisters } from './plant-registers.ts'

/**
 * The devices of the demo project: a pump station that exists only here. Says "ready" once all of them answer, and ends
 * with the process that started it.
 */

const STEP_MS = 100

process.on('disconnect', () => process.exit(0))
// The parent process may have ended while this one was loading.
if (!process.connected) process.exit(0)
// The signal is ignored, since the station still has outputs to switch off.
onEndSignal(() => {})

const [folder = '', modbusPort, opcuaPort] = process.argv.slice(2)
mkdirSync(folder, { recursive: true })
const plant = new Plant()

/** The file in which the controller keeps its mode: like any controller, it knows that after a loss of power. */
const modeFile = join(folder, 'mode')
let keptMode = readMode()
plant.auto = keptMode === 'auto'

function readMode(): string {
  try {
    return readFileSync(modeFile, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return 'auto'
    throw error
  }
}

function keepMode(): void {
  const mode = plant.auto ? 'auto' : 'manual'
  if (mode === keptMode) return
  writeFileSync(modeFile, mode)
  keptMode = mode
}

let lastStep = performance.now()
setInterval(() => {
  const now = performance.now()
  // After a sleep of the machine, the plant goes on where it was.
  plant.step(Math.min(now - lastStep, 10 * STEP_MS) / 1000)
  lastStep = now
}, STEP_MS)

const registers = plantRegisters(plant)
const controller = modbusDevice((request) => {
  const answer = answerTo(request, registers)
  keepMode()
  return answer
})
await Promise.all([
  new Promise<void>((resolve, reject) => {
    controller.on('error', reject).listen(Number(modbusPort), '127.0.0.1', resolve)
  }).catch(cannotUse(modbusPort)),
  startOpcUaServer(plant, Number(opcuaPort), join(folder, 'certificates')).catch(cannotUse(opcuaPort)),
])
process.send?.('ready')

function cannotUse(port: string | undefined) {
  return (error: Error) => {
    console.error(`The demo needs port ${port} of this machine for its simulated plant: ${error.message}`)
    process.exit(1)
  }
}
