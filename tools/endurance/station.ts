import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { Cable, DistantPlace, seededRandom } from '@zelmora/basics/test-support'
import { unknownPassword } from '@zelmora/engine/test-support'
import { newSigner, packProject } from '@zelmora/project-schema/test-support'
import { EngineLink } from './engine-link.ts'
import { eventually } from './eventually.ts'
import { type LogDatabase, logFiles, startLogServers } from './log-databases.ts'
import { Neighbours } from './neighbours.ts'
import { Operator } from './operator.ts'
import {
  DEVICES,
  type DeviceName,
  FIRST_VAIN_VALUE,
  OPERATORS,
  OUTPUTS,
  outputName,
  type Places,
  type PlantSize,
  plantProject,
  SETPOINTS,
  setpointName,
  thisSecond,
  withPart,
} from './plant.ts'
import { Program } from './program.ts'
import { logLine, readRetained } from './retained-values.ts'
import { SmallDisk } from './small-disk.ts'
import { OperatorWindow } from './window.ts'
import { Witness } from './witness.ts'

const TOKEN = 'endurance'

export interface StationSettings {
  seed: number
  size: PlantSize
  /** The built programs. */
  programs: { engine: string; device: string; neighbours: string; clock: string; window: URL }
  /** Whether the project's databases are on real servers, or files of the station. */
  databases: 'servers' | 'files'
  /** Whether the station's data lies on a disk that can be filled. */
  smallDisk: boolean
  /** Whether a gateway that takes one connection only stands before the Modbus device, in a network of its own. */
  gateway: boolean
  /** Whether healthy devices that stand beside dead, slow and hanging ones are commanded after each fault. */
  neighbours: boolean
}

/** The whole plant: devices, databases, the built engine, its operators and its window. */
export class Station {
  readonly folder = mkdtempSync(join(tmpdir(), 'endurance-'))
  readonly dataDir = join(this.folder, 'data')
  readonly witness = new Witness()
  readonly settings: StationSettings
  /** The seconds in which the engine was killed. */
  readonly engineDeaths: number[] = []
  readonly operators: Operator[] = []
  readonly #closers: (() => unknown)[] = []
  disk: SmallDisk | undefined
  gateway: DistantPlace | undefined
  neighbours: Neighbours | undefined
  databases!: LogDatabase[]
  devices!: Record<DeviceName, Program>
  /** The connections between the engine and the devices. */
  cables!: Record<DeviceName, Cable>
  engine!: Program
  window!: OperatorWindow
  #address = ''
  #vainWrites = 0

  private constructor(settings: StationSettings) {
    this.settings = settings
  }

  static async start(settings: StationSettings): Promise<Station> {
    const station = new Station(settings)
    try {
      await station.#start()
      return station
    } catch (error) {
      await station.end()
      throw error
    }
  }

  async #start(): Promise<void> {
    const { programs, size, smallDisk } = this.settings
    mkdirSync(this.dataDir)
    if (smallDisk) this.disk = SmallDisk.mount(this.dataDir)
    this.#closers.push(() => this.disk?.unmount())
    this.databases = this.settings.databases === 'files' ? logFiles(this.dataDir) : await startLogServers()
    for (const { server } of this.databases) this.#closers.push(() => server?.stop())

    const ports = { modbus: await freePort(), opcua: await freePort() }
    const startDevice = async (name: DeviceName) => {
      const settings = [name, String(ports[name]), String(size.tags), this.#retained(name)]
      const args = [programs.device, ...settings, this.#file('certificates')]
      const device = new Program({ args, ready: /^ready/, logFile: this.logOf(name) })
      this.#closers.push(() => device.kill())
      await device.start()
      return device
    }
    this.devices = { modbus: await startDevice('modbus'), opcua: await startDevice('opcua') }

    if (this.settings.neighbours) await this.#startNeighbours()
    await this.#startEngine(this.#packProject(await this.#layCables(ports)))
    this.window = await OperatorWindow.open(this.#address, programs.window)
    this.#closers.push(() => this.window.close())
    this.#callOperators()
  }

  async #startNeighbours(): Promise<void> {
    const names = ['gateway', 'serial', 'opcua', 'slow', 'controller'] as const
    const ports = Object.fromEntries(await Promise.all(names.map(async (name) => [name, await freePort()])))
    const { neighbours: program } = this.settings.programs
    this.neighbours = await Neighbours.start({ ports, program, file: (name) => this.#file(name) })
    this.#closers.push(() => this.neighbours?.end())
  }

  /** Connects the engine with the devices; answers the addresses at which it finds them. */
  async #layCables(ports: Record<DeviceName, number>): Promise<Places> {
    this.cables = { modbus: new Cable(ports.modbus), opcua: new Cable(ports.opcua) }
    const { modbus, opcua } = this.cables
    this.#closers.push(
      () => modbus.cut(),
      () => opcua.cut(),
    )
    const host = '127.0.0.1'
    const places = { modbus: { host, port: await modbus.open() }, opcua: { host, port: await opcua.open() } }
    if (!this.settings.gateway) return places
    this.gateway = await DistantPlace.of(places.modbus.port)
    this.#closers.push(() => this.gateway?.close())
    return { ...places, modbus: { host: this.gateway.host, port: this.gateway.port } }
  }

  #packProject(places: Places): string {
    const definitions = this.databases.map(({ definition }) => definition)
    const engineer = { username: 'eve', roles: ['admin'], password: unknownPassword }
    const project = withPart(plantProject(this.settings.size, places, definitions), this.neighbours?.project)
    const file = this.#file('project.zmproj')
    writeFileSync(file, packProject(project, [engineer], newSigner()))
    return file
  }

