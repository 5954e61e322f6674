/*
 * Checks what projectFor and siteInfoFor let a session read, from an engineer's full view down to
 * an operator's reduced one. The tests share one project, and projectFor keeps its reduced copies
 * by project object and set of areas, so a test may get the copy that an earlier one caused to be
 * made. None of them may therefore change the project or a result.
 */
import { expect, test } from 'vitest'
import { testProject } from '../../test-support/test-project.ts'
import { projectFor, siteInfoFor } from './project-view.ts'

/**
 * PLC_IP is referred to only in the connection's parameters, the other variables in screen names,
 * a text or a tag description. The name "constructor" would also be found on any plain object, so
 * it shows whether variables are looked up by own names only.
 */
const project = testProject({
  settings: { startScreen: 'boiler' },
  variables: [
    { name: 'LINE' },
    { name: 'PLC_IP' },
    { name: 'constructor' },
    { name: 'SHIFT' },
    { name: 'HALL' },
  ],
  tags: [{ name: 'T', dataType: 'bool', source: { type: 'memory' }, description: 'In ${HALL}' }],
  strings: [{ id: 'shift', values: { en: 'Shift ${SHIFT}' } }],
  screens: [
    { id: 'boiler', name: 'Boiler', area: 'Boilers' },
    { id: 'frame', name: 'Frame', kind: 'layout' },
    { id: 'details', name: 'Details ${constructor}', kind: 'popup' },
    { id: 'line', name: 'Line ${LINE}', area: 'Line 1' },
  ],
  scripts: [{ id: 's', name: 'S', trigger: { type: 'startup' }, code: 'secret()' }],
  connections: [{ id: 'plc', name: 'PLC', driver: 'modbus-tcp', params: { host: '${PLC_IP}' } }],
  databases: [
    { id: 'db', name: 'DB', kind: 'postgres', params: { host: 'db.plant', database: 'd', user: 'reader' } },
  ],
  dbQueries: [{ id: 'q', name: 'Q', databaseId: 'db', sql: 'SELECT 1 FROM orders' }],
  dbLoggers: [
    {
      id: 'l',
      name: 'L',
      databaseId: 'db',
      table: 'log_table',
      columns: [{ column: 'at', source: 'timestamp' }],
      mode: { type: 'interval', ms: 1000 },
    },
  ],
  recipeTypes: [
    {
      id: 'r',
      name: 'R',
      fields: [{ id: 'f', tag: 'T', label: 'F' }],
      store: {
        databaseId: 'db',
        table: 'recipe_table',
        nameColumn: 'recipe_name',
        columns: { f: 'recipe_f' },
      },
    },
  ],
})
const reader = (areas: string[], ...perms: ('view' | 'engineer')[]) => ({
  areas: new Set(areas),
  perms: new Set(perms),
})

test('an engineer reads the document itself, nobody reads what is not loaded', () => {
  expect(projectFor(reader(['*'], 'engineer'), project)).toBe(project)
  expect(projectFor(reader(['*'], 'view'), undefined)).toBeNull()
})

test('an operator reads the screens of the own areas and nothing of how the plant is reached', () => {
  const seen = projectFor(reader(['Line 1'], 'view'), project)!
  expect(seen.screens.map(({ id }) => id)).toEqual(['frame', 'details', 'line'])
  // "boiler" is not among these screens, so the first one that is neither a layout nor a popup
  // takes its place.
  expect(seen.settings.startScreen).toBe('line')
  expect(seen.variables.map(({ name }) => name)).toEqual(['LINE', 'constructor', 'SHIFT', 'HALL'])
  const text = JSON.stringify(seen)
  // Searching the whole JSON text finds a leak in any field. "recipe_" covers the store's table,
  // its name column and its value column at once.
  for (const hidden of ['secret()', 'PLC_IP', 'db.plant', 'orders', 'log_table', 'recipe_']) {
    expect(text).not.toContain(hidden)
  }
  expect(seen.recipeTypes[0]!.store!.databaseId).toBe('db')
  // A new but equal set of areas must lead to the same object, not to a second copy.
  expect(projectFor(reader(['Line 1'], 'view'), project)).toBe(seen)
})

test("an operator reads the site's name where the window shows it in a frame of its own", () => {
  const framed = testProject({ settings: { legacyFrame: true }, variables: [{ name: 'SITE_NAME' }] })
  expect(projectFor(reader(['*'], 'view'), framed)!.variables).toHaveLength(1)
})

test('what the project document does not have yet stays with the engineers', () => {
  // "login" is not a secret-like key, so only the lists of readable fields keep it out.
  const later = { ...project, mailServers: [{ login: 'plant' }], mail: { login: 'plant' } }
  expect(JSON.stringify(projectFor(reader(['*'], 'view'), later))).not.toContain('login')
})

// For "Elsewhere" no ordinary screen is left, so the configured start screen stays.
test.each([
  [['*'], 'boiler'],
  [['Boilers'], 'boiler'],
  [['Elsewhere'], 'boiler'],
])('the start screen for the areas %j', (areas, startScreen) => {
  expect(projectFor(reader(areas, 'view'), project)!.settings.startScreen).toBe(startScreen)
})

test('site values that no screen shows stay with the engineers', () => {
  const values = { LINE: '1', PLC_IP: '10.0.0.5' }
  const info = {
    values,
    effective: values,
    variables: [{ name: 'LINE' }, { name: 'PLC_IP' }],
    issues: [{ severity: 'error', path: 'variables.PLC_IP', message: '10.0.0.5 is wrong' }],
  } as unknown as Parameters<typeof siteInfoFor>[1]
  expect(siteInfoFor(reader(['*'], 'engineer'), info, project)).toBe(info)
  expect(siteInfoFor(reader(['*'], 'view'), info, undefined)).toBe(info)
  // An issue's message can quote a hidden value, as here the address, so only its severity gets
  // through.
  expect(siteInfoFor(reader(['*'], 'view'), info, project)).toEqual({
    values: { LINE: '1' },
    effective: { LINE: '1' },
    variables: [{ name: 'LINE' }],
    issues: [
      {
        severity: 'error',
        path: '',
        message: 'Site configuration problem (sign in as an engineer for details).',
      },
    ],
  })
})
