import { setTimeout as pause } from 'node:timers/promises'
import { expect } from 'vitest'
import type { StartController } from '../test-support/played-controller.ts'
import type { Piece } from './everyday-logic.ts'
import { ONE_WAY, Plant, SLOW_ONE_WAY } from './everyday-plant.ts'

/** All times are in ms. */
const OUTAGE = 3000
/** So much later than the station does the controller come in the morning. */
const LATER = 3000
/** And so much later the second one. */
const LATER_STILL = 2000
/** Without any fault, all situations take a quarter of this. */
export const LONGEST = 600_000

const SITUATIONS: Record<string, (plant: Plant) => Promise<unknown>> = {
  async 'in ordinary use'(plant) {
    plant.changeUnseen()
    await plant.deploy()
    plant.signIn()
  },
  async 'after a deploy of the same project'(plant) {
    plant.changeUnseen()
    await plant.deployMeanwhile()
  },
  async 'after a short outage'(plant) {
    plant.cut()
    plant.changeUnseen()
    await pause(OUTAGE)
    await plant.missSecond()
    await plant.first.open()
    await plant.second.open()
  },
  async 'after a restart of the station, with a second controller that comes much later'(plant) {
    await plant.station.engine.stop()
    plant.second.cut()
    plant.changeUnseen()
    await plant.station.start()
    plant.signIn()
    await plant.showsAll()
    await plant.useWithoutSecond()
    await plant.second.open()
  },
  async 'in the morning, with controllers that come later, the first of which answers slowly'(plant) {
    await plant.finishWork()
    await plant.cutPower()
    plant.changeUnseen()
    await plant.station.start()
    plant.signIn()
    await pause(LATER)
    await plant.first.delay(SLOW_ONE_WAY)
    await plant.first.open()
    await pause(LATER_STILL)
    await plant.missSecond()
    await plant.second.open()
    await plant.showsAll()
    await plant.first.delay(ONE_WAY)
  },
}

/** Plays all pieces in every situation, and tells what the controllers were told otherwise than the integrator meant. */
export async function playEverySituation(
  startController: StartController,
  pieces: Record<string, Piece>,
): Promise<void> {
  const plant = await Plant.build(startController, pieces)
  try {
    for (const [situation, happen] of Object.entries(SITUATIONS)) {
      await plant.comeThrough(happen)
      expect.soft((await plant.useAll()).join('\n'), situation).toBe('')
    }
  } finally {
    await plant.close()
  }
}
