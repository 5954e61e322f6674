import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { EngineLink } from './engine-link.ts'
import { eventually } from './eventually.ts'
import { HEALTHY, type NeighbourPorts, neighbourProject } from './neighbours-plant.ts'
import { Program } from './program.ts'

/** A healthy device obeys within this time, whatever stands beside it. */
const OBEYS_WITHIN_MS = 1000
/** A hold has to outlast the longest way of its "on" to the device. */
const HOLD_MS = 1500

interface Expectation {
  /** What somebody did. */
  deed: string
  tag: string
  value: number
  /** The wall time from which on the device has to have the value. */
  from: number
}

interface NeighboursSettings {
  ports: NeighbourPorts
  /** The built program of the devices. */
  program: string
  /** Answers the path of a file of the run. */
  file(name: string): string
}

/**
 * Commands healthy devices that stand beside dead, slow and hanging ones, while scripts write without a pause. The
 * devices' own log tells whether they obeyed in time, and whether what was set last has stayed.
 */
export class Neighbours {
  readonly project
  readonly #devices: Program
  readonly #logFile: string
  readonly #close: () => void
  readonly #expected: Expectation[] = []
  #rounds = 0

  private constructor({ file, ports }: NeighboursSettings, devices: Program, close: () => void) {
    this.project = neighbourProject(ports, file('serial-line'))
    this.#logFile = file('neighbours.log')
    this.#devices = devices
    this.#close = close
  }

  static async start(settings: NeighboursSettings): Promise<Neighbours> {
    const { file, ports, program } = settings
    const args = [program, JSON.stringify(ports), file('neighbour-certificates')]
    const devices = new Program({ args, ready: /^ready/, logFile: file('neighbours.log') })
    await devices.start()
    const path = file('serial-line')
    const line = spawn('socat', [`PTY,link=${path},raw,echo=0`, `TCP:127.0.0.1:${ports.serial}`])
    process.on('exit', () => line.kill())
    await eventually('there is a serial line', () => existsSync(path))
    return new Neighbours(settings, devices, () => line.kill())
  }

  async end(): Promise<void> {
    this.#close()
    await this.#devices.kill()
  }

  /** To be called while the engine is well. */
  async command(address: string): Promise<void> {
    this.#rounds += 1
    const open = () => EngineLink.open(address)
    const link = await open()
    const names = HEALTHY.flatMap((device) => [`${device}.Speed`, `${device}.Run`])
    await eventually('all healthy devices have values', async () =>
      (await link.call('tags.read', { names })).every(({ q }) => q === 'good'),
    )
    await link.call('tags.write', { name: 'Flood', value: this.#rounds })
    await Promise.all(HEALTHY.map((device) => this.#setAndHold(link, device)))
    await Promise.all([
      this.#stopDuringStart(link),
      this.#setDuringLoad(link),
      this.#leaveDuringDose(await open()),
    ])
    link.close()
  }

  /** Sets a speed, and then holds a button for a while. */
  async #setAndHold(link: EngineLink, device: string): Promise<void> {
    const [speed, run] = [`${device}.Speed`, `${device}.Run`]
    this.#expect('set', speed, this.#rounds)
    await press(link, speed, this.#rounds)
    await pause(OBEYS_WITHIN_MS)
    this.#expect('held', run, 1)
    await link.call('tags.hold', { name: run }).catch(() => {})
    await pause(HOLD_MS)
    this.#expect('let go', run, 0)
    await link.call('tags.release', { name: run })
    await pause(OBEYS_WITHIN_MS)
  }

  /** "Start" writes to a slow device and then switches a drive on. "Stop" is pressed in between. */
  async #stopDuringStart(link: EngineLink): Promise<void> {
    const start = async () => {
      const work = this.#rounds
      await press(link, 'slow1.Speed', work, work)
      await press(link, 'gateway1.Run', true, work)
    }
    const started = start()
    await pause(200)
    await press(link, 'gateway1.Run', false)
    await started
    this.#expect('stopped during a start', 'gateway1.Run', 0)
  }

  /** A recipe waits for a slow device while somebody sets one of its other values by hand. */
  async #setDuringLoad(link: EngineLink): Promise<void> {
    const loaded = link.call('recipes.load', { typeId: 'speeds', name: 'Fast' }).catch(() => {})
    await pause(200)
    await press(link, 'gateway3.Speed', this.#rounds)
    await loaded
    this.#expect('set during the load of a recipe', 'gateway3.Speed', this.#rounds)
  }

  /** A script opens a valve and closes it a second later, when whoever has started it is gone. */
  async #leaveDuringDose(link: EngineLink): Promise<void> {
    await link.call('scripts.run', { scriptId: 'dose' })
    link.close()
    await pause(1000)
    this.#expect('dosed', 'serial3.Run', 0)
  }

  #expect(deed: string, tag: string, value: number): void {
    this.#expected.push({ deed, tag, value, from: Date.now() + OBEYS_WITHIN_MS })
  }

  /** What the devices' log says against the promises, and how much was promised. */
  verdict(): { promises: number; broken: string[] } {
    const lines = readFileSync(this.#logFile, 'utf8').matchAll(/^(\d+) (\S+) = (\d+)$/gm)
    const log = Array.from(lines, ([, at, tag, value]) => ({ at: Number(at), tag, value: Number(value) }))
    const broken = this.#expected.flatMap(({ deed, from, tag, value }) => {
      const had = log.findLast((entry) => entry.tag === tag && entry.at <= from)?.value ?? 0
      if (had === value) return []
      const later = log.find((entry) => entry.tag === tag && entry.at > from && entry.value === value)
      const outcome = later ? `${later.at - from} ms too late` : `it had ${had}, and never got that`
      return [`${tag} was ${deed} to have ${value}: ${outcome}`]
    })
    return { promises: this.#expected.length, broken }
  }
}

/** Completes when the station has answered, whatever it says: the device's log tells whether it has obeyed. */
async function press(link: EngineLink, name: string, value: number | boolean, work?: number): Promise<void> {
  await link.call('tags.write', { name, value }, work === undefined ? {} : { work }).catch(() => {})
}
