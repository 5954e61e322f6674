import type * as z from 'zod'
import type { Element } from '../records/elements.ts'
import type { LayoutFrame, Screen } from '../records/screens.ts'
import {
  card,
  element,
  IN_MANUAL,
  type Place,
  pipe,
  screenSubtitle,
  screenTitle,
  tagElement,
  WITH_DOSING,
  WITH_SECOND_PUMP,
} from './demo-elements.ts'

function pumpUnit(pump: number, place: Place, bindings: Element['bindings'] = {}): Element {
  return element('component', `pump-${pump}`, place, {
    name: `Pump ${pump}`,
    component: 'pump-unit',
    params: { pump },
    bindings,
    click: [{ type: 'openPopup', screenId: 'pump-faceplate', params: { pump: '{pump}' } }],
  })
}

function pumpButton(pump: number, on: boolean, place: Place): Element {
  const tag = `Pump${pump}.Run`
  return element('button', `pump-${pump}-${on ? 'start' : 'stop'}`, place, {
    props: { label: `${on ? 'Start' : 'Stop'} pump ${pump}`, variant: 'secondary' },
    bindings: { enabled: IN_MANUAL, ...(pump > 1 && { visible: WITH_SECOND_PUMP }) },
    click: [{ type: 'write', tag, value: on }],
  })
}

const ofSecondPump = (element: Element): Element => ({
  ...element,
  bindings: { ...element.bindings, visible: WITH_SECOND_PUMP },
})

const pipes: Element[] = [
  pipe('inlet-pipe', [24, 166, 96, 20], { tag: 'Flow.Inlet' }),
  pipe('well-pipe', [192, 166, 100, 20], { tag: 'Flow.Inlet' }),
  pipe('suction-main', [518, 354, 72, 20], { tag: 'Pumps.RunningCount' }),
  pipe('suction-riser', [570, 154, 20, 220], { tag: 'Pump1.Running' }, 'up'),
  pipe('suction-1', [570, 154, 100, 20], { tag: 'Pump1.Running' }),
  ofSecondPump(pipe('suction-2', [570, 354, 100, 20], { tag: 'Pump2.Running' })),
  pipe('discharge-1', [752, 118, 148, 20], { tag: 'Pump1.Running' }),
  ofSecondPump(pipe('discharge-2', [752, 318, 148, 20], { tag: 'Pump2.Running' })),
  ofSecondPump(pipe('discharge-riser', [880, 118, 20, 220], { tag: 'Pump2.Running' }, 'up')),
  pipe('discharge-main', [880, 118, 264, 20], { tag: 'Flow.Discharge' }),
]

const process: Element[] = [
  ...pipes,
  element('valve', 'inlet-valve', [112, 116, 88, 112], {
    name: 'Inlet valve',
    props: { label: 'Inlet valve' },
    bindings: { position: { tag: 'InletValve.Position' } },
    click: [{ type: 'setpoint', tag: 'InletValve.Position' }],
  }),
  tagElement('value', 'inflow', [24, 272, 230, 96], 'Flow.Inlet', { label: 'Inflow', sparkline: true }),
  tagElement('level', 'wet-well', [280, 104, 250, 400], 'WetWell.Level', {
    look: 'vessel',
    label: 'Wet well',
    normalColor: 'token:water',
    llLimit: 10,
    loLimit: 20,
    hiLimit: 80,
    hhLimit: 92,
  }),
  pumpUnit(1, [640, 110, 222, 140]),
  pumpUnit(2, [640, 310, 222, 140], { visible: WITH_SECOND_PUMP }),
  tagElement('value', 'discharge', [930, 168, 214, 96], 'Flow.Discharge', {
    label: 'Discharge',
    sparkline: true,
  }),
  tagElement('level', 'pressure', [930, 288, 214, 212], 'Discharge.Pressure', {
    look: 'arc',
    label: 'Discharge pressure',
    hiLimit: 6.5,
    hhLimit: 7.5,
  }),
]

