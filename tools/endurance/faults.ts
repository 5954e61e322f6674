import { setTimeout as pause } from 'node:timers/promises'
import { eventually } from './eventually.ts'
import { DEVICES, type DeviceName } from './plant.ts'
import { descendants } from './processes.ts'
import type { Station } from './station.ts'

type Random = (limit: number) => number
type Fault = (station: Station, random: Random) => Promise<void>

/** What happens around the station. */
const OUTSIDE = {
  async 'a device loses power'(station, random) {
    const name = DEVICES[random(DEVICES.length)]!
    await station.devices[name].kill()
    await untilMarked(station, name)
    // Sometimes for longer than the engine tries to switch an output off.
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
  /** As on a radio link: what was sent meanwhile arrives afterwards. */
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
  /** The end of the old connection gets lost as well, and the device takes no second one. */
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

/** What happens to processes that are then started anew. */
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

/** What the station's processes live through. */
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

/** Each of them passes: at its end, everything is there again. */
export const FAULTS = { ...OUTSIDE, ...DEATHS, ...TRIALS }
export type FaultName = keyof typeof FAULTS

/** The window must say that these values are old; of all devices when none is named. */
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