  async #startEngine(project: string): Promise<void> {
    const { clock, engine } = this.settings.programs
    this.stepClock(0)
    const port = String(await freePort())
    // Node enlarges its space for new objects in steps, at any time. At its full size from the start, any growth comes
    // from the station itself.
    const newSpace = '--min-semi-space-size=32'
    const args = [newSpace, engine, '--data', this.dataDir, '--port', port, '--token', TOKEN]
    const settings = {
      env: { NODE_OPTIONS: `--import=${clock}`, STEPPED_CLOCK: this.#file('clock') },
      ready: /listening on/,
      logFile: this.#file('engine.log'),
    }
    this.#address = `ws://127.0.0.1:${port}/?token=${TOKEN}`
    // Only the first start brings a project along.
    const first = new Program({ ...settings, args: [...args, '--project', project] })
    this.#closers.push(() => first.kill())
    await first.start()
    const link = await EngineLink.open(this.#address)
    for (const { name, server } of this.databases) {
      const value = server?.connection.password
      if (value) await link.call('secrets.set', { ref: `database:${name}`, value })
    }
    link.close()
    await first.stop()
    this.engine = new Program({ ...settings, args })
    this.#closers.push(() => this.engine.kill())
    await this.engine.start()
  }

  #callOperators(): void {
    const { seed, size } = this.settings
    const numbers = Array.from({ length: size.shown }, (_, number) => number)
    for (let index = 0; index < OPERATORS; index += 1) {
      const operator = new Operator({
        address: this.#address,
        random: seededRandom(seed + index),
        witness: this.witness,
        watched: numbers.filter((number) => number % OPERATORS === index),
        index,
        pauseMs: 150,
      })
      this.operators.push(operator)
      this.#closers.push(() => operator.leave())
    }
  }

  /** Writes setpoints while the network is away. Such a write is told as failed, and must never happen later. */
  async writeInVain(device: DeviceName): Promise<void> {
    // A device that has just answered may still get a write.
    await pause(1000)
    const link = await EngineLink.open(this.#address).catch(() => undefined)
    // The engine may be away, too.
    if (!link) return
    const writes = Array.from({ length: SETPOINTS }, async (_, index) => {
      const name = setpointName(device, index)
      this.#vainWrites += 1
      const value = FIRST_VAIN_VALUE + this.#vainWrites
      await link.call('tags.write', { name, value }).catch(() => this.witness.vain.add(logLine(name, value)))
    })
    await Promise.all(writes)
    link.close()
  }

  async killEngine(): Promise<void> {
    this.engineDeaths.push(thisSecond())
    await this.engine.kill()
  }

  async restartEngine(): Promise<void> {
    await this.engine.start()
    await this.window.engineRestarted()
  }

  /** Moves the wall clock of the station's processes to so many milliseconds from the true one. */
  stepClock(offsetMs: number): void {
    writeFileSync(this.#file('clock.new'), String(offsetMs))
    renameSync(this.#file('clock.new'), this.#file('clock'))
  }

  /** The outputs that are on, by the devices' own state. */
  outputsOn(): string[] {
    return DEVICES.flatMap((device) => {
      const retained = readRetained(this.#retained(device))
      const outputs = Array.from({ length: OUTPUTS }, (_, index) => outputName(device, index))
      return outputs.filter((name) => retained[name] === 1)
    })
  }

  /** Waits after a fault until everything works again, and no output is left on. */
  async settle(): Promise<void> {
    await eventually('every value on the screen is good and new', async () => {
      const values = await this.window.values()
      return values.length === this.settings.size.shown && values.every(({ age = Infinity }) => age <= 10)
    })
    const link = await EngineLink.open(this.#address)
    await eventually('the databases have all rows', async () => {
      const states = await link.call('databases.status')
      return states.every(
        ({ loggers, status }) => status === 'connected' && loggers.every(({ queue }) => queue === 0),
      )
    })
    link.close()
    await Promise.all(this.operators.map((operator) => operator.rest()))
    await eventually('no output is on without a holder', () => this.outputsOn().length === 0)
    for (const operator of this.operators) operator.goOn()
  }

  /** Commands the neighbours, and notes what their devices have to show for it. */
  async commandNeighbours(): Promise<void> {
    await this.neighbours?.command(this.#address)
  }

  async verifyAudit(): Promise<boolean> {
    const link = await EngineLink.open(this.#address)
    const { ok } = await link.call('audit.verify')
    link.close()
    return ok
  }

  /** Stores what the screen and the engine show now. */
  async keepEvidence(): Promise<void> {
    await this.window.screenshot(this.#file('window.png'))
    const link = await EngineLink.open(this.#address)
    const states = {
      outputsOn: this.outputsOn(),
      connections: await link.call('connections.status'),
      databases: await link.call('databases.status'),
      log: await link.call('syslog.list', {}),
    }
    writeFileSync(this.#file('states.json'), JSON.stringify(states, undefined, 2))
    link.close()
  }

  /** Ends everything, the last one started first. A failure does not keep the others from ending. */
  async end(): Promise<void> {
    const errors: unknown[] = []
    for (const close of this.#closers.splice(0).reverse()) {
      try {
        await close()
      } catch (error) {
        errors.push(error)
      }
    }
    if (errors.length > 0) throw new AggregateError(errors, 'The plant did not end cleanly')
  }

  removeFolder(): void {
    rmSync(this.folder, { recursive: true, force: true })
  }

  logOf(device: DeviceName): string {
    return this.#file(`${device}.log`)
  }

  #file(name: string): string {
    return join(this.folder, name)
  }

  #retained(device: DeviceName): string {
    return this.#file(`${device}.json`)
  }
}

function freePort(): Promise<number> {
  return new Promise((resolve) => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const { port } = server.address() as { port: number }
      server.close(() => resolve(port))
    })
  })
}
