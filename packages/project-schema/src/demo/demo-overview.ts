/*
 * Builds the start screen of the demo station, from the inlet over the wet well and pumps to the
 * discharge, with controls and key values at the right. The groups are separate arrays that are
 * joined into one list, in which the pipes must come before the machines that cover their ends.
 * That list serves both the large layout and the small panel, where ON_SMALL_PANEL gives places by
 * element id. What belongs to the second pump or to dosing carries a visible binding, so one
 * screen fits stations with different equipment.
 */
import type * as z from 'zod'
import type { Element } from '../records/elements.ts'
import type { Screen } from '../records/screens.ts'
import type { Binding } from '../records/tags.ts'
import {
  amount,
  card,
  element,
  IN_MANUAL,
  PEN_COLORS,
  type Place,
  pipe,
  reading,
  screenSubtitle,
  screenTitle,
  smallPanel,
  tagElement,
  text,
  WITH_DOSING,
  WITH_SECOND_PUMP,
} from './demo-elements.ts'

/**
 * Thickness of the pipes; a pipe's box begins half of it, 7, above the line it runs on. Pump 1
 * stands at y 176 and discharges 18 lower, at 194, so the box of its discharge pipe starts at 187.
 * Its intake at 176 + 54 = 230 puts the suction pipe at 223.
 */
const PIPE = 14

/**
 * Keep the place at 222 by 140, the component's own size, because the pipes are laid to the
 * offsets of its intake and outlet at that size. A click opens the faceplate popup and hands it
 * the pump's number through the {pump} placeholder.
 */
function pumpUnit(pump: number, place: Place, bindings: Element['bindings'] = {}): Element {
  return element('component', `pump-${pump}`, place, {
    name: `P-10${pump}`,
    component: 'pump-unit',
    params: { pump },
    bindings,
    click: [{ type: 'openPopup', screenId: 'pump-faceplate', params: { pump: '{pump}' } }],
  })
}

/**
 * Start and stop are two buttons that write true or false to the same run tag. The id, such as
 * pump-2-start, is also the key in ON_SMALL_PANEL.
 */
function pumpButton(pump: number, on: boolean, place: Place): Element {
  const tag = `Pump${pump}.Run`
  // For pump 1 the condition is false, and spreading false adds nothing, so its buttons get no
  // visible binding.
  return element('button', `pump-${pump}-${on ? 'start' : 'stop'}`, place, {
    props: { label: `${on ? 'Start' : 'Stop'} P-10${pump}`, variant: 'secondary' },
    bindings: { enabled: IN_MANUAL, ...(pump > 1 && { visible: WITH_SECOND_PUMP }) },
    click: [{ type: 'write', tag, value: on }],
  })
}

/**
 * Without a condition the last argument is undefined, so amount falls back to its empty default
 * bindings. showTicks comes after the props, so a caller can't switch the ticks on.
 */
function slimBar(id: string, place: Place, tag: string, props: Element['props'], visible?: Binding): Element {
  return amount(id, place, tag, { ...props, showTicks: false }, visible && { visible })
}

/**
 * Adds the condition afterwards, since pipe takes no further bindings. The existing ones are
 * spread first, or the pipe would lose its flow.
 */
const ofSecondPump = (element: Element): Element => ({
  ...element,
  bindings: { ...element.bindings, visible: WITH_SECOND_PUMP },
})

/** Pipes are drawn first, since every machine stands on the end of its pipe. */
const pipes: Element[] = [
  pipe('inlet-pipe', [24, 190, 130, PIPE], { tag: 'Flow.Inlet' }),
  pipe('well-pipe', [210, 190, 126, PIPE], { tag: 'Flow.Inlet' }),
  pipe('suction-1', [513, 223, 131, PIPE], { tag: 'Pump1.Running' }),
  ofSecondPump(pipe('suction-2', [513, 415, 131, PIPE], { tag: 'Pump2.Running' })),
  ofSecondPump(pipe('discharge-riser', [860, 187, PIPE, 206], { tag: 'Pump2.Running' }, 'up')),
  pipe('discharge-main', [728, 187, 504, PIPE], { tag: 'Flow.Discharge' }),
  ofSecondPump(pipe('discharge-2', [728, 379, 146, PIPE], { tag: 'Pump2.Running' })),
]

/**
 * Machines overlap the pipe ends so that no gap shows: the inlet pipe ends at 24 + 130 = 154,
 * inside the valve that begins at 138, and the next pipe starts at 210, before the valve ends at
 * 226.
 */
const process: Element[] = [
  text('from-sewer', [24, 164, 160, 20], 'From sewer', { tone: 'muted' }),
  text('to-works', [1032, 161, 200, 20], 'To treatment works', { tone: 'muted', align: 'right' }),
  element('valve', 'inlet-valve', [138, 157, 88, 80], {
    name: 'Inlet valve',
    props: { label: 'XV-101' },
    bindings: { position: { tag: 'InletValve.Position' } },
    click: [{ type: 'setpoint', tag: 'InletValve.Position' }],
  }),
  reading('inflow', [24, 264, 180, 88], 'Flow.Inlet', 'Inflow', true),
  reading('net-flow', [24, 376, 180, 88], 'Flow.Net', 'Net flow', true),
  reading('outflow', [1120, 256, 112, 88], 'Flow.Discharge', 'Outflow', true),
  {
    ...tagElement('level', 'wet-well', [316, 96, 216, 448], 'WetWell.Level', {
      look: 'vessel',
      label: 'Wet well LT-101',
      normalColor: 'token:water',
      llLimit: 8,
      loLimit: 15,
      hiLimit: 80,
      hhLimit: 92,
    }),
    contentScale: { w: 146, h: 358 },
  },
  pumpUnit(1, [628, 176, 222, 140]),
  pumpUnit(2, [628, 368, 222, 140], { visible: WITH_SECOND_PUMP }),
  amount('pressure', [890, 228, 208, 208], 'Discharge.Pressure', {
    look: 'arc',
    label: 'Discharge pressure',
    decimals: 1,
    hiLimit: 7.5,
  }),
]

