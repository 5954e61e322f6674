/*
 * Defines two reusable drawings of one pump, a small unit and a full card with controls, which
 * screens place by component id. The pump's number arrives as the parameter pump and fills the
 * {pump} placeholders: with 2, Pump{pump}.Speed becomes Pump2.Speed and P-10{pump} becomes P-102.
 * Places inside a component count from its own top left corner.
 */
import type * as z from 'zod'
import type { Component } from '../records/elements.ts'
import type { ParamDef } from '../records/vocabulary.ts'
import { amount, card, element, PEN_COLORS, pumpControls, reading, tagElement } from './demo-elements.ts'

/**
 * Shared by both components; a placement that gives no number shows pump 1.
 */
const PUMP_NUMBER: ParamDef = { name: 'pump', type: 'number', default: 1, description: 'Number of the pump' }

/** The pump takes in at its left, 54 pixels below the top, and discharges at its right, 18 pixels below. */
const pumpUnit: z.input<typeof Component> = {
  id: 'pump-unit',
  name: 'Pump unit',
  description: 'A pump and its speed, for process screens',
  width: 222,
  height: 140,
  params: [PUMP_NUMBER],
  elements: [
    element('pump', 'pump', [0, 0, 116, 140], {
      props: { label: 'P-10{pump}' },
      bindings: { running: { tag: 'Pump{pump}.Running' }, fault: { tag: 'Pump{pump}.Fault' } },
    }),
    reading('speed', [122, 50, 100, 56], 'Pump{pump}.Speed', 'Speed'),
  ],
}

/**
 * Keep the elements inside 750 by 560. The trend, for example, ends at 398 + 328 = 726 and 264 +
 * 272 = 536, which leaves a margin of 24 at the right and the bottom. Setpoint and slider are
 * bound to the same tag, so they are two ways to change one value.
 */
const pumpCard: z.input<typeof Component> = {
  id: 'pump-card',
  name: 'Pump card',
  description: 'Everything about one pump, with its controls',
  width: 750,
  height: 560,
  params: [PUMP_NUMBER, { name: 'subtitle', type: 'string', default: '', description: 'Right of the title' }],
  elements: [
    card('frame', [0, 0, 750, 560], 'P-10{pump}', '{subtitle}'),
    element('pump', 'pump', [24, 52, 170, 176], {
      props: { label: 'P-10{pump}', showLabel: false },
      bindings: { running: { tag: 'Pump{pump}.Running' }, fault: { tag: 'Pump{pump}.Fault' } },
    }),
    ...pumpControls([214, 56, 160, 36], [214, 96, 160, 36], [214, 148, 160, 72]),
    amount('speed', [16, 252, 366, 56], 'Pump{pump}.Speed', {
      label: 'Speed',
      min: 0,
      max: 100,
      hiLimit: 95,
      hhLimit: 100,
      showTicks: false,
    }),
    amount('current', [398, 52, 328, 196], 'Pump{pump}.Current', {
      look: 'arc',
      label: 'Motor current',
      min: 0,
      max: 25,
      hiLimit: 19,
      hhLimit: 22,
    }),
    tagElement('setpoint', 'setpoint', [24, 332, 350, 84], 'Pump{pump}.SpeedSetpoint', {
      label: 'Speed setpoint',
    }),
    tagElement('slider', 'slider', [24, 440, 350, 72], 'Pump{pump}.SpeedSetpoint', {
      label: 'Adjust speed',
      min: 0,
      max: 100,
      step: 1,
    }),
    element('trend', 'trend', [398, 264, 328, 272], {
      props: {
        title: 'Last 10 minutes',
        tags: ['Pump{pump}.Speed', 'Pump{pump}.Current'],
        colors: PEN_COLORS,
        minutes: 10,
      },
    }),
  ],
}

export const DEMO_COMPONENTS = [pumpUnit, pumpCard]