const keyValues: Element[] = [
  card('key-values', [1168, 96, 408, 416], 'Key values'),
  tagElement('level', 'valve-bar', [1180, 136, 384, 64], 'InletValve.Position', { label: 'Inlet valve' }),
  tagElement('level', 'power-bar', [1180, 200, 384, 64], 'Energy.Power', { label: 'Power', hiLimit: 50 }),
  tagElement(
    'level',
    'chlorine-bar',
    [1180, 264, 384, 64],
    'Water.Chlorine',
    { label: 'Chlorine', loLimit: 0.3, hiLimit: 1.2 },
    { visible: WITH_DOSING },
  ),
  tagElement('value', 'net-flow', [1180, 332, 190, 60], 'Flow.Net', { label: 'Net flow', compact: true }),
  tagElement('value', 'pumps-running', [1374, 332, 190, 60], 'Pumps.RunningCount', {
    label: 'Pumps running',
    compact: true,
  }),
  tagElement('value', 'energy', [1180, 392, 190, 60], 'Energy.Total', {
    label: 'Energy used',
    compact: true,
  }),
  tagElement('value', 'temperature', [1374, 392, 190, 60], 'Ambient.Temperature', {
    label: 'Outdoors',
    compact: true,
  }),
  element('navButton', 'to-water', [1188, 458, 368, 42], {
    props: { label: 'Water quality and energy', screenId: 'water' },
  }),
]

const control: Element[] = [
  card('control', [24, 528, 440, 352], 'Control'),
  tagElement('toggle', 'mode', [40, 564, 408, 72], 'Control.Auto', {
    label: 'Level control',
    onText: 'Automatic',
    offText: 'Manual',
  }),
  tagElement('value', 'lead-pump', [40, 648, 130, 76], 'Control.LeadPump', {
    label: 'Lead pump',
    compact: true,
  }),
  tagElement('setpoint', 'start-level', [182, 648, 128, 76], 'Control.StartLevel', { label: 'Start level' }),
  tagElement('setpoint', 'stop-level', [320, 648, 128, 76], 'Control.StopLevel', { label: 'Stop level' }),
  pumpButton(1, true, [40, 740, 199, 56]),
  pumpButton(1, false, [249, 740, 199, 56]),
  pumpButton(2, true, [40, 806, 199, 56]),
  pumpButton(2, false, [249, 806, 199, 56]),
]

const elements: Element[] = [
  screenTitle([24, 16, 900, 40], '${SITE_NAME}'),
  screenSubtitle([24, 56, 900, 24], 'Overview · controller ${CONTROLLER_HOST}'),
  ...process,
  ...keyValues,
  ...control,
  element('alarmList', 'alarms', [480, 528, 540, 352], { props: { title: 'Active alarms', maxRows: 6 } }),
  element('trend', 'trend', [1036, 528, 540, 352], {
    props: {
      title: 'Last 10 minutes',
      tags: ['WetWell.Level', 'Flow.Inlet', 'Flow.Discharge'],
      y2: ['WetWell.Level'],
      y2min: 0,
      y2max: 100,
      minutes: 10,
    },
  }),
]

/** What a small operator panel shows; everything else is hidden there. */
const ON_SMALL_PANEL = new Map<string, Place>([
  ['title', [12, 6, 500, 30]],
  ['wet-well', [12, 42, 150, 254]],
  ['pump-1', [174, 42, 196, 124]],
  ['pump-2', [174, 172, 196, 124]],
  ['pressure', [378, 42, 132, 124]],
  ['inflow', [378, 172, 132, 60]],
  ['discharge', [378, 238, 132, 58]],
  ['control', [520, 8, 268, 288]],
  ['mode', [530, 40, 248, 60]],
  ['lead-pump', [530, 106, 76, 60]],
  ['start-level', [612, 106, 80, 60]],
  ['stop-level', [698, 106, 80, 60]],
  ['pump-1-start', [530, 176, 120, 52]],
  ['pump-1-stop', [658, 176, 120, 52]],
  ['pump-2-start', [530, 234, 120, 52]],
  ['pump-2-stop', [658, 234, 120, 52]],
  ['alarms', [12, 304, 776, 168]],
])

function smallPanelFrame(element: Element): [id: string, frame: LayoutFrame] {
  const place = ON_SMALL_PANEL.get(element.id)
  const [x, y, w, h] = place ?? [element.x, element.y, element.w, element.h]
  return [element.id, { x, y, w, h, hidden: !place }]
}

export const overviewScreen: z.input<typeof Screen> = {
  id: 'overview',
  name: 'Overview',
  level: 1,
  width: 1600,
  height: 900,
  elements,
  layouts: [
    {
      id: 'small-panel',
      name: 'Small operator panel',
      width: 800,
      height: 480,
      frames: Object.fromEntries(elements.map(smallPanelFrame)),
    },
  ],
}
