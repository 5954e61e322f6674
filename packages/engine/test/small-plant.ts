import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { EngineEvent, EngineEvents, TagValue } from '@zelmora/plugin-api'
import {
  newSigner,
  type PackedUser,
  type ProjectDocument,
  packProject,
} from '@zelmora/project-schema/test-support'
import { PlayedDriver } from '../src/connections/connection-test-support.ts'
import type { DriverFactory, DriverProcess } from '../src/connections/driver-process.ts'
import { Engine } from '../src/engine.ts'
import type { EngineOptions } from '../src/engine-options.ts'
import type { Session } from '../src/sessions/session.ts'

export const signer = newSigner()

/** Has the form of a hash, but no password belongs to it: for users whom tests sign in without one. */
export const NO_PASSWORD = `$argon2id$v=19$m=19456,t=2,p=1$${'a'.repeat(22)}$${'b'.repeat(43)}`

type TagDocument = NonNullable<ProjectDocument['tags']>[number]

export const memory = (name: string, fields: Partial<TagDocument> = {}): TagDocument => ({
  name,
  dataType: 'float64',
  access: 'RW',
  source: { type: 'memory' },
  ...fields,
})

/** A tank with a mixer and a valve, and something of everything that an operator works with. */
export const plant: ProjectDocument = {
  id: 'plant',
  name: 'Small plant',
  settings: { startScreen: 'main' },
  connections: [{ id: 'plc', name: 'PLC', driver: 'modbus-tcp', params: { host: '192.0.2.1' } }],
  alarmClasses: [{ id: 'process', name: 'Process', kind: 'alarm', priority: 2, color: '#f00' }],
  tags: [
    memory('Level', {
      source: { type: 'memory', initial: 40 },
      min: 0,
      max: 100,
      historian: { enabled: true },
      alarms: [{ id: 'HI', type: 'HI', limit: 80, classId: 'process', message: 'Level {value}' }],
    }),
    memory('Double', { access: 'R', source: { type: 'expression', expr: 'tag("Level") * 2' } }),
    memory('Speed', { dataType: 'int16', confirmMode: 'afterEntry', max: 1500 }),
    memory('Mixer', { dataType: 'bool' }),
    memory('Horn', { dataType: 'bool', access: 'R' }),
    {
      name: 'Valve',
      dataType: 'bool',
      access: 'RW',
      source: { type: 'device', connectionId: 'plc', address: 'C1' },
    },
  ],
  screens: [
    {
      id: 'main',
      name: 'Main',
      width: 800,
      height: 600,
      elements: [
        {
          id: 'start',
          type: 'core.button',
          x: 0,
          y: 0,
          w: 90,
          h: 40,
          props: { label: 'Start' },
          events: { click: [{ type: 'script', scriptId: 'start' }] },
        },
      ],
    },
  ],
  scripts: [
    {
      id: 'start',
      name: 'Start',
      trigger: { type: 'action' },
      code: 'tags.write("Mixer", true); ui.element("main", "start").text("Runs"); return event.user',
    },
  ],
  recipeTypes: [
    {
      id: 'mix',
      name: 'Mix',
      fields: [
        { id: 'level', tag: 'Level', label: 'Level' },
        { id: 'speed', tag: 'Speed', label: 'Speed' },
      ],
      records: [{ name: 'Paint', values: { level: 55, speed: 900 } }],
    },
  ],
  reports: [
    {
      id: 'shift',
      name: 'Shift',
      period: 'lastHour',
      blocks: [{ type: 'tagStats', tags: ['Level'] }, { type: 'alarmSummary' }, { type: 'auditExtract' }],
    },
  ],
}

/** Stands still until a test lets time pass, so that nothing depends on how fast the machine is. */
export class TestClock {
  #ms = Date.UTC(2025, 5, 2, 12)
  now = () => this.#ms
  monotonic = () => this.#ms
  pass(ms: number): void {
    this.#ms += ms
  }
}

