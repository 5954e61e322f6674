import type { ProjectDocument } from '@zelmora/project-schema/test-support'

/**
 * Devices that share a road with others which never answer. `gateway` and `serial` lead to five drives each, `opcua` to
 * a server with a node that hangs, `slow` to a device that takes a second for each answer, and `controller` to one that
 * a script floods.
 */
export interface NeighbourPorts {
  gateway: number
  serial: number
  opcua: number
  slow: number
  controller: number
}

/** The drives behind the gateway and on the serial line, of which two have no power. */
export const UNITS = [1, 2, 3, 4, 5]
export const DEAD_UNITS = [2, 4]
/** How long a healthy device takes for an answer. */
export const ANSWERS_AFTER_MS = 20
const FLOODED = 200

export type NeighbourPart = 'Run' | 'Speed'

export const neighbourName = (road: string, unit: number, part: NeighbourPart) => `${road}${unit}.${part}`

/** The devices that have to obey within a second. */
export const HEALTHY = [
  ...UNITS.filter((unit) => !DEAD_UNITS.includes(unit)).flatMap((unit) => [
    `gateway${unit}`,
    `serial${unit}`,
  ]),
  'opcua1',
  'controller1',
]

type Project = Pick<ProjectDocument, 'connections' | 'tags' | 'scripts' | 'recipeTypes' | 'screens'>

/** The part of the project that is about them. */
export function neighbourProject(ports: NeighbourPorts, serialPath: string): Required<Project> {
  const host = '127.0.0.1'
  const modbus = (name: string, port: number, unitId: number) =>
    ({ id: name, name, driver: 'modbus-tcp', params: { host, port, unitId } }) as const
  const connections: Project['connections'] = [
    ...UNITS.map((unit) => modbus(`gateway${unit}`, ports.gateway, unit)),
    ...UNITS.map(
      (unit) =>
        ({
          id: `serial${unit}`,
          name: `serial${unit}`,
          driver: 'modbus-rtu',
          params: { path: serialPath, unitId: unit },
        }) as const,
    ),
    modbus('slow1', ports.slow, 1),
    modbus('controller1', ports.controller, 1),
    {
      id: 'opcua1',
      name: 'opcua1',
      driver: 'opcua',
      params: { endpointUrl: `opc.tcp://${host}:${ports.opcua}` },
    },
  ]
  const drives = connections.flatMap(({ driver, id }) => (driver === 'opcua' ? [] : [id]))
  return {
    connections,
    tags: [
      ...drives.flatMap((drive) => [
        deviceTag(`${drive}.Run`, 'bool', drive, 'coil:0'),
        deviceTag(`${drive}.Speed`, 'uint16', drive, 'hr:0'),
        deviceTag(`${drive}.Beat`, 'uint16', drive, 'hr:1'),
      ]),
      deviceTag('opcua1.Run', 'bool', 'opcua1', 'ns=1;s=opcua1.Run'),
      deviceTag('opcua1.Speed', 'uint16', 'opcua1', 'ns=1;s=opcua1.Speed'),
      deviceTag('opcua2.Speed', 'uint16', 'opcua1', 'ns=1;s=opcua2.Speed'),
      ...Array.from({ length: FLOODED }, (_, index) =>
        deviceTag(`Flooded${index}`, 'uint16', 'controller1', `hr:${10 + index}`),
      ),
      { name: 'Flood', dataType: 'uint16', access: 'RW', source: { type: 'memory', initial: 0 } },
    ],
    scripts: [
      {
        id: 'beats',
        name: 'A sign of life for each drive',
        trigger: { type: 'interval', ms: 1000 },
        code: `const beat = Date.now() % 60000
for (const drive of ${JSON.stringify(drives)}) tags.write(drive + '.Beat', beat)
tags.write('opcua2.Speed', beat)`,
      },
      {
        id: 'flood',
        name: 'Many values at once',
        trigger: { type: 'tagChange', tags: ['Flood'] },
        code: `for (let index = 0; index < ${FLOODED}; index++) tags.write('Flooded' + index, event.value)`,
      },
      {
        id: 'dose',
        name: 'Open for a second',
        trigger: { type: 'action' },
        code: `tags.write('serial3.Run', true)
setTimeout(() => tags.write('serial3.Run', false), 1000)`,
      },
    ],
    recipeTypes: [
      {
        id: 'speeds',
        name: 'Speeds',
        fields: [
          { id: 'slow', tag: 'slow1.Speed', label: 'Slow' },
          { id: 'quick', tag: 'gateway3.Speed', label: 'Quick' },
        ],
        verifyReadback: false,
        records: [{ name: 'Fast', values: { slow: 1, quick: 50_000 } }],
      },
    ],
    screens: [
      {
        id: 'neighbours',
        name: 'Neighbours',
        elements: [
          {
            id: 'dose',
            type: 'core.button',
            x: 0,
            y: 0,
            w: 100,
            h: 50,
            events: { click: [{ type: 'script', scriptId: 'dose' }] },
          },
        ],
      },
    ],
  }
}

function deviceTag(name: string, dataType: 'bool' | 'uint16', connectionId: string, address: string) {
  return { name, dataType, access: 'RW', source: { type: 'device', connectionId, address } } as const
}
