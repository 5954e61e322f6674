/*
 * Builds the pumps screen, the water and energy screen and the pump popup, and lists them together
 * with the start screen for the demo project. The elements of the two full screens are arrays of
 * their own because each is used twice, in the large layout and in smallPanel, which looks up
 * places by id. Screens refer to each other by id as well: two have the start screen as parent,
 * and the popup is opened from there with a pump number.
 */
import type * as z from 'zod'
import type { Element } from '../records/elements.ts'
import type { Screen } from '../records/screens.ts'
import {
  amount,
  card,
  element,
  PEN_COLORS,
  type Place,
  pumpControls,
  reading,
  screenSubtitle,
  screenTitle,
  smallPanel,
  tagElement,
  text,
  WITH_DOSING,
  WITH_SECOND_PUMP,
} from './demo-elements.ts'
import { overviewScreen } from './demo-overview.ts'

/**
 * The extras are spread last, so props or click given there would replace the button's own
 * entirely, not merge with them.
 */
function backButton(place: Place, extras: Partial<Element> = {}): Element {
  return element('button', 'back', place, {
    props: { label: 'Back to overview', variant: 'secondary' },
    click: [{ type: 'navigate', screenId: 'overview' }],
    ...extras,
  })
}

/**
 * Places the pump-card component, whose own size is 750 by 560, and fills its {pump} and
 * {subtitle} placeholders. The constraints say how the card follows a change of the screen's size,
 * as the pumps screen has scaleMode 'none'.
 */
function pumpCard(pump: number, place: Place, subtitle: string, bindings: Element['bindings'] = {}): Element {
  return element('component', `pump-${pump}`, place, {
    name: `Pump ${pump}`,
    component: 'pump-card',
    params: { pump, subtitle },
    bindings,
    constraints: { h: 'scale', v: 'scale' },
  })
}

/**
 * The children of the service group start at 0, 0 because its row layout arranges them; their
 * widths and heights are what matters. For smallPanel the group is one element, so only the id
 * service needs a place there. The subtitle explains why the run toggles can be disabled:
 * pumpControls enables them only in manual.
 */
const pumpElements: Element[] = [
  screenTitle([40, 28, 900, 30], '${SITE_NAME}: pumps'),
  screenSubtitle([40, 58, 900, 20], 'Run commands need manual level control'),
  backButton([1360, 32, 200, 48], { constraints: { h: 'right', v: 'top' } }),
  pumpCard(1, [40, 144, 750, 560], 'Left in the pump hall'),
  pumpCard(2, [810, 144, 750, 560], 'Right in the pump hall', { visible: WITH_SECOND_PUMP }),
  element('group', 'service', [40, 800, 1000, 84], {
    name: 'Service',
    constraints: { h: 'left', v: 'bottom' },
    layout: { mode: 'row', gap: 20, padding: 0, wrap: false, columns: 2, align: 'center' },
    children: [
      reading('run-hours', [0, 0, 160, 84], 'Pumps.RunHours', 'Run hours'),
      element('button', 'reset-faults', [0, 0, 200, 56], {
        props: {
          label: 'Reset faults',
          variant: 'danger',
          confirm: 'Reset the faults of both pumps?',
        },
        click: [{ type: 'script', scriptId: 'reset-faults' }],
      }),
      text('reset-hint', [0, 0, 368, 24], 'Find the cause at the pump before you reset its fault.', {
        tone: 'muted',
      }),
    ],
  }),
]

/**
 * In the small layout, height and scaleMode must follow the spread, or smallPanel's 480 and 'fit'
 * would win. The height adds up from the places: the first card ends at 72 + 560 = 632, the second
 * runs from 648 to 1208, and the service row from 1224 to 1308, which leaves 12 below it.
 */
const pumpsScreen: z.input<typeof Screen> = {
  id: 'pumps',
  name: 'Pumps',
  level: 2,
  parentId: 'overview',
  width: 1600,
  height: 900,
  scaleMode: 'none',
  elements: pumpElements,
  layouts: [
    // One pump below the other, each as large as the panel is wide.
    {
      ...smallPanel(pumpElements, {
        title: [25, 12, 560, 28],
        subtitle: [25, 40, 560, 20],
        back: [599, 12, 176, 48],
        'pump-1': [25, 72, 750, 560],
        'pump-2': [25, 648, 750, 560],
        service: [25, 1224, 750, 84],
      }),
      height: 1320,
      scaleMode: 'scroll',
    },
  ],
}

/**
 * Without dosing, the setpoint and the dosing toggle disappear, while the measured chlorine stays.
 * The readings under Energy are 172 wide with gaps of 16, so each starts 188 after the one before:
 * 824, 1012, 1200, 1388. Discharge has the second axis of its trend, as its scale differs from
 * that of power.
 */
