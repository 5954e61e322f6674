/*
 * Builds a project document of a chosen size for the benchmarks, out of plain data without random
 * numbers or the clock. Numbers tie the parts together: a tag's index decides its pump and kind,
 * and a screen's index and position decide which pump an instance shows. Instances pass the pump's
 * name as a parameter to the one component master, whose placeholders turn it into tag names.
 * These names must therefore match those that the tags get.
 */
import { SCHEMA_VERSION } from '@zelmora/project-schema'
import { amount } from './measure.ts'

/** The elements of the component master "pump", which is every instance's share of an expanded screen. */
export const ELEMENTS_PER_INSTANCE = 5

export interface ProjectSize {
  tags: number
  screens: number
  /** Component instances on each screen. */
  instances?: number
}

/**
 * A project document as the editor saves it, the same for the same size. Tags come in groups of five, one group for a
 * pump; every component instance on a screen shows one pump.
 */
export function makeProject({ instances = 60, ...size }: ProjectSize) {
  const tags = amount(size.tags, 5000)
  const screens = amount(size.screens)
  // At least 1, because the screens take a remainder by this number. The 5 is the length of
  // TAG_KINDS, so a pump counts when it has all its tags.
  const pumps = Math.max(1, Math.floor(tags / 5))
  return {
    schemaVersion: SCHEMA_VERSION,
    id: 'benchmark',
    name: 'Water works',
    createdWith: 'Zelmora Studio 1.0.0',
    minRuntime: '1.0.0',
    settings: { startScreen: 'screen0', theme: 'dark', locale: 'en', languages: ['en', 'de'] },
    connections: [{ id: 'plc', name: 'PLC', driver: 'modbus-tcp', params: { host: '192.0.2.10' } }],
    tags: Array.from({ length: tags }, (_, index) => tag(index)),
    alarmClasses: [{ id: 'high', name: 'High', kind: 'alarm', priority: 1, color: '#d32f2f' }],
    screens: Array.from({ length: screens }, (_, index) => screen(index, instances, pumps)),
    components: [pumpMaster()],
    variables: [{ name: 'SITE', type: 'string', default: 'North' }],
    styles: { colors: [{ name: 'accent', value: '#2979ff' }] },
    roles: [{ id: 'operator', name: 'Operator', permissions: ['view', 'operate', 'ack', 'setpoint'] }],
  }
}

/**
 * The order matters: a tag's index modulo the length picks its kind. The master and the screens
 * refer to these names, so a renamed kind has to be renamed there too.
 */
const TAG_KINDS = [
  { name: 'Run', dataType: 'bool', access: 'RW' },
  { name: 'Fault', dataType: 'bool', access: 'R' },
  { name: 'Speed', dataType: 'float32', access: 'R', units: 'rpm', decimals: 0 },
  { name: 'Setpoint', dataType: 'float32', access: 'RW', units: 'bar', min: 0, max: 16 },
  { name: 'Power', dataType: 'float64', access: 'R', units: 'kW' },
] as const

function tag(index: number) {
  // Taking the short name out keeps the spread below from overwriting the full one. Index 7 has
  // remainder 2 and belongs to pump 1, so it becomes Pump1.Speed with the address HR7. Addresses
  // start again at HR0 from index 65,536 on.
  const { name, ...kind } = TAG_KINDS[index % TAG_KINDS.length]!
  const pump = Math.floor(index / TAG_KINDS.length)
  return {
    name: `Pump${pump}.${name}`,
    uid: `tag-${index.toString(16).padStart(12, '0')}`,
    description: `${name} of pump ${pump}`,
    ...kind,
    source: { type: 'device', connectionId: 'plc', address: `HR${index % 65_536}` },
    deadband: 0,
    historian: { enabled: name === 'Speed', deadband: 0.5, heartbeatMs: 60_000, retentionDays: 365 },
    alarms:
      name === 'Fault'
        ? [
            {
              id: 'trip',
              type: 'digital',
              alarmState: true,
              classId: 'high',
              message: `Pump ${pump} tripped`,
            },
          ]
        : [],
  }
}

function screen(index: number, instances: number, pumps: number) {
  return {
    id: `screen${index}`,
    name: `Pumping station ${index}`,
    width: 1920,
    height: 1080,
    elements: Array.from({ length: instances }, (_, position) => {
      // Twenty instances fill a row. Position 59 lies at x 1805 and y 240, so the default of 60
      // makes three rows. From the tenth row on, beyond 180 instances, they lie below the height
      // of 1080.
      const x = (position % 20) * 95
      const y = Math.floor(position / 20) * 120
      // Screens go on where the one before ended: with 60 instances, screen 1 starts at pump 60.
      // After the last pump the count starts again at 0, so the tag names refer to pumps within
      // the range.
      const pump = (index * instances + position) % pumps
      return [
        {
          id: `pump${position}`,
          type: 'core.component',
          component: 'pump',
          x,
          y,
          w: 90,
          h: 90,
          params: { tagBase: `Pump${pump}`, label: `P-${pump}` },
        },
        {
          id: `power${position}`,
          type: 'core.numeric',
          x,
          y: y + 92,
          w: 90,
          h: 24,
          props: { decimals: 1, units: 'kW', color: 'token:accent' },
          bindings: { value: { tag: `Pump${pump}.Power` } },
        },
      ]
    }).flat(),
  }
}

/**
 * The body, its three children and the lamp have to add up to ELEMENTS_PER_INSTANCE. With the
 * numeric element beside each instance that makes 6, so the expansion benchmark takes 333
 * instances for 2000 elements, which gives 1998.
 */
function pumpMaster() {
  // Default geometry that is spread first, so that an element's own y, w or h after it wins. An
  // instance with the tagBase Pump3 reads Pump3.Speed and Pump3.Fault, and its button toggles
  // Pump3.Run.
  const box = { x: 0, y: 0, w: 60, h: 20 }
  return {
    id: 'pump',
    name: 'Pump',
    width: 60,
    height: 60,
    params: [
      { name: 'tagBase', type: 'tag' },
      { name: 'label', type: 'string', default: 'Pump' },
    ],
    elements: [
      {
        ...box,
        id: 'body',
        type: 'core.frame',
        h: 60,
        style: { fills: [{ type: 'solid', color: 'token:accent' }], radius: 4 },
        children: [
          { ...box, id: 'label', type: 'core.text', props: { text: '{label}' } },
          {
            ...box,
            id: 'speed',
            type: 'core.numeric',
            y: 20,
            bindings: { value: { tag: '{tagBase}.Speed' } },
          },
          {
            ...box,
            id: 'start',
            type: 'core.button',
            y: 40,
            props: { text: 'Start' },
            events: { click: [{ type: 'toggle', tag: '{tagBase}.Run' }] },
          },
        ],
      },
      {
        ...box,
        id: 'lamp',
        type: 'core.lamp',
        w: 10,
        h: 10,
        bindings: { value: { expr: "tag('{tagBase}.Fault') || tag('{tagBase}.Run')" } },
        animations: [{ id: 'blink', kind: 'blink', input: { tag: '{tagBase}.Fault' } }],
      },
    ],
  }
}
