import { test } from 'vitest'
import { startModbusController } from '../test-support/played-controller.ts'
import { PIECES } from './everyday-logic.ts'
import { LONGEST, playEverySituation } from './everyday-situations.ts'

test('Modbus controllers are told what the integrator meant', { timeout: LONGEST }, () =>
  playEverySituation(startModbusController, PIECES),
)
