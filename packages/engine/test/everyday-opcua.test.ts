import { test } from 'vitest'
import { startOpcUaController } from '../test-support/played-controller.ts'
import { PIECES } from './everyday-logic.ts'
import { LONGEST, playEverySituation } from './everyday-situations.ts'

test('OPC UA controllers are told what the integrator meant', { timeout: LONGEST }, () =>
  playEverySituation(startOpcUaController, PIECES),
)
