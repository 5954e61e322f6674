/*
 * Translates between Modbus registers and the fields of a live plant. Each read takes the plant's
 * present state, and a write changes the plant directly, so nothing is stored here. Offsets are
 * positions in the arrays below, so a changed order moves the addresses that clients use.
 */
import type { DeviceMemory } from '@zelmora/driver-modbus/test-support'
import type { Plant } from './plant.ts'

/** Speeds, positions and the level are numbers from 0 to 10000. */
const FULL = 10_000

/** The plant as its controller shows it over Modbus. */
export function plantRegisters(plant: Plant): DeviceMemory {
  const [first, second] = plant.pumps
  return {
    read(area, offset) {
      switch (area) {
        case 'ir':
          // An offset beyond the array gives undefined, which stands for a register that does not
          // exist.
          return inputRegisters(plant)[offset]
        case 'hr':
          return [first.setpoint, second.setpoint, plant.valve].map(inFull)[offset]
        case 'coil':
          return [first.runCommand, second.runCommand, plant.faultReset, plant.auto].map(Number)[offset]
        case 'di':
          return [first.running, second.running, first.fault, second.fault, plant.highLevel].map(Number)[
            offset
          ]
      }
    },
    // Returns false for whatever cannot be written: the read-only areas, unknown offsets, and
    // holding values above 10000. A setpoint of 8000 becomes 0.8.
    write(area, offset, value) {
      const on = value === 1
      if (area === 'coil' && offset < 2) plant.pumps[offset]!.runCommand = on
      else if (area === 'coil' && offset === 2) plant.faultReset = on
      else if (area === 'coil' && offset === 3) plant.auto = on
      else if (area === 'hr' && value <= FULL && offset < 2) plant.pumps[offset]!.setpoint = value / FULL
      else if (area === 'hr' && value <= FULL && offset === 2) plant.valve = value / FULL
      else return false
      return true
    },
  }
}

function inputRegisters(plant: Plant): number[] {
  const [first, second] = plant.pumps
  const view = new DataView(new ArrayBuffer(32))
  // A level of 55 percent becomes 0.55 and is shown as 5500.
  view.setUint16(0, inFull(plant.level / 100))
  for (const [register, value] of [
    [2, plant.inflow],
    [4, plant.outflow],
    [6, plant.pressure],
    [10, first.current],
    [12, second.current],
  ] as const) {
    // A register has two bytes and a float four, high half first: the inflow at register 2 fills
    // bytes 4 to 7, which are registers 2 and 3.
    view.setFloat32(2 * register, value)
  }
  view.setUint16(16, inFull(first.speed))
  view.setUint16(18, inFull(second.speed))
  // Byte 28 is register 14, so the count takes registers 14 and 15.
  view.setUint32(28, plant.runHours)
  return Array.from({ length: 16 }, (_, register) => view.getUint16(2 * register))
}

function inFull(share: number): number {
  return Math.round(share * FULL)
}
