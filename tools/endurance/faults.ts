import { setTimeout as pause } from 'node:timers/promises'
import { eventually } from './eventually.ts'
import { DEVICES, type DeviceName } from './plant.ts'
import { descendants } from './processes.ts'
import type { Station } from './station.ts'

type Random = (limit: number) => number
type Fault = (station: Station, random: Random) => Promise<void>

/** Faults around the station. */
const OUTSIDE = {
  async 'a device loses power'(station, random) {
    const name = DEVICES[random(DEVICES.length)]!
    await station.devices[name].kill()
    await untilMarked(station, name)
    // Sometimes the device is away for longer than the engine tries to switch an output off.
    if (random(3) === 0) await pause(40_000)
    await station.devices[name].start()
  },
  async 'a device falls silent'(station, random) {
    const name = DEVICES[random(DEVICES.length)]!
    station.devices[name].freeze()
    try {
      await untilMarked(station, name)
    } finally {
      station.devices[name].thaw()
    }
  },
  /** The network stands still as a radio link does: messages that were sent meanwhile arrive afterwards. */
  async 'a network stands still'(station, random) {
    const name = DEVICES[random(DEVICES.length)]!
    station.cables[name].hold()
    try {
      await station.writeInVain(name)
      await untilMarked(station, name)
      await pause(random(20_000))
    } finally {
      station.cables[name].deliver()
    }
  },
  /** The device is not told of the end of the old connection either, and takes no second one. */
  async 'a cable is pulled'(station, random) {
    station.gateway?.pullCable()
    try {
      await station.writeInVain('modbus')
      await untilMarked(station, 'modbus')
      await pause(random(30_000))
    } finally {
      station.gateway?.plugCableIn()
    }
  },
  async 'a database server dies'({ databases }, random) {
    const { server } = databases[random(databases.length)]!
    await server?.kill()
    await pause(random(10_000))
    await server?.start()
  },
} satisfies Record<string, Fault>

/** Deaths of processes, which are then started anew. */
const DEATHS = {
  async 'the engine dies'(station, random) {
    await station.killEngine()
    await untilMarked(station)
    await pause(random(3000))
    await station.restartEngine()
  },
  'a driver host dies': (_station, random) => killOne('driver-host.cjs', random),
  'a database host dies': (_station, random) => killOne('db-host.cjs', random),
} satisfies Record<string, Fault>

/** Faults that the station's processes have to live through. */
const TRIALS = {
  async 'the engine hangs'(station) {
    station.engine.freeze()
    try {
      await untilMarked(station)
    } finally {
      station.engine.thaw()
    }
  },
  async 'the clock steps'(station, random) {
    station.stepClock((random(7200) - 3600) * 1000)
    await pause(5000)
  },
  async 'the disk fills'({ disk }, random) {
    disk?.fill()
    await pause(3000 + random(10_000))
    disk?.free()
  },
} satisfies Record<string, Fault>

type Names<Faults> = (keyof Faults)[]
export const OUTSIDE_NAMES = Object.keys(OUTSIDE) as Names<typeof OUTSIDE>
export const DEATH_NAMES = Object.keys(DEATHS) as Names<typeof DEATHS>
export const TRIAL_NAMES = Object.keys(TRIALS) as Names<typeof TRIALS>

/** All faults. Each one passes: at its end, everything works again. */
export const FAULTS = { ...OUTSIDE, ...DEATHS, ...TRIALS }
export type FaultName = keyof typeof FAULTS

/** Waits until the window marks the values of a device as old; without a device, those of all. */
function untilMarked({ window }: Station, device?: DeviceName): Promise<void> {
  return eventually(`the window trusts no value of ${device ?? 'the engine'}`, async () => {
    const values = await window.values()
    return values.every((value) => value.age === undefined || (device && value.device !== device))
  })
}

async function killOne(command: string, random: Random): Promise<void> {
  const found = (await descendants()).filter((child) => child.command.includes(command))
  if (found.length > 0) process.kill(found[random(found.length)]!.pid, 'SIGKILL')
}
