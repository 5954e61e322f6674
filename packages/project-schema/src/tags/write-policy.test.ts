/*
 * Checks three decisions about operator writes: which confirmation applies and which layer chose
 * it, why a write is refused, and which tags still lack a confirmation choice. The confirmation
 * rows follow the order widget, tag, policy, where the first layer with an answer wins. Refusals
 * are decided in the order tag permission, area, element permission. Small hand-built objects
 * suffice except in the last test, which parses its records through the schemas.
 */
import { expect, test } from 'vitest'
import { Project } from '../records/project.ts'
import { Tag } from '../records/tags.ts'
import type { Permission } from '../records/vocabulary.ts'
import { confirmDecision, operatorRightsRefusal, unsetConfirmTags } from './write-policy.ts'

const policy = (mode: 'none' | 'riskClasses' | 'custom') => ({ settings: { writePolicy: { mode } } })
const widget = (type: string, confirmOverride?: 'inherit' | 'none') => ({ type, confirmOverride })
const critical = { riskClass: 'critical' as const }

// A widget override of `inherit` counts as no override, so the slider in the second row falls
// through to the tag. There the tag's own `none` is an answer too, and it beats the critical risk
// class.
test.each([
  [
    'a widget switches it off',
    { confirmMode: 'afterEntry' as const },
    widget('core.button', 'none'),
    'none',
    'widget',
  ],
  [
    'a tag switches it off',
    { ...critical, confirmMode: 'none' as const },
    widget('core.slider', 'inherit'),
    'none',
    'tag',
  ],
  ['the older flag', { confirmWrite: true }, undefined, 'afterEntry', 'tag'],
  [
    'the newer mode wins',
    { confirmWrite: true, confirmMode: 'onRelease' as const },
    undefined,
    'onRelease',
    'tag',
  ],
  ['critical from a slider', critical, widget('core.slider'), 'onRelease', 'policy'],
  ['critical from a button', critical, widget('core.button'), 'afterEntry', 'policy'],
  ['critical from an alarm row', critical, undefined, 'afterEntry', 'policy'],
  ['routine', { riskClass: 'routine' as const }, widget('core.slider'), 'none', 'policy'],
])('confirmation by risk class: %s', (_, tag, element, mode, layer) => {
  expect(confirmDecision(policy('riskClasses'), tag, element)).toEqual({ mode, layer })
})

test('without risk classes only tags and widgets ask for confirmation', () => {
  // An empty project has no settings, and its mode falls back to `none`.
  for (const project of [{}, policy('none'), policy('custom')]) {
    expect(confirmDecision(project, critical)).toEqual({ mode: 'none', layer: 'policy' })
  }
})

const setpoint = { name: 'Speed', dataType: 'float32' as const, area: 'Hall' }

test.each<[string, Parameters<typeof operatorRightsRefusal>, string | undefined]>([
  [
    'a setpoint needs its own permission',
    [setpoint, rights(['operate'])],
    'Permission "setpoint" required to write Speed',
  ],
  [
    'a switch needs another',
    [{ dataType: 'bool' }, rights(['setpoint'])],
    'Permission "operate" required to write tag',
  ],
  ['the permission comes first', [setpoint, rights([], [])], 'Permission "setpoint" required to write Speed'],
  [
    'areas are exact',
    [setpoint, rights(['setpoint'], ['hall'])],
    'Area "Hall" is not assigned to your role (Speed)',
  ],
  ['a tag of no area', [{ ...setpoint, area: '' }, rights(['setpoint'], [])], undefined],
  ['every area', [setpoint, rights(['setpoint'], ['*'])], undefined],
  ['no areas to check', [setpoint, rights(['setpoint'])], undefined],
  [
    'the element too',
    [setpoint, rights(['setpoint']), 'engineer'],
    'Permission "engineer" required to write Speed',
  ],
])('rights: %s', (_, write, error) => {
  // An expected text of `undefined` short-circuits here, so those rows expect no refusal at all.
  expect(operatorRightsRefusal(...write)).toEqual(error && { code: 'forbidden', error })
})

function rights(perms: Permission[], areas?: string[]) {
  // Leaving `areas` out turns the area check off, while an empty list still becomes a set and
  // keeps the check on.
  return { perms: new Set(perms), ...(areas && { areas: new Set(areas) }) }
}

test('under a custom policy the tags without a decision are named', () => {
  const tag = (name: string, fields: object = {}) =>
    Tag.parse({ name, dataType: 'bool', access: 'RW', source: { type: 'memory' }, ...fields })
  // `computed` is `RW` yet left out of the result, because its value comes from an expression.
  // `critical` stays in, since a critical risk class settles nothing under `custom`.
  const project = {
    settings: Project.shape.settings.parse({ writePolicy: { mode: 'custom' } }),
    tags: [
      tag('open'),
      tag('readOnly', { access: 'R' }),
      tag('computed', { source: { type: 'expression', expr: '1' } }),
      tag('monitor', { riskClass: 'monitor' }),
      tag('decided', { confirmMode: 'none' }),
      tag('critical', critical),
    ],
  }
  expect(unsetConfirmTags(project)).toEqual(['open', 'critical'])
  expect(unsetConfirmTags({ ...project, settings: Project.shape.settings.parse({}) })).toEqual([])
})
