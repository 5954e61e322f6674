/*
 * Checks the whole migration chain, from refusing unusable documents to loading a project of the
 * first schema. Small documents test the version rules and the building of the step table. The
 * larger old project is migrated and then parsed by the current Project schema, so a step that
 * leaves an invalid shape fails here. Because parsing alone would not notice lost rows, a table of
 * row rules counts what the widgets can still read. Inputs are deep-frozen in places, so that a
 * step writing to its input throws.
 */
import { isRecord } from '@zelmora/basics'
import { expect, test } from 'vitest'
import { deepFreeze } from '../../test-support/migration-steps.ts'
import { oldProject } from '../../test-support/old-project.ts'
import { driverConflictIssues } from '../elements/channel-drivers.ts'
import type { Element } from '../records/elements.ts'
import { Project } from '../records/project.ts'
import { MIGRATIONS, migrateProject, migrationTable } from './migrate-project.ts'
import { SCHEMA_VERSION } from './versions.ts'

// An array passes the object check and fails only for its missing version. "constructor" has a
// foreign major part and must not be found among the steps, which a Map ensures where a plain
// object would not.
test.each([
  [null, 'Project file is not a JSON object'],
  ['1.20.0', 'Project file is not a JSON object'],
  [[], 'Missing schemaVersion'],
  [{ schemaVersion: 1 }, 'Missing schemaVersion'],
  [{ schemaVersion: '0.8.0' }, 'Project schema 0.8.0 is not supported by this 1.x build'],
  [{ schemaVersion: '2.0.0' }, 'Project schema 2.0.0 is not supported by this 1.x build'],
  [{ schemaVersion: 'constructor' }, 'Project schema constructor is not supported by this 1.x build'],
  [
    { schemaVersion: '1.21.0' },
    'Project was saved with newer schema 1.21.0; this build supports up to 1.20.0',
  ],
  [{ schemaVersion: '0.9.0', screens: {} }, 'The project\'s "screens" are not a list'],
  [{ schemaVersion: '1.3.0', components: [null] }, 'The project\'s "components" hold an empty entry'],
])('%j is refused', (raw, message) => {
  // An Error as the expected value makes the whole message count, not just a part of it.
  expect(() => migrateProject(raw)).toThrow(new Error(message))
})

// None of these is a key of the step table, so the loop never starts. "1.20" counts as 1.20.0, and
// the "x" in "1.x.0" becomes NaN, which compares as not newer.
test.each(['1.20.0', '1.20', '1.4.1', '1.x.0'])('schema %s is stamped without a step', (schemaVersion) => {
  const raw = deepFreeze({ schemaVersion, screens: [{ elements: [{ type: 'core.panel' }] }] })
  expect(migrateProject(raw)).toEqual({ ...raw, schemaVersion: SCHEMA_VERSION })
})

test('a document of every listed schema becomes a readable project', () => {
  // Starting at each key runs each tail of the chain on a document that has no screens, tags or
  // components, so steps must cope with missing members.
  for (const schemaVersion of MIGRATIONS.keys()) {
    const { schemaVersion: migrated, ...rest } = migrateProject({ schemaVersion, id: 'p', name: 'P' })
    expect(migrated).toBe(SCHEMA_VERSION)
    expect(Project.safeParse({ schemaVersion: migrated, ...rest }).success).toBe(true)
  }
})

