/*
 * Checks when a value entered for a tag may still be written after the project has changed. A
 * meaning is taken from one project and compared with a changed one, where it must hold or give a
 * problem.
 */
import { expect, test } from 'vitest'
import { Project } from '../records/project.ts'
import { projectInLanguage } from '../texts/project-language.ts'
import { meaningProblem, tagMeaning } from './tag-meaning.ts'

const pressure = {
  name: 'Pressure',
  dataType: 'float32',
  access: 'RW',
  source: { type: 'device', connectionId: 'plc', address: '40001' },
  units: 'string:unit',
  max: 10,
}
const plant = (tag: object, unit = 'bars') =>
  Project.parse({
    schemaVersion: '1.20.0',
    id: 'plant',
    name: 'Plant',
    settings: { locale: 'en', languages: ['en', 'it'] },
    strings: [{ id: 'unit', values: { en: unit, it: 'atmosfere' } }],
    tags: [{ ...pressure, ...tag }],
  })
/**
 * Taken from the Italian project, while the projects compared below have the locale "en". The
 * comparison must therefore read the unit in the language kept in the meaning.
 */
const entered = tagMeaning(projectInLanguage(plant(pressure), 'it'), 'Pressure')!

test.each<[string, object, boolean]>([
  ['nothing', {}, true],
  ['what alarms and reports say', { description: 'Steam', decimals: 2, historian: { enabled: true } }, true],
  ['the unit', { units: 'mbar' }, false],
  ['the type', { dataType: 'int16' }, false],
  ['the range', { max: 10_000 }, false],
  ['the address', { source: { ...pressure.source, address: '40003' } }, false],
  ['the scaling', { scaling: { rawMin: 0, rawMax: 1, euMin: 0, euMax: 1000 } }, false],
  ['the name', { name: 'Steam.Pressure' }, false],
])('a value is still for the tag once %s has changed: %#', (_what, change, isSame) => {
  // A renamed tag is no longer found under "Pressure", which counts as a change too.
  expect(meaningProblem(plant(change), 'Pressure', entered) === undefined).toBe(isSame)
})

test('a unit has changed when its text has', () => {
  const english = tagMeaning(plant(pressure), 'Pressure')!
  // The tag's units stay "string:unit" in both projects; only the English text behind it differs.
  expect(meaningProblem(plant({}, 'mbar'), 'Pressure', english)).toMatch(/^Pressure has changed/)
})
