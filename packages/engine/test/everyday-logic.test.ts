import { cpSync, rmSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { Cable } from '@zelmora/basics/test-support'
import type { EngineEvents } from '@zelmora/plugin-api'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { MachineClock } from '../src/base/clock.ts'
import { buildDriverHost } from '../test-support/host-scripts.ts'
import {
  type PlayedController,
  type StartController,
  startModbusController,
  startOpcUaController,
} from '../test-support/played-controller.ts'
import { deviceTag, element, engineer, memoryTag, packageOf, screen } from '../test-support/test-project.ts'
import { type TestClient, TestStation } from '../test-support/test-station.ts'
import { type Action, PIECES, type Piece, type Step, type Values } from './everyday-logic.ts'

let driverHostPath: string

beforeAll(async () => {
  driverHostPath = await buildDriverHost()
})
afterAll(() => rmSync(driverHostPath))

/** All times are in ms. An answer of the controller takes twice as long as one way. */
const ONE_WAY = 10
const SLOW_ONE_WAY = 75
const OUTAGE = 3000
/** So much later than the station does the controller come in the morning. */
const LATER = 4000
/** What the controller must not be told would have come by then. */
const QUIET = 2000
const BETWEEN_STEPS = 600
/** Nobody presses all buttons of a plant at once. */
const BETWEEN_PIECES = 150
/** What has not happened by then will not happen any more. */
const PATIENCE = 10_000
/** So often does a tag change that a script changes all the time. */
const STEADY_CHANGES = 3
const RECONNECTION = 60_000
/** Without any fault, it takes a fifth of this. */
const LONGEST = 400_000

const SITUATIONS: Record<string, (plant: Plant) => Promise<unknown>> = {
  async 'in ordinary use'(plant) {
    plant.changeUnseen()
    await plant.deploy()
    plant.signIn()
  },
  async 'after a deploy of the same project'(plant) {
    plant.changeUnseen()
    await plant.deploy()
  },
  async 'after a short outage'(plant) {
    const { cable, port } = plant
    cable.cut()
    plant.changeUnseen()
    await pause(OUTAGE)
    await cable.open(port)
  },
  async 'after a restart of the station'(plant) {
    await plant.station.engine.stop()
    plant.changeUnseen()
    await plant.station.start()
    plant.signIn()
  },
  async 'in the morning, with a controller that comes later and answers slowly'(plant) {
    const { cable, port } = plant
    // Before somebody turns off the main switch in the evening, the last machine has finished.
    await plant.use(pieces.find(({ title }) => title === 'a wash sequence with two pulses')!)
    await plant.cutPower()
    plant.changeUnseen()
    await plant.station.start()
    plant.signIn()
    await pause(LATER)
    await cable.delay(SLOW_ONE_WAY)
    await cable.open(port)
    await plant.showsAll()
    await cable.delay(ONE_WAY)
  },
}

test('controllers are told what the integrator meant', { timeout: LONGEST }, async () => {
  const plants = [
    await Plant.build('Modbus', startModbusController),
    await Plant.build('OPC UA', startOpcUaController),
  ]
  try {
    for (const [situation, happen] of Object.entries(SITUATIONS)) {
      // A station that loads its project holds up all else in this process: nobody works at the other one meanwhile.
      await Promise.all(plants.map((plant) => plant.comeThrough(happen)))
      const faults = await Promise.all(plants.map((plant) => plant.useAll()))
      expect.soft(faults.flat().join('\n'), situation).toBe('')
    }
  } finally {
    await Promise.all(plants.map((plant) => plant.close()))
  }
})

interface NamedPiece extends Piece {
  id: string
  title: string
}
const pieces = Object.entries(PIECES).map(
  ([title, piece], index): NamedPiece => ({ ...piece, title, id: `P${index}` }),
)

const newStation = () =>
  new TestStation({ driverFactory: undefined, driverHostPath, tickMs: undefined }, new MachineClock())

/** All pieces in one project, on a station with one controller. */
class Plant {
  station = newStation()
  /** Between the station and the controller. */
  readonly cable: Cable
  port = 0
  readonly #name: string
  readonly #controller: PlayedController
  /** What the controller was told and nobody has compared yet, in order. */
  #told: { tag: string; value: number }[] = []
  /** What the panel has shown as failed. */
  #complaints: string[] = []
  #panel!: TestClient
  #works = 0

  /** When the present situation began, and the values that scripts change all the time, as they were then. */
  #since = 0
  #before: number[] = []

  private constructor(name: string, controller: PlayedController) {
    this.#name = name
    this.#controller = controller
    controller.changed = (tag, value) => this.#told.push({ tag, value })
    this.cable = new Cable(controller.port)
  }

  static async build(name: string, startController: StartController): Promise<Plant> {
    const values: Values = Object.assign({}, ...pieces.map(({ controller }) => controller))
    const plant = new Plant(name, await startController(values))
    plant.port = await plant.cable.open()
    await plant.cable.delay(ONE_WAY)
    await plant.station.start()
    return plant
  }

  signIn(): void {
    this.#panel = this.station.connect('eva')
  }

  async deploy(): Promise<void> {
    const users = [engineer, { username: 'eva', roles: ['admin'] }]
    await this.station.engine.deployPackage(packageOf(projectOf(this.#controller, this.port), users), 'cli')
  }

  /** As by the main switch, which lets nobody end anything. */
  async cutPower(): Promise<void> {
    this.cable.cut()
    const next = newStation()
    cpSync(this.station.dataDir, next.dataDir, { recursive: true })
    await this.station.close()
    this.station = next
  }

  async close(): Promise<void> {
    await this.station.close()
    this.cable.cut()
    await this.#controller.close()
  }

  /** The plant goes on while the station is away. */
  changeUnseen(): void {
    for (const { unseen } of pieces) if (unseen) this.#measure(unseen.measured)
  }

  #measure(values: Values): void {
    for (const [tag, value] of Object.entries(values)) this.#controller.measure(tag, value)
  }

  /** Waits until the panel shows what the controller has. */
  showsAll(): Promise<void> {
    return until(() => pieces.every((piece) => this.#isShown(piece)), RECONNECTION)
  }

  /** Completes when the panel shows everything again. */
  async comeThrough(happen: (plant: Plant) => Promise<unknown>): Promise<void> {
    this.#since = Date.now()
    this.#told = []
    this.#complaints = []
    this.#before = pieces.map(({ steady }) => (steady ? this.#controller.read(steady.tag) : 0))
    await happen(this)
    await this.showsAll()
    await pause(QUIET)
  }

  /** Uses all pieces side by side. Answers what was not as it was meant since the situation began. */
  async useAll(): Promise<string[]> {
    const faults = await Promise.all(
      pieces.map(async (piece, index) => {
        await pause(index * BETWEEN_PIECES)
        return piece.steady ? this.#watch(piece, this.#before[index]!) : this.use(piece)
      }),
    )
    const alarms = this.station.parts.stores.alarms.history({ from: this.#since })
    const notices = this.#panel.events.splice(0).flatMap((event) => {
      return event.event === 'notice' ? [(event.data as EngineEvents['notice']).desc] : []
    })
    return [
      ...faults.flat(),
      ...[...new Set([...this.#complaints, ...notices])].map((text) => `the panel says: ${text}`),
      ...alarms.flatMap(({ event, message }) => (event === 'ACTIVE' ? [`alarm: ${message}`] : [])),
    ].map((fault) => `${this.#name}, ${fault}`)
  }

  async use(piece: NamedPiece): Promise<string[]> {
    const faults: string[] = []
    const compare = (when: string, meant: Step['told']) => {
      const told = this.#toldTo(piece)
      this.#told = this.#told.filter(({ tag }) => !(tag in piece.controller))
      if (!isAsMeant(told, meant)) faults.push(`${piece.title}, ${when}: "${told}" in place of "${meant}"`)
    }
    compare('by itself', piece.unseen?.told ?? '')
    for (const step of piece.steps ?? []) {
      await this.#play(piece, step)
      // After a fault, the rest only shows how far it reaches.
      const patience = faults.length > 0 ? QUIET : PATIENCE
      await until(() => isAsMeant(this.#toldTo(piece), step.told) && this.#isShown(piece), patience)
      await pause(BETWEEN_STEPS)
      compare(nameOf(step), step.told)
    }
    await pause(QUIET)
    compare('afterwards', '')
    return faults
  }

  async #watch({ steady, title }: NamedPiece, before: number): Promise<string[]> {
    const { onlyGrows, tag } = steady!
    const values = () => [before, ...this.#told.flatMap((one) => (one.tag === tag ? [one.value] : []))]
    await until(() => values().length > STEADY_CHANGES, PATIENCE)
    const told = values()
    const isSteady = told.length > STEADY_CHANGES
    const hasFallen = told.some((value, index) => value < (told[index - 1] ?? 0))
    return isSteady && !(onlyGrows && hasFallen) ? [] : [`${title}: told ${told.join(', ')}`]
  }

  #toldTo({ controller }: Piece): string {
    const own = this.#told.filter(({ tag }) => tag in controller)
    return own.map(({ tag, value }) => `${tag} = ${value}`).join(', ')
  }

  /** Whether the panel shows what the controller has. Nobody goes on before that. */
  #isShown({ controller, steady }: Piece): boolean {
    return Object.keys(controller).every((tag) => {
      const { q, v } = this.station.parts.tags.get(tag) ?? {}
      return q === 'good' && (steady !== undefined || Number(v) === this.#controller.read(tag))
    })
  }

  async #play(piece: NamedPiece, step: Step): Promise<void> {
    if ('measured' in step) {
      this.#measure(step.measured)
    } else if ('enter' in step) {
      for (const [tag, value] of Object.entries(step.enter)) {
        await this.#act(tag, [{ type: 'write', tag, value }])
      }
    } else {
      const [first, second] = [step.press].flat()
      const press = (button: string) => this.#act(`${piece.id}.${button}`, piece.buttons![button]!)
      const pressed = press(first!)
      if (second === undefined) return pressed
      await pause(BETWEEN_STEPS)
      await Promise.all([pressed, press(second)])
    }
  }

  /** Carries out a list of actions as the window does: as one piece of work, each after the answer to the last. */
  async #act(elementId: string, actions: readonly Action[]): Promise<void> {
    this.#works += 1
    const work = this.#works
    const origin = { screenId: 'main', elementId }
    for (const [index, action] of actions.entries()) {
      const { method, ...params } = requestOf(action, scriptId(elementId, index))
      const answer = await this.#panel
        .request(method, { ...params, ...origin }, { work })
        .catch((error) => error)
      const failure = answer instanceof Error ? answer.message : (answer as { error?: string }).error
      if (failure !== undefined) this.#complaints.push(failure)
    }
  }
}

const scriptId = (elementId: string, index: number) => `${elementId}.${index}`

function requestOf(action: Action, scriptId: string) {
  if (typeof action === 'string') return { method: 'scripts.run', scriptId }
  const { tag: name, type, ...settings } = action
  return { method: `tags.${type}`, name, ...settings }
}

/** Waits until it is so, or for as long as that may take: what is missing then is told by the comparison. */
async function until(isSo: () => boolean, patience: number): Promise<void> {
  const end = performance.now() + patience
  while (!isSo() && performance.now() < end) await pause(50)
}

function nameOf(step: Step): string {
  const listed = (values: Values) => Object.entries(values).map((pair) => pair.join(' = '))
  if ('press' in step) return `press ${[step.press].flat().join(', then ')}`
  return 'enter' in step ? `enter ${listed(step.enter)}` : `measured ${listed(step.measured)}`
}

const isAsMeant = (told: string, meant: Step['told']) =>
  typeof meant === 'string' ? told === meant : meant.test(told)

function projectOf(controller: PlayedController, port: number): Partial<ProjectDocument> {
  const dataTypeOf = (value: number | boolean) => (typeof value === 'boolean' ? 'bool' : 'uint16')
  const buttons = pieces.flatMap(({ buttons = {}, id }) =>
    Object.entries(buttons).map(([button, actions]) => ({ id: `${id}.${button}`, actions })),
  )
  const valuesOf = (part: 'controller' | 'memory') =>
    pieces.flatMap((piece) => Object.entries(piece[part] ?? {}))
  const isNumber = ([, value]: [string, unknown]) => Number(typeof value === 'number')
  // As in many lists of tags, what belongs together is not together: its values come in several messages.
  const inController = valuesOf('controller').sort((one, other) => isNumber(one) - isNumber(other))
  const alarms = pieces.flatMap((piece) => Object.entries(piece.alarms ?? {}))
  return {
    connections: [controller.connection(port)],
    alarmClasses: [{ id: 'process', name: 'Process', kind: 'alarm', priority: 1, color: '#f00' }],
    tags: [
      ...inController.map(([name, value]) => {
        const source = { type: 'device', connectionId: 'plc', address: controller.addressOf(name) } as const
        return deviceTag(name, { dataType: dataTypeOf(value), source })
      }),
      ...valuesOf('memory').map(([name, initial]) =>
        memoryTag(name, { dataType: dataTypeOf(initial), source: { type: 'memory', initial } }),
      ),
      ...alarms.map(([name, expr]) => {
        const source = { type: 'expression', expr } as const
        const alarm = { id: 'ON', type: 'digital', classId: 'process', message: name } as const
        return memoryTag(name, { dataType: 'bool', access: 'R', source, alarms: [alarm] })
      }),
    ],
    scripts: [
      ...pieces.flatMap(({ id, scripts = [] }) =>
        scripts.map((script, index) => ({ ...script, id: `${id}.${index}`, name: id })),
      ),
      ...buttons.flatMap(({ actions, id }) =>
        actions.flatMap((action, index) => {
          if (typeof action !== 'string') return []
          const own = scriptId(id, index)
          return [{ id: own, name: own, trigger: { type: 'action' as const }, code: action }]
        }),
      ),
    ],
    recipeTypes: pieces.flatMap(({ id, recipes }) => {
      if (!recipes) return []
      const records = Object.entries(recipes).map(([name, values]) => ({ name, values }))
      const fields = Object.keys(records[0]!.values).map((tag) => ({ id: tag, tag, label: tag }))
      return [{ id: fields[0]!.tag.split('.')[0]!, name: id, fields, records }]
    }),
    screens: [
      screen('main', [
        ...buttons.map(({ actions, id }) => {
          const click = actions.map((action, index) =>
            typeof action === 'string' ? { type: 'script', scriptId: scriptId(id, index) } : action,
          )
          return element(id, 'core.button', { events: { click } })
        }),
        ...valuesOf('memory').map(([tag]) => element(tag, 'core.setpoint', { bindings: { value: { tag } } })),
      ]),
    ],
  }
}