test('an over-long colour does not keep an old project from loading', () => {
  // The result is 201 characters long, counting the "#".
  const long = '#'.padEnd(201, '0')
  const old = JSON.stringify(oldProject()).replace(/#101418|#222222|#ffffff/g, long)
  expect(Project.safeParse(migrateProject(JSON.parse(old))).error).toBeUndefined()
})

test('a chain with a gap, a wrong order or a missing end is refused', () => {
  const step = (project: Record<string, unknown>) => project
  // The last step must end at the current schema, so a table that stops at 1.19.0 is refused.
  expect(() => migrationTable([['1.18.0', '1.19.0', step]])).toThrow('leads to 1.19.0')
  expect(() =>
    migrationTable([
      ['1.17.0', '1.18.0', step],
      ['1.19.0', '1.20.0', step],
    ]),
  ).toThrow('leads to 1.18.0, but the next one starts at 1.19.0')
  // These steps do join up, 1.18.0 to 1.18.0, so only the comparison of from and to can catch that
  // the first one leads backwards.
  expect(() =>
    migrationTable([
      ['1.19.0', '1.18.0', step],
      ['1.18.0', '1.20.0', step],
    ]),
  ).toThrow()
})

test('no key of a document reaches a prototype', () => {
  // The replacement is made in the text because JSON.parse creates "__proto__" as an ordinary own
  // key, while an object literal would set the prototype. A step that copies such a key by plain
  // assignment would then change the prototype of its result.
  const text = JSON.stringify(oldProject())
    .replaceAll('"fill"', '"__proto__"')
    .replaceAll('Tank.Level', '__proto__')
  const project = migrateProject(JSON.parse(text))
  expect(foreignPrototypes(project)).toEqual([])
  // Guards the other way to fail: a write that lands on the prototype shared by all plain objects.
  expect(Object.keys(Object.prototype)).toEqual([])
})

function foreignPrototypes(value: unknown): unknown[] {
  if (Array.isArray(value)) return value.flatMap(foreignPrototypes)
  if (!isRecord(value)) return []
  const own = Object.getPrototypeOf(value) === Object.prototype ? [] : [value]
  // Object.values also returns what is stored under an own "__proto__" key, so the search goes on
  // below it.
  return [...own, ...Object.values(value).flatMap(foreignPrototypes)]
}

const text = (value: unknown) => typeof value === 'string' && value.trim() !== ''

/** The rule by which a widget reads a row. Rows that break it are not shown. */
const READS_ROW: Record<string, (row: Record<string, unknown>) => boolean> = {
  'core.radio.options': ({ value }) => text(value),
  'core.combo.options': ({ value }) => text(value),
  'core.multistate.states': ({ value }) => text(value),
  'core.svgSymbol.parts': ({ id }) => text(id),
  'core.faceplate.params': ({ name, tag, value }) =>
    /^[A-Za-z_]\w*$/.test(String(name)) && (text(tag) || value !== undefined),
  'core.navMenu.items': ({ screenId }) => ['main', 'lists'].includes(String(screenId)),
  'core.navMenu.levels': ({ level }) => [1, 2, 3, 4].includes(Number(level)),
  'core.trend.colors': ({ color }) => typeof color === 'string',
  'core.pipeRun.points': ({ x, y }) => Number.isFinite(x) && Number.isFinite(y),
}

/**
 * Counts readable rows under "type.prop". Children are not visited, and of two elements with the
 * same type and prop the later count wins. A list that is still text counts as 0, so a skipped
 * conversion shows up.
 */
function rowsRead(elements: Element[]): Record<string, number> {
  const counts = elements.flatMap(({ type, props }) =>
    Object.entries(props).flatMap(([key, value]) => {
      const reads = READS_ROW[`${type}.${key}`]
      return reads ? [[`${type}.${key}`, Array.isArray(value) ? value.filter(reads).length : 0]] : []
    }),
  )
  return Object.fromEntries(counts)
}

// Parsing comes first, so the counts below are of rows that survived both the migration and the
// schema.
test('a project of the first schema loads, with every element and every row of its lists', () => {
  const project = Project.parse(migrateProject(deepFreeze(oldProject())))
  const [main, lists, details] = project.screens

  expect(rowsRead(lists!.elements)).toEqual({
    'core.radio.options': 3,
    'core.combo.options': 2,
    'core.multistate.states': 3,
    'core.svgSymbol.parts': 2,
    'core.faceplate.params': 4,
    'core.navMenu.items': 2,
    'core.navMenu.levels': 2,
    'core.trend.colors': 3,
    'core.pipeRun.points': 3,
  })
  expect(lists!.elements.find(({ type }) => type === 'core.trend')!.props).toMatchObject({
    y2: ['Tank.Level', 'Pump1.Run'],
    y2tags: ['Tank.Level'],
  })
  expect(lists!.elements.slice(-2).map(({ props }) => props)).toEqual([
    { filterStates: [{ state: 'UNACK_ACTIVE' }, { state: 'shelved' }] },
    { columns: [], search: false },
  ])

  // The order matters as much as the types, since it is the order of the migrated list, including
  // elements that were split in two.
  expect(main!.elements.map(({ type }) => type.replace('core.', '')).join(' ')).toBe(
    'shape frame text polygon polygon polygon pipeRun pipeRun pipeRun pipeRun multistate multistate frame frame ' +
      'level level level level button component',
  )
  expect(main!.elements[1]!.children![0]).toMatchObject({
    type: 'core.shape',
    props: { kind: 'ellipse' },
    style: { fills: [{ color: 'red' }], strokeWidth: 2 },
  })
  expect(details!.popup).toMatchObject({ chrome: 'system' })

  // The override of the tee "joint" has gained a twin for the branch, which is now an element with
  // its own id.
  expect(Object.keys(main!.elements.at(-1)!.overrides!)).toEqual([
    'body',
    'joint',
    'lamp',
    'curve',
    'alarms',
    'joint-branch',
  ])
  expect(project.components[0]!.variants![0]!.overrides).toMatchObject({
    lamp: { props: { states: [{ label: 'Stopped' }, { label: 'ON', color: 'var(--alarm-2)' }] } },
  })

  expect(project.tags.map(({ confirmMode }) => confirmMode)).toEqual(['afterEntry', undefined])
  // Recipe values are looked up by the id of the field, so the key is read from the migrated type
  // instead of being written out.
  expect(project.recipeTypes[0]!.records[0]!.values).toEqual({ [project.recipeTypes[0]!.fields[0]!.id]: 50 })
  expect(JSON.stringify(project)).not.toContain('not for the project')
  // Index 18 counts in the migrated list, where it is the button, followed only by the component.
  expect(driverConflictIssues(project)).toEqual([
    {
      path: 'screens.0.elements.18.bindings.visible',
      message: 'Visible kept animation "a1" and dropped the bind "Pump1.Run"',
    },
  ])
})
