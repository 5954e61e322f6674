import { Project } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { fieldBad, fieldOutcome, withTagLimits } from './recipe-fields.ts'

test('limits are checked once there is a value', () => {
  const field = { id: 'constructor', tag: 'T', label: 'L', min: 0, max: 100 }
  const isBad = (value?: number) =>
    fieldBad(field, Object.fromEntries(value === undefined ? [] : [[field.id, value]]))
  expect([undefined, 100, 100.5, -1].map(isBad)).toEqual([false, false, true, true])
})

test('what the process holds is shown in full, in the language of the page', () => {
  const tag = 'T'
  const shown = (result: object) =>
    fieldOutcome({ id: 'a', tag, label: 'L' }, { values: {}, ...result } as never, 'es').text
  const compared = (entry: object) => ({
    kind: 'compare',
    answer: { fields: [{ tag, label: 'L', ...entry }] },
  })
  const held = { tag, ok: true, readback: 0.01254321 }
  expect(shown({ kind: 'load', answer: { results: [held] } })).toBe('verified 0,01254321')
  expect(shown(compared({ ok: true, live: 46.377 }))).toBe('live 46,377')
  expect(shown(compared({ ok: false, live: 46.377, delta: 1.377, error: 'delta 1.377' }))).toBe('delta 1,377')
})

test('a field has the tighter limits of its own and of its tag', () => {
  const field = (tag: string, limits = {}) => ({ id: tag, tag, label: tag, ...limits })
  const scaling = { rawMin: 0, rawMax: 1000, euMin: 50, euMax: 0, clamp: true }
  const source = { type: 'device', connectionId: 'plc', address: 'A' }
  const project = Project.parse({
    schemaVersion: '1.20.0',
    id: 'p',
    name: 'P',
    tags: [
      { name: 'A', dataType: 'float32', source, min: 5, max: 88 },
      { name: 'B', dataType: 'int16', source, max: 88, scaling },
    ],
    recipeTypes: [
      { id: 'pump', name: 'Pump', fields: [field('A', { min: 0, max: 100 }), field('B'), field('C')] },
    ],
  })
  const { fields } = withTagLimits(project.recipeTypes[0]!, project)
  expect(fields.map(({ min, max }) => [min, max])).toEqual([
    [5, 88],
    [0, 50],
    [undefined, undefined],
  ])
})
