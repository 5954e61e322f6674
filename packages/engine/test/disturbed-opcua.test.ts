import { test } from 'vitest'
import { startOpcUaController } from '../test-support/played-controller.ts'
import { DISTURBED_PIECES } from './disturbed-logic.ts'
import { LONGEST, playEverySituation } from './everyday-situations.ts'

test(
  'OPC UA controllers are told what the integrator meant, whatever comes in between',
  { timeout: LONGEST },
  () => playEverySituation(startOpcUaController, DISTURBED_PIECES),
)
