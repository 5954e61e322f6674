/*
 * Supplies the demo plant for the pictures: devices that report fixed values, a computed past for
 * the trends, and a second version of the project with long texts and extra alarms. The device
 * class sends raw numbers, whereas the history is written in the units people read, so a level of
 * 4520 there stands near 45 here. Stations pass the result of quietPlant to the engine as options
 * and call recordHistory once the window is open. The wordy project is built from a fresh demo and
 * leaves the calm one untouched.
 */
import { memoryTag, PlayedDevice, reading, recordPast } from '@zelmora/engine/test-support'
import type { TagValue } from '@zelmora/plugin-api'
import { demoProject } from '@zelmora/project-schema/demo'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import type { LivePageOptions } from '@zelmora/widgets/test-support'
import type { OperatorWindow } from '../../../test-support/open-window.ts'

/** The plant of the demo project, standing still for its picture. */

/** The values of the devices, as raw numbers. All others are off or zero. */
const QUIET: Readonly<Record<string, TagValue>> = {
  'WetWell.Level': 4520,
  'Flow.Inlet': 76,
  'Flow.Discharge': 81,
  'Discharge.Pressure': 2.84,
  'Pump1.Speed': 7500,
  'Pump1.Current': 13.4,
  'Pumps.RunHours': 1204,
  'Pump1.SpeedSetpoint': 7500,
  'Pump2.SpeedSetpoint': 6000,
  'InletValve.Position': 10_000,
  'Control.Auto': true,
  'Pump1.Run': true,
  'Pump1.Running': true,
  'Water.Chlorine': 0.58,
  'Water.ChlorineSetpoint': 0.6,
  'Dosing.Run': true,
  'Ambient.Temperature': 18.4,
  'Energy.Power': 9.7,
  'Energy.Total': 48_211,
  'Server.Heartbeat': 1,
}

/**
 * A played device whose values change only when show or emit is called, so that two pictures of
 * the same scene can be alike.
 */
export class QuietDevice extends PlayedDevice {
  /** The device reports nothing by itself: it would begin with zeros, and so with alarms. */
  override silent = true

  /**
   * The base class starts while the device is still silent. Only then may it speak, and it does so
   * in order: ready, connected, then one value for each item. Items missing from QUIET get 0, so
   * none stays without a value.
   */
  override start(): void {
    super.start()
    this.silent = false
    this.emit('ready')
    this.report('connected')
    this.show(Object.fromEntries(this.items.map(({ id }) => [id, QUIET[id] ?? 0])))
  }

  /**
   * Sends just the items that occur in the given values. Names unknown to this device are ignored,
   * and items left out keep what was last sent, so a caller can change a single value.
   */
  show(values: Readonly<Record<string, TagValue>>): void {
    const shown = this.items.filter(({ id }) => id in values)
    this.emit(
      'values',
      shown.map(({ id }) => ({ id, ...reading(values[id]!) })),
    )
  }
}

/** Plays the devices. `devices` gets them in the order of the connections. */
export const quietPlant = (devices: QuietDevice[] = []): LivePageOptions => ({
  engineOptions: {
    // Runs once for each device the engine asks for. A new deployment therefore adds further
    // entries to the array instead of replacing the old ones.
    driverFactory(...given) {
      const device = new QuietDevice(...given)
      devices.push(device)
      return device
    },
  },
})

/**
 * Both constants are in milliseconds. One value every 30 seconds over eight hours, less the last
 * minute, gives 958 values for each tag.
 */
const HOUR = 3_600_000
const STEP = 30_000

/** Eight hours in which the pumps kept the level. */
export function recordHistory({ engine }: OperatorWindow): void {
  const now = Date.now()
  // The hours are negative and run from -8 towards 0, which is now. Flow, pressure, speed and
  // power switch on the same sin(hours * 9) that moves the level, so they change together, about
  // every 42 minutes for a full cycle. Close to 0 the sine is below 0.3, which gives 81, 2.8, 75
  // and 9.7 and so meets the quiet values of the devices.
  const courses: Readonly<Record<string, (hours: number) => number>> = {
    'WetWell.Level': (hours) => 45 + 14 * Math.sin(hours * 9) + 2 * Math.sin(hours * 71),
    'Flow.Inlet': (hours) => 76 + 18 * Math.sin(hours * 2.1) + 2 * Math.sin(hours * 140),
    'Flow.Discharge': (hours) => (Math.sin(hours * 9) < 0.3 ? 81 : 118) + 2 * Math.sin(hours * 90),
    'Discharge.Pressure': (hours) => (Math.sin(hours * 9) < 0.3 ? 2.8 : 3.6),
    'Pump1.Speed': (hours) => (Math.sin(hours * 9) < 0.3 ? 75 : 92),
    'Water.Chlorine': (hours) => 0.58 + 0.02 * Math.sin(hours * 5),
    'Energy.Power': (hours) => (Math.sin(hours * 9) < 0.3 ? 9.7 : 14.2),
  }
  recordPast(engine, (record) => {
    for (const [tag, course] of Object.entries(courses)) {
      // Runs from old to new and stops a minute before now, which keeps the computed past apart
      // from the values that the devices report.
      for (let ts = now - 8 * HOUR; ts < now - 2 * STEP; ts += STEP)
        record(tag, course((ts - now) / HOUR), ts)
    }
  })
}

