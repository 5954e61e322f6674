import { test } from 'vitest'
import { startModbusController } from '../test-support/played-controller.ts'
import { DISTURBED_PIECES } from './disturbed-logic.ts'
import { LONGEST, playEverySituation } from './everyday-situations.ts'

test(
  'Modbus controllers are told what the integrator meant, whatever comes in between',
  { timeout: LONGEST },
  () => playEverySituation(startModbusController, DISTURBED_PIECES),
)
