/*
 * Runs the simulated plant by calling its step directly, so that an hour passes without waiting
 * and with the same result each time. It also compares the controller's registers with the
 * addresses that the demo project uses.
 */
import { parseAddress } from '@zelmora/project-schema'
import { demoProject } from '@zelmora/project-schema/demo'
import { expect, test } from 'vitest'
import { Plant } from './plant.ts'
import { plantRegisters } from './plant-registers.ts'

/**
 * Ten steps make a second: 30 seconds are 300 steps, with each called after every one.
 */
const run = (plant: Plant, seconds: number, each = () => {}) => {
  for (let step = 0; step < seconds * 10; step += 1) {
    plant.step(0.1)
    each()
  }
}

test('the controller has every register of the demo project', () => {
  const registers = plantRegisters(new Plant())
  const addresses = demoProject().tags.flatMap(({ dataType, source }) =>
    source.type === 'device' && source.connectionId === 'controller' ? [{ dataType, ...source }] : [],
  )
  expect(addresses).toHaveLength(21)
  for (const { address, dataType } of addresses) {
    const { area, offset } = parseAddress(address)
    // Values of 32 bits take two registers, so the second must exist too.
    const last = ['float32', 'uint32'].includes(dataType) ? offset + 1 : offset
    expect(registers.read(area, last), address).toBeTypeOf('number')
  }
})

test('the well fills, a pump empties it, and full speed trips the pump until it is reset', () => {
  const plant = new Plant()
  const [pump] = plant.pumps
  run(plant, 30)
  expect(plant.level).toBeGreaterThan(60)
  pump.runCommand = true
  run(plant, 60)
  expect(plant.level).toBeLessThan(60)
  // The speed rises by 0.2 a second, so the setpoint of 0.8 is reached after about 4 seconds.
  expect(pump.speed).toBeCloseTo(0.8)
  pump.setpoint = 1
  // The speed passes 0.95 within a second and the pump trips some 40 seconds later, which leaves
  // enough time to ramp down to an outflow of 0.
  run(plant, 50)
  expect([pump.fault, pump.running, plant.outflow]).toEqual([true, false, 0])
  plant.faultReset = true
  // The reset clears itself after a second. The run command was never withdrawn, so the pump
  // starts again.
  run(plant, 2)
  expect([pump.fault, pump.running, plant.faultReset]).toEqual([false, true, false])
})

test("the demo's level control keeps the well between a quarter and two thirds", () => {
  const plant = new Plant()
  const levels: number[] = []
  // At its setpoint a pump moves 120 m³/h against an inflow of at most 85, so one is enough to
  // lower the level.
  run(plant, 3600, () => {
    const [pump] = plant.pumps
    if (plant.level >= 60) pump.runCommand = true
    if (plant.level <= 25) pump.runCommand = false
    levels.push(plant.level)
  })
  expect(Math.min(...levels)).toBeGreaterThan(20)
  expect(Math.max(...levels)).toBeLessThan(66)
})