/**
 * The card comes first so that it lies behind its controls. They keep 20 from its edges, in two
 * columns of 136 with a gap of 8: 1276 + 136 + 8 = 1420.
 */
const control: Element[] = [
  card('control', [1256, 24, 320, 424], 'Level control'),
  tagElement('toggle', 'mode', [1276, 72, 280, 56], 'Control.Auto', { onText: 'Auto', offText: 'Manual' }),
  reading('lead-pump', [1276, 144, 280, 56], 'Control.LeadPump', 'Lead pump'),
  tagElement('setpoint', 'start-level', [1276, 216, 136, 76], 'Control.StartLevel', { label: 'Start level' }),
  tagElement('setpoint', 'stop-level', [1420, 216, 136, 76], 'Control.StopLevel', { label: 'Stop level' }),
  pumpButton(1, true, [1276, 316, 136, 52]),
  pumpButton(1, false, [1420, 316, 136, 52]),
  pumpButton(2, true, [1276, 376, 136, 52]),
  pumpButton(2, false, [1420, 376, 136, 52]),
]

/**
 * One scale for both motor currents, so the two bars can be compared by length.
 */
const currentRange = { min: 0, max: 25 }

/**
 * None of these has a place in ON_SMALL_PANEL, so the small layout hides them all.
 */
const keyValues: Element[] = [
  card('key-values', [1256, 464, 320, 352], 'Key values'),
  slimBar('current-1', [1268, 508, 296, 44], 'Pump1.Current', {
    label: 'Motor current P-101',
    ...currentRange,
  }),
  slimBar(
    'current-2',
    [1268, 556, 296, 44],
    'Pump2.Current',
    { label: 'Motor current P-102', ...currentRange },
    WITH_SECOND_PUMP,
  ),
  slimBar(
    'chlorine',
    [1268, 604, 296, 44],
    'Water.Chlorine',
    { label: 'Chlorine residual', loLimit: 0.3, hiLimit: 1.2 },
    WITH_DOSING,
  ),
  reading('power', [1276, 668, 136, 56], 'Energy.Power', 'Power'),
  reading('energy', [1420, 668, 136, 56], 'Energy.Total', 'Energy'),
  reading('temperature', [1276, 740, 136, 56], 'Ambient.Temperature', 'Outdoors'),
  reading('pumps-running', [1420, 740, 136, 56], 'Pumps.RunningCount', 'Pumps running'),
  element('navButton', 'to-water', [1256, 832, 320, 44], {
    props: { label: 'Water quality and energy', screenId: 'water' },
  }),
]

/**
 * The ${...} parts stand in plain quotes on purpose: they stay in the project as text and are
 * filled from the site's variables, not by JavaScript. In the trend, the level is read on the axis
 * from 0 to 100 and the two flows on the second one, up to 400.
 */
const elements: Element[] = [
  screenTitle([24, 24, 700, 30], '${SITE_NAME} wet well'),
  screenSubtitle([24, 54, 700, 20], 'Installed pumps: ${PUMP_COUNT} · controller ${CONTROLLER_HOST}'),
  ...pipes,
  ...process,
  element('trend', 'trend', [24, 580, 776, 296], {
    props: {
      title: 'Last 10 minutes',
      tags: ['WetWell.Level', 'Flow.Inlet', 'Flow.Discharge'],
      colors: PEN_COLORS,
      min: 0,
      max: 100,
      y2: ['Flow.Inlet', 'Flow.Discharge'],
      y2min: 0,
      y2max: 400,
      minutes: 10,
    },
  }),
  element('alarmList', 'alarms', [816, 580, 416, 296], { props: { title: 'Active alarms', maxRows: 6 } }),
  ...control,
  ...keyValues,
]

/**
 * Each key must equal an element id, because smallPanel hides an element without a place and
 * ignores a key that matches none. The pumps keep their full size here, and the suction pipes
 * follow them: pump 1 at y 99 takes in at 99 + 54 = 153, less 7 gives 146.
 */
const ON_SMALL_PANEL: Record<string, Place> = {
  title: [16, 12, 480, 28],
  'suction-1': [174, 146, 92, PIPE],
  'suction-2': [174, 294, 92, PIPE],
  'wet-well': [16, 52, 176, 420],
  'pump-1': [252, 99, 222, 140],
  'pump-2': [252, 247, 222, 140],
  inflow: [232, 398, 124, 72],
  outflow: [376, 398, 124, 72],
  control: [520, 16, 264, 448],
  mode: [540, 56, 224, 64],
  'lead-pump': [540, 132, 224, 52],
  'start-level': [540, 196, 108, 80],
  'stop-level': [656, 196, 108, 80],
  'pump-1-start': [540, 300, 108, 68],
  'pump-1-stop': [656, 300, 108, 68],
  'pump-2-start': [540, 376, 108, 68],
  'pump-2-stop': [656, 376, 108, 68],
}

/**
 * The id is what the settings' start screen, the back buttons and the parentId of other screens
 * refer to, so change them together.
 */
export const overviewScreen: z.input<typeof Screen> = {
  id: 'overview',
  name: 'Overview',
  level: 1,
  width: 1600,
  height: 900,
  elements,
  layouts: [smallPanel(elements, ON_SMALL_PANEL)],
}
