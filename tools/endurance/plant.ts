import type { ProjectDocument } from '@zelmora/project-schema/test-support'

type Tag = NonNullable<ProjectDocument['tags']>[number]

export interface PlantSize {
  /** Half of them come over Modbus, half over OPC UA. */
  tags: number
  /** The first of them are recorded, and shown on the screen. */
  shown: number
}

/** The addresses at which the engine finds the devices. */
export type Places = Record<DeviceName, { host: string; port: number }>

export const DEVICES = ['modbus', 'opcua'] as const
export type DeviceName = (typeof DEVICES)[number]

export const OPERATORS = 5
/** So many outputs does each device have, which operators hold and pulse, and so many setpoints. */
export const OUTPUTS = 10
export const SETPOINTS = 10
/**
 * Operators set lower values than these. Higher ones must never reach a device: an overtaken value belongs to an older
 * piece of work than what somebody has set since, and a vain one is set while a network is away.
 */
export const FIRST_OVERTAKEN_VALUE = 50_000
export const FIRST_VAIN_VALUE = 60_000

export const tagName = (number: number) => `T${number}`
export const deviceOf = (number: number): DeviceName => DEVICES[number % 2]!
export const outputName = (device: DeviceName, index: number) => `${device}.Out${index}`
export const setpointName = (device: DeviceName, index: number) => `${device}.Set${index}`

const DAY = 100_000

/** The present second. It starts from 0 again after a little more than a day. */
export const thisSecond = () => Math.floor(Date.now() / 1000) % DAY

/** A value that tells to which tag it belongs, and in which second the device had it. */
export const plantValue = (number: number, second: number) => number * DAY + second

export function readValue(value: number): { number: number; second: number } {
  return { number: Math.floor(value / DAY), second: value % DAY }
}

/** The age in seconds of a value that a device had in that second. */
export function ageOf(second: number): number {
  return (thisSecond() - second + DAY) % DAY
}

/** A project with everything that a station does at once. Whoever connects may do all of it. */
export function plantProject(
  { shown, tags }: PlantSize,
  places: Places,
  databases: NonNullable<ProjectDocument['databases']>,
): ProjectDocument {
  return {
    id: 'endurance',
    name: 'Endurance',
    settings: { startScreen: 'main', anonymousRole: 'admin' },
    connections: [
      {
        id: 'modbus',
        name: 'Controller',
        driver: 'modbus-tcp',
        pollMs: 1000,
        params: places.modbus,
      },
      {
        id: 'opcua',
        name: 'Server',
        driver: 'opcua',
        params: { endpointUrl: `opc.tcp://${places.opcua.host}:${places.opcua.port}` },
      },
    ],
    alarmClasses: [{ id: 'high', name: 'High', kind: 'alarm', priority: 1, color: '#d32f2f' }],
    tags: [
      ...Array.from({ length: tags }, (_, number) => plantTag(number, number < shown)),
      ...DEVICES.flatMap(outputTags),
      memoryTag('Batch'),
      memoryTag('Echo'),
      memoryTag('Beat'),
      { ...memoryTag('Lag'), access: 'R', source: { type: 'expression', expr: 'tag("T0") - tag("T1")' } },
    ],
    scripts: [
      {
        id: 'echo',
        name: 'Echo',
        trigger: { type: 'tagChange', tags: ['Batch'] },
        code: "tags.write('Echo', tags.read('Batch'))",
      },
      {
        id: 'beat',
        name: 'Beat',
        trigger: { type: 'interval', ms: 1000 },
        code: "tags.write('Beat', tags.read('Beat') + 1)",
      },
    ],
    databases,
    dbLoggers: [
      {
        id: 'batches',
        name: 'Batches',
        databaseId: 'batches',
        table: 'batches',
        columns: [
          { column: 'logged', source: 'timestamp' },
          { column: 'value', source: 'value', tag: 'Batch' },
        ],
        mode: { type: 'trigger', tag: 'Batch', edge: 'change' },
      },
      {
        id: 'readings',
        name: 'Readings',
        databaseId: 'readings',
        table: 'readings',
        columns: [
          { column: 'logged', source: 'timestamp' },
          { column: 'value', source: 'value', tag: tagName(0) },
        ],
        mode: { type: 'onChange', minIntervalMs: 0 },
      },
    ],
    screens: [
      {
        id: 'main',
        name: 'Main',
        width: 1920,
        height: 1080,
        elements: Array.from({ length: shown }, (_, number) => ({
          id: tagName(number),
          type: 'core.value',
          x: (number % 25) * 76,
          y: Math.floor(number / 25) * 52,
          w: 74,
          h: 50,
          props: { compact: true, valueFormat: '0' },
          bindings: { value: { tag: tagName(number) } },
        })),
      },
    ],
  }
}

/** Adds the records of another part to the lists of a project. */
export function withPart(project: ProjectDocument, part: Partial<ProjectDocument> = {}): ProjectDocument {
  const lists = Object.entries(part).map(([name, records]) => {
    const own = project[name as keyof ProjectDocument] ?? []
    return [name, [...(own as unknown[]), ...(records as unknown[])]]
  })
  return { ...project, ...Object.fromEntries(lists) }
}

function memoryTag(name: string): Tag {
  return { name, dataType: 'float64', access: 'RW', source: { type: 'memory', initial: 0 } }
}

function plantTag(number: number, isRecorded: boolean): Tag {
  const device = deviceOf(number)
  const place = Math.floor(number / 2)
  return {
    name: tagName(number),
    dataType: 'uint32',
    access: 'R',
    source: {
      type: 'device',
      connectionId: device,
      address: device === 'modbus' ? `ir:${2 * place}` : `ns=1;s=${tagName(number)}`,
    },
    historian: { enabled: isRecorded },
    alarms: isRecorded
      ? [{ id: 'quality', type: 'quality', classId: 'high', message: `${tagName(number)} has no value` }]
      : [],
  }
}

function outputTags(device: DeviceName): Tag[] {
  const tag = (name: string, index: number, dataType: 'bool' | 'uint16', area: string) => ({
    name,
    dataType,
    access: 'RW' as const,
    source: {
      type: 'device' as const,
      connectionId: device,
      address: device === 'modbus' ? `${area}:${index}` : `ns=1;s=${name}`,
    },
  })
  return [
    ...Array.from({ length: OUTPUTS }, (_, index) => tag(outputName(device, index), index, 'bool', 'coil')),
    ...Array.from({ length: SETPOINTS }, (_, index) =>
      tag(setpointName(device, index), index, 'uint16', 'hr'),
    ),
  ]
}
