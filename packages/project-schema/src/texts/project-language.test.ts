/*
 * Checks that a project's references to translated strings are replaced by the texts of one
 * language, and that untouched records keep their identity. All tests share one parsed project, in
 * which the same reference stands in translated and untranslated places, so a wrongly chosen
 * member shows at once.
 */
import { expect, test } from 'vitest'
import { Project } from '../records/project.ts'
import { projectInLanguage } from './project-language.ts'

const named = 'string:t'
const alarm = { id: 'hi', type: 'HI', classId: 'high', message: named, cause: named, consequence: named }
const source = { type: 'memory', initial: named }
/**
 * The tag "Plain" and the role hold no reference: they are the records that must come back as the
 * same objects.
 */
const project = Project.parse({
  schemaVersion: '1.20.0',
  id: 'plant',
  name: 'Plant',
  settings: { locale: 'en', languages: ['en', 'fr'] },
  strings: [{ id: 't', values: { en: 'Zone', fr: 'Secteur' } }],
  tags: [
    { name: 'Plain', dataType: 'bool', source: { type: 'memory' } },
    { name: 'Named', description: named, units: named, dataType: 'string', source, alarms: [alarm] },
    { name: 'Mode', dataType: 'int16', source: { type: 'memory' }, states: [{ value: 1, label: named }] },
  ],
  recipeTypes: [
    {
      id: 'film',
      name: named,
      fields: [{ id: 'zone', tag: 'Mode', label: named }],
      records: [{ name: named, values: { zone: 1 } }],
    },
  ],
  reports: [{ id: 'shift', name: named, blocks: [{ type: 'alarmSummary', title: named }] }],
  roles: [{ id: 'crew', name: 'Crew', permissions: ['view'] }],
})

test('records read in the language, but for what is a key, a value, or in the journal', () => {
  const french = projectInLanguage(project, 'fr')
  expect(french).toMatchObject({
    settings: { locale: 'fr' },
    tags: [
      {},
      {
        ...{ description: 'Secteur', units: 'Secteur', source },
        alarms: [{ message: named, cause: 'Secteur', consequence: 'Secteur' }],
      },
      { states: [{ value: 1, label: 'Secteur' }] },
    ],
    recipeTypes: [{ name: 'Secteur', fields: [{ label: 'Secteur' }], records: [{ name: named }] }],
    reports: [{ name: 'Secteur', blocks: [{ title: 'Secteur' }] }],
  })
  // English is already the active language here, yet the references still have to be resolved.
  expect(projectInLanguage(project, 'en').reports[0]!.name).toBe('Zone')
})

test('what names no text stays the very same, so that it is not drawn again', () => {
  const french = projectInLanguage(project, 'fr')
  expect(french.tags[0]).toBe(project.tags[0])
  // Role names are looked up too, but "Crew" comes back equal, so no copy is made.
  expect(french.roles).toBe(project.roles)
  expect(projectInLanguage(project, 'fr')).toBe(french)
  // The translation has no remembered result of its own. It is walked again, finds nothing to
  // change, and returns itself.
  expect(projectInLanguage(french, 'fr')).toBe(french)
})
