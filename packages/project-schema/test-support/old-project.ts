/*
 * Builds a project document of schema version 0.9.0 as plain, unparsed data. `oldProject` resets a
 * shared counter and then assembles screens and a component master from the helpers below it,
 * which all make their elements through `element`. The counter gives ids and positions, so the
 * order of the calls decides them. Names tie the parts together: bindings and recipes name the
 * tags, and an instance on the main screen names the master and its children.
 */
import type { JsonRecord } from '../src/migrations/untyped-document.ts'

let count = 0

/**
 * `rest` is spread last and can replace a generated member, as the id "tee" does; the number is
 * used up all the same. Nested elements are arguments and so are counted before their parent: the
 * first rectangle is e1, the ellipse e2 at y 20, and the group around it e3 at y 30.
 */
function element(type: string, props: JsonRecord = {}, rest: JsonRecord = {}): JsonRecord {
  count++
  return { id: `e${count}`, type: `core.${type}`, x: 0, y: count * 10, w: 80, h: 64, props, ...rest }
}

/** A plant as the first editor saved it, with everything that a later schema stores in another way. */
export function oldProject(): JsonRecord {
  // Without this reset a second call would go on counting, and its ids and positions would differ
  // from those of the first.
  count = 0
  return {
    schemaVersion: '0.9.0',
    id: 'water-works',
    name: 'Water works',
    settings: { startScreen: 'main' },
    connections: [
      {
        id: 'plc',
        name: 'PLC',
        driver: 'modbus-tcp',
        params: { host: '10.0.0.5', password: 'not for the project' },
      },
    ],
    tags: [
      { name: 'Pump1.Run', dataType: 'bool', source: { type: 'memory' }, access: 'RW', confirmWrite: true },
      { name: 'Tank.Level', dataType: 'float32', source: { type: 'memory' } },
    ],
    recipeTypes: [
      {
        id: 'batch',
        name: 'Batch',
        fields: [{ tag: 'Tank.Level', label: 'Level' }],
        records: [{ name: 'Half', values: { 'Tank.Level': 50 } }],
      },
    ],
    screens: [
      { id: 'main', name: 'Main', width: 1280, height: 800, background: '#101418', items: shapes() },
      { id: 'lists', name: 'Lists', items: listWidgets() },
      { id: 'details', name: 'Details', kind: 'popup', items: [element('text', { text: 'Pump', size: 20 })] },
    ],
    components: [pumpMaster()],
  }
}

/**
 * The keys under `overrides` in the last element must match the ids of the children in
 * `pumpMaster`; a child renamed there would leave its override without a target.
 */
function shapes(): JsonRecord[] {
  return [
    element('rect', { fill: '#ffffff', stroke: '#000000' }),
    element(
      'group',
      { fill: '#222222' },
      { children: [element('ellipse', { fill: 'red', strokeWidth: 2 })] },
    ),
    element('text', { text: 'Level', weight: 700, tone: 'muted' }),
    element('line', { orientation: 'v' }),
    element('triangle', { point: 'down' }),
    element('polygon', { sides: 6 }),
    element('pipe'),
    element('pipeElbow', { corner: 'tl' }),
    element('pipeTee', {}, { id: 'tee' }),
    element('indicator', { onText: 'Running' }, { bindings: { value: { tag: 'Pump1.Run' } } }),
    element('digIO', { showLabel: false }),
    element('panel', {}, { children: [element('tank', {}, { bindings: { level: { tag: 'Tank.Level' } } })] }),
    element('frame'),
    ...['analogBar', 'analogBarV', 'vessel', 'gauge'].map((type) => element(type, { fillColor: '#30a46c' })),
    element(
      'button',
      {},
      {
        bindings: { visible: { tag: 'Pump1.Run' }, enabled: { expr: "tag('Tank.Level') > 5" } },
        animations: [
          { id: 'a1', kind: 'visibility', input: { tag: 'Tank.Level' }, ranges: [{ min: 1, value: true }] },
        ],
      },
    ),
    element(
      'component',
      {},
      {
        component: 'pump',
        overrides: {
          body: { props: { stroke: '#e5484d' } },
          joint: { props: { orientation: 'up', flowColor: 'blue' } },
          lamp: { props: { onText: 'Running' } },
          curve: { props: { colors: 'blue, red' } },
          alarms: { props: { showShelved: true } },
        },
      },
    ),
  ]
}

/**
 * Most of these widgets keep a list packed in one string, each with its own separators. The odd
 * entries are deliberate edge cases to keep: the state "2" has no label or colour, and the trend's
 * colours have an empty second entry and a last one with commas inside its brackets, so a plain
 * split at commas would tear it apart.
 */
function listWidgets(): JsonRecord[] {
  return [
    element('radio', { options: 'Off | Auto | Hand' }),
    element('combo', { options: 'A|B' }),
    element('multistate', { states: '0|Off|#888\n1|On|#0c0|<circle r="4"/>\n2' }),
    element('svgSymbol', { parts: '# the valve\nvalve|{fill}\nstem|red|1|open|90' }),
    element('faceplate', { params: 'index=2; tagBase={Pump1}; mode=auto; on=true' }),
    element('navMenu', { items: 'Home=main, lists', levels: '1, 2' }),
    element('trend', { colors: 'red,,rgb(1,2,3)', y2: 'Tank.Level, Pump1.Run', y2tags: 'Tank.Level' }),
    element('pipeRun', { points: '0,0 40,0 40,60' }),
    element('alarmList', { showShelved: true, filterStates: ['UNACK_ACTIVE'] }),
    element('table', { columns: [] }),
  ]
}

function pumpMaster(): JsonRecord {
  // The fixed id takes the place of the counted one, so that overrides can name the child. Props
  // left out become an empty object by the default in `element`.
  const child = (id: string, type: string, props?: JsonRecord) => element(type, props, { id })
  return {
    id: 'pump',
    name: 'Pump',
    width: 200,
    height: 120,
    variantAxes: [{ name: 'state', values: ['idle', 'fault'] }],
    variants: [{ values: { state: 'fault' }, overrides: { lamp: { props: { onTone: 'alarm' } } } }],
    elements: [
      child('body', 'rect'),
      child('joint', 'pipeTee'),
      child('lamp', 'indicator', { offText: 'Stopped' }),
      child('curve', 'trend', { colors: 'green' }),
      child('alarms', 'alarmList'),
    ],
  }
}