const waterElements: Element[] = [
  screenTitle([24, 24, 900, 30], '${SITE_NAME}: water quality and energy'),
  screenSubtitle([24, 54, 900, 20], 'OPC UA server ${CONTROLLER_HOST}, port ${OPCUA_PORT}'),
  card('water-card', [24, 104, 768, 772], 'Water quality'),
  amount('chlorine', [40, 156, 300, 260], 'Water.Chlorine', {
    look: 'arc',
    label: 'Chlorine residual',
    loLimit: 0.3,
    hiLimit: 1.2,
  }),
  tagElement(
    'setpoint',
    'chlorine-setpoint',
    [364, 156, 196, 96],
    'Water.ChlorineSetpoint',
    { label: 'Chlorine setpoint' },
    { visible: WITH_DOSING },
  ),
  tagElement(
    'toggle',
    'dosing',
    [580, 156, 196, 96],
    'Dosing.Run',
    { label: 'Dosing pump', onText: 'On', offText: 'Off' },
    { visible: WITH_DOSING },
  ),
  reading('temperature', [364, 292, 412, 112], 'Ambient.Temperature', 'Outdoors', true),
  element('trend', 'chlorine-trend', [28, 436, 760, 424], {
    props: {
      title: 'Chlorine, last hour',
      tags: ['Water.Chlorine'],
      colors: PEN_COLORS,
      minutes: 60,
      min: 0,
      max: 2,
    },
  }),
  card('energy-card', [808, 104, 768, 772], 'Energy'),
  amount('power', [816, 168, 752, 64], 'Energy.Power', { label: 'Power', hiLimit: 50 }),
  reading('energy', [824, 292, 172, 80], 'Energy.Total', 'Energy used'),
  reading('discharge', [1012, 292, 172, 80], 'Flow.Discharge', 'Discharge'),
  reading('pumps-running', [1200, 292, 172, 80], 'Pumps.RunningCount', 'Pumps running'),
  reading('heartbeat', [1388, 292, 172, 80], 'Server.Heartbeat', 'Server heartbeat'),
  element('trend', 'power-trend', [812, 436, 760, 424], {
    props: {
      title: 'Power and discharge, last hour',
      tags: ['Energy.Power'],
      colors: PEN_COLORS,
      y2: ['Flow.Discharge'],
      minutes: 60,
    },
  }),
  backButton([1376, 28, 200, 48]),
]

/**
 * The two trends have no place in the small layout and are hidden there. The cards share its width
 * of 800 evenly: 16 + 376 = 392, a gap of 16, then 408 + 376 = 784, with 16 left at the right.
 */
const waterScreen: z.input<typeof Screen> = {
  id: 'water',
  name: 'Water quality',
  level: 2,
  parentId: 'overview',
  width: 1600,
  height: 900,
  elements: waterElements,
  layouts: [
    smallPanel(waterElements, {
      title: [16, 12, 560, 28],
      subtitle: [16, 40, 560, 20],
      back: [608, 12, 176, 48],
      'water-card': [16, 72, 376, 392],
      chlorine: [40, 112, 200, 224],
      temperature: [268, 128, 108, 88],
      'chlorine-setpoint': [32, 360, 164, 88],
      dosing: [212, 360, 164, 88],
      'energy-card': [408, 72, 376, 392],
      power: [416, 112, 360, 64],
      energy: [424, 212, 168, 80],
      discharge: [608, 212, 168, 80],
      'pumps-running': [424, 332, 168, 80],
      heartbeat: [608, 332, 168, 80],
    }),
  ],
}

/**
 * One popup serves both pumps. The click on a pump passes the number, which fills the title,
 * labels and tags: with 2, the title is P-102 and the toggle writes Pump2.Run. Opened without a
 * number, it shows pump 1. Setpoint and slider share one tag, as on the pump card.
 */
const pumpFaceplate: z.input<typeof Screen> = {
  id: 'pump-faceplate',
  name: 'Pump',
  level: 3,
  kind: 'popup',
  width: 560,
  height: 392,
  popup: { mode: 'modal', title: 'P-10{pump}', closeOnBackdrop: true, chrome: 'system' },
  params: [{ name: 'pump', type: 'number', default: 1, description: 'Number of the pump' }],
  elements: [
    element('pump', 'pump', [16, 12, 132, 152], {
      props: { label: 'P-10{pump}' },
      bindings: { running: { tag: 'Pump{pump}.Running' }, fault: { tag: 'Pump{pump}.Fault' } },
    }),
    ...pumpControls([172, 14, 176, 32], [172, 50, 176, 32], [172, 92, 176, 72]),
    reading('current', [380, 12, 164, 64], 'Pump{pump}.Current', 'Motor current'),
    tagElement('setpoint', 'setpoint', [368, 92, 176, 72], 'Pump{pump}.SpeedSetpoint', {
      label: 'Speed setpoint',
    }),
    amount('speed', [8, 184, 544, 52], 'Pump{pump}.Speed', {
      label: 'Speed',
      min: 0,
      max: 100,
    }),
    tagElement('slider', 'slider', [16, 252, 528, 60], 'Pump{pump}.SpeedSetpoint', {
      label: 'Adjust speed',
      min: 0,
      max: 100,
      step: 1,
    }),
    element('navButton', 'to-pumps', [16, 328, 256, 48], {
      props: { label: 'All about the pumps', screenId: 'pumps' },
    }),
    element('button', 'close', [288, 328, 256, 48], {
      props: { label: 'Close', variant: 'secondary' },
      click: [{ type: 'closePopup' }],
    }),
  ],
}

/**
 * A screen must be in this list to become part of the project; otherwise a button or setting that
 * names its id leads nowhere.
 */
export const DEMO_SCREENS = [overviewScreen, pumpsScreen, waterScreen, pumpFaceplate]