/**
 * Begins with a space because it is appended directly to existing texts.
 */
const LONG = ' der Abwasserpumpstation Langenfeld-Süd'
/**
 * The keys whose strings get longer. Ids and references are not among them, so links between parts
 * of the project still hold.
 */
const TEXTS = ['name', 'description', 'message', 'cause', 'consequence', 'action', 'label']

/** The same plant by an author with long texts, and with many things that do not work. */
export function wordyProject(version: string): ProjectDocument {
  const demo = demoProject()
  // A tag gets its own name back after lengthening, because expressions such as WetWell.Level
  // refer to it by that name. Of the screens only the name grows, so their elements and layout
  // stay as in the demo.
  const project = {
    ...demo,
    ...(lengthen({
      name: demo.name,
      connections: demo.connections,
      alarmClasses: demo.alarmClasses,
      recipeTypes: demo.recipeTypes,
      reports: demo.reports,
      scripts: demo.scripts,
    }) as object),
    tags: demo.tags.map((tag) => ({ ...(lengthen(tag) as typeof tag), name: tag.name })),
    screens: demo.screens.map((screen) => ({ ...screen, name: screen.name + LONG })),
  } as ProjectDocument
  // Adds what fills the lists: 40 hot motors, a script that runs at startup, two databases, a
  // logger and a query. The orders database points at port 1 of the own machine, where normally
  // nothing answers, so it appears as a connection that fails.
  return {
    ...project,
    version,
    tags: [...project.tags!, ...hotMotors()],
    scripts: [
      ...project.scripts!,
      {
        id: 'storm',
        name: `Sturmwarnung${LONG}`,
        trigger: { type: 'startup' },
        code: 'ui.element("overview", "title").text("Storm")',
      },
    ],
    databases: [
      {
        id: 'log',
        name: `Plant history${LONG}`,
        kind: 'sqlite',
        access: 'readwrite',
        params: { file: 'log.db' },
      },
      {
        id: 'orders',
        name: 'Orders',
        kind: 'postgres',
        params: { host: '127.0.0.1', port: 1, database: 'orders', user: 'zm', tls: 'off' },
      },
    ],
    dbLoggers: [
      {
        id: 'levels',
        name: 'Levels',
        databaseId: 'log',
        table: 'levels',
        columns: [{ column: 'level', source: 'value', tag: 'WetWell.Level' }],
        mode: { type: 'interval', ms: 60_000 },
      },
    ],
    dbQueries: [
      { id: 'batch', name: 'Last batch', databaseId: 'log', sql: 'select 7 as number, null as note' },
    ],
  }
}

/** Makes every text longer that people read, anywhere in a value. */
function lengthen(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(lengthen)
  // Strings that stand directly in an array end here unchanged, since only a key can mark a text.
  // The test for null is needed because typeof null is 'object' too.
  if (typeof value !== 'object' || value === null) return value
  // Builds new objects and leaves the input alone. For example { id: 'a', name: 'Pump' } keeps its
  // id and gets the longer name, while an object under one of the listed keys is searched further.
  return Object.fromEntries(
    Object.entries(value).map(([key, field]) =>
      typeof field === 'string' && TEXTS.includes(key) ? [key, field + LONG] : [key, lengthen(field)],
    ),
  )
}

/**
 * The motors start at 90 to 129, all above the limit of 80, so each of the 40 raises an alarm. The
 * classes take turns: index 5 gives 5 % 4 = 1, which is high, and each class gets ten. Every third
 * message is long, so short and long rows stand side by side.
 */
function hotMotors() {
  const classes = ['critical', 'high', 'medium', 'warning']
  return Array.from({ length: 40 }, (_, index) =>
    memoryTag(`Langenfeld.Pumpwerk${index}.Motortemperatur`, {
      source: { type: 'memory', initial: 90 + index },
      alarms: [
        {
          id: 'hi',
          type: 'HI',
          limit: 80,
          classId: classes[index % classes.length]!,
          message: `Motortemperatur Pumpwerk ${index}${index % 3 === 0 ? LONG : ''} zu hoch`,
        },
      ],
    }),
  )
}
