import type * as z from 'zod'
import type { Component } from '../records/elements.ts'
import type { ParamDef } from '../records/vocabulary.ts'
import { card, element, pumpControls, tagElement } from './demo-elements.ts'

const PUMP_NUMBER: ParamDef = { name: 'pump', type: 'number', default: 1, description: 'Number of the pump' }

/** Discharges at its upper right edge, 18 pixels below the top, and takes in at its left, 54 pixels below. */
const pumpUnit: z.input<typeof Component> = {
  id: 'pump-unit',
  name: 'Pump unit',
  description: 'A pump and its speed, for process screens',
  width: 222,
  height: 140,
  params: [PUMP_NUMBER],
  elements: [
    element('pump', 'pump', [0, 0, 128, 140], {
      props: { label: 'Pump {pump}' },
      bindings: { running: { tag: 'Pump{pump}.Running' }, fault: { tag: 'Pump{pump}.Fault' } },
    }),
    tagElement('value', 'speed', [126, 44, 96, 62], 'Pump{pump}.Speed', { label: 'Speed', compact: true }),
  ],
}

const pumpCard: z.input<typeof Component> = {
  id: 'pump-card',
  name: 'Pump card',
  description: 'Everything about one pump, with its controls',
  width: 750,
  height: 560,
  params: [PUMP_NUMBER, { name: 'subtitle', type: 'string', default: '', description: 'Right of the title' }],
  elements: [
    card('frame', [0, 0, 750, 560], 'Pump {pump}', '{subtitle}'),
    element('pump', 'pump', [24, 52, 170, 176], {
      props: { label: 'Pump {pump}', showLabel: false },
      bindings: { running: { tag: 'Pump{pump}.Running' }, fault: { tag: 'Pump{pump}.Fault' } },
    }),
    ...pumpControls([214, 56, 160, 36], [214, 96, 160, 36], [214, 148, 160, 72]),
    tagElement('level', 'speed', [24, 248, 350, 84], 'Pump{pump}.Speed', {
      label: 'Speed',
      min: 0,
      max: 100,
      loLimit: 30,
      hiLimit: 95,
    }),
    tagElement('level', 'current', [398, 52, 328, 196], 'Pump{pump}.Current', {
      look: 'arc',
      label: 'Motor current',
      min: 0,
      max: 60,
      hiLimit: 42,
      hhLimit: 50,
    }),
    tagElement('setpoint', 'setpoint', [24, 348, 350, 84], 'Pump{pump}.SpeedSetpoint', {
      label: 'Speed setpoint',
    }),
    tagElement('slider', 'slider', [24, 452, 350, 72], 'Pump{pump}.SpeedSetpoint', {
      label: 'Adjust speed',
      min: 0,
      max: 100,
      step: 1,
    }),
    element('trend', 'trend', [398, 264, 328, 272], {
      props: { title: 'Last 10 minutes', tags: ['Pump{pump}.Speed', 'Pump{pump}.Current'], minutes: 10 },
    }),
  ],
}

export const DEMO_COMPONENTS = [pumpUnit, pumpCard]