/** A device that is there at once, takes what is written to it and reports it back. */
export class PlayedDevice extends PlayedDriver {
  /** What arrived, in order. */
  readonly written: [tag: string, value: unknown][] = []
  /** Answers why the device does not take a value. */
  failure: () => string | undefined | Promise<string | undefined> = () => undefined

  override start(): void {
    super.start()
    this.emit('ready')
    this.report('connected')
    this.#deliver(this.items.map(({ id }) => ({ id, value: 0 })))
  }

  override write: DriverProcess['write'] = async (items) => {
    for (const { id, value } of items) this.written.push([id, value])
    const error = await this.failure()
    if (error === undefined) this.#deliver(items)
    return items.map(({ id }) => ({ id, ok: error === undefined, error }))
  }

  #deliver(items: { id: string; value: unknown }[]): void {
    this.emit(
      'values',
      items.map(({ id, value }) => ({ id, v: value as TagValue, q: 'good', ts: Date.now() })),
    )
  }
}

/** Keeps the data folders of a test file, and the engines that run in them. */
export class TestStations {
  readonly clock = new TestClock()
  /** Every device that a driver was made for, the newest last. */
  readonly devices: PlayedDevice[] = []
  /** The lines that the engines logged. */
  readonly lines: string[] = []
  readonly #folder = mkdtempSync(join(tmpdir(), 'small-plant-'))
  readonly #engines: Engine[] = []

  async start(name = 'station', options: Partial<EngineOptions> = {}): Promise<Engine> {
    const driverFactory: DriverFactory = (connection, items, _hostScript, extra = {}) => {
      const device = new PlayedDevice(connection, items, extra)
      this.devices.push(device)
      return device
    }
    const log = (level: string, line: string) => void this.lines.push(`${level}: ${line}`)
    const dataDir = join(this.#folder, name)
    const engine = new Engine({ dataDir, driverFactory, log, tickMs: 10, ...options }, this.clock)
    this.#engines.push(engine)
    await engine.start()
    return engine
  }

  async close(): Promise<void> {
    await Promise.all(this.#engines.map((engine) => engine.stop()))
    rmSync(this.#folder, { recursive: true, force: true })
  }
}

export const packageOf = (document: ProjectDocument, users: readonly PackedUser[]) =>
  packProject(document, users, signer)

/** A client in the engine's own process. */
export class Client {
  readonly session: Session
  readonly events: EngineEvent[] = []
  readonly #engine: Engine
  readonly #waiting = new Set<() => void>()

  constructor(engine: Engine, station = 'panel') {
    this.#engine = engine
    this.session = engine.attach({
      station,
      send: (frame) => {
        if ('event' in frame) this.#take(frame)
      },
    })
  }

  #take(event: EngineEvent): void {
    this.events.push(event)
    for (const look of this.#waiting) look()
  }

  /** The caller knows what the method answers. */
  call<Result = unknown>(method: string, params?: Record<string, unknown>): Promise<Result> {
    return this.#engine.call(this.session, method, params) as Promise<Result>
  }

  /** The code with which a request is refused; fails when it is not. */
  async refusal(method: string, params?: Record<string, unknown>): Promise<string> {
    const result = await this.call(method, params).catch((error: { code: string }) => error.code)
    if (typeof result !== 'string') throw new Error(`${method} was not refused`)
    return result
  }

  /** The data of the first event that matches, whether it has come already or is still to come. */
  event<Name extends keyof EngineEvents>(
    name: Name,
    matches: (data: EngineEvents[Name]) => boolean = () => true,
  ): Promise<EngineEvents[Name]> {
    return new Promise((resolve) => {
      const look = () => {
        const found = this.events.find(
          (event) => event.event === name && matches(event.data as EngineEvents[Name]),
        )
        if (!found) return
        this.#waiting.delete(look)
        resolve(found.data as EngineEvents[Name])
      }
      this.#waiting.add(look)
      look()
    })
  }
}
