/*
 * Tests the conversion of a project document to a folder's files and back, entirely on in-memory
 * maps. `project` supplies schema-parsed documents for the writing direction, while `read` feeds
 * hand-made and often damaged files to the reading direction. The first test joins both directions
 * in a round trip; the later ones pin down grouping, ordering, absent lists, malformed content and
 * colliding paths.
 */
import { expect, test } from 'vitest'
import { Project } from '../records/project.ts'
import { filesToProject, projectAssetFiles, projectToFiles, tagGroupOf } from './project-files.ts'

const project = (document: object) =>
  Project.parse({ schemaVersion: '1.20.0', id: 'p', name: 'P', ...document })
const screen = (id: string) => ({ id, name: id })
const tag = (name: string) => ({ name, dataType: 'bool', source: { type: 'memory' } })
const recipe = (id: string) => ({ id, name: id, fields: [{ id: 'f', tag: 't', label: 'F' }] })

/**
 * Strings go in raw, so a test can supply broken JSON or SQL; other values are stringified. The
 * cast checks nothing: the result can also be null or a number.
 */
const read = (files: Record<string, unknown>) => {
  const texts = Object.entries({ 'project.json': {}, ...files }).map(
    ([path, content]) => [path, typeof content === 'string' ? content : JSON.stringify(content)] as const,
  )
  return filesToProject(new Map(texts), new Map()) as Record<string, unknown>
}

test('a project read from its own files is the same project, in the same order', () => {
  // Pump2 and Pump1 tags are interleaved, so grouping them by file loses their order and only
  // `order.json` can restore it. It also brings back the empty `connections` and `databases`,
  // which leave no file.
  const whole = project({
    connections: [],
    tags: ['Pump2.Run', 'Pump1.Run', 'Pump2/Speed', 'Pump1[2]', 'Level'].map(tag),
    screens: ['b', 'a', 'C'].map(screen),
    roles: [{ id: 'r', name: 'R', permissions: ['view'] }],
    scripts: [{ id: 's', name: 'S', trigger: { type: 'startup' }, code: 'log(1)' }],
    databases: [],
    dbQueries: [{ id: 'q', name: 'Q', databaseId: 'd', sql: 'SELECT 1\n' }],
    assets: [
      { id: 'logo', name: 'Logo', mime: 'image/png', sha256: '0'.repeat(64), bytes: 2, data: 'aGk=' },
      { id: 'lost', name: 'Lost', mime: 'image/svg+xml', sha256: '0'.repeat(64), bytes: 2 },
    ],
  })
  const files = projectToFiles(whole)
  expect([...files.keys()]).toEqual([
    'project.json',
    'tags/Pump2.json',
    'tags/Pump1.json',
    'tags/Level.json',
    'screens/b.json',
    'screens/a.json',
    'screens/C.json',
    'alarms/classes.json',
    'security/roles.json',
    'scripts/s.json',
    'scripts/s.js',
    'db-queries/q.json',
    'db-queries/q.sql',
    'order.json',
  ])
  expect(files.get('project.json')).not.toContain('aGk=')
  expect(files.get('scripts/s.json')).not.toContain('log(1)')
  expect(files.get('scripts/s.js')).toBe('log(1)')
  expect(files.get('alarms/classes.json')).toBe('[]\n')

  const assetFiles = projectAssetFiles(whole)
  expect([...assetFiles]).toEqual([['assets/logo.png', new TextEncoder().encode('hi')]])
  expect(filesToProject(files, assetFiles)).toEqual(whole)
})

test('a tag belongs to the group that its name begins with', () => {
  // "[0]" begins with a separator, so its first piece is empty and the group falls back to "root".
  const groups = {
    'Pump1.Speed': 'Pump1',
    'Pump1/Run': 'Pump1',
    'Pump1[2]': 'Pump1',
    Speed: 'Speed',
    '[0]': 'root',
  }
  for (const [name, group] of Object.entries(groups)) expect(tagGroupOf(name)).toBe(group)
})

test('lists are in the order of order.json, and then of their paths', () => {
  const screens = Object.fromEntries(['a', 'B', 'c', 'd'].map((id) => [`screens/${id}.json`, { id }]))
  const idsWith = (order: unknown) =>
    (read({ ...screens, 'order.json': order }).screens as { id: string }[]).map(({ id }) => id).join('')
  expect(idsWith('')).toBe('Bacd')
  // "d" keeps its first position, 0, and "gone" matches nothing. "B" and "a" both get position 4,
  // the order's length, and the stable sort leaves them in path order.
  expect(idsWith({ screens: ['d', 'gone', 'c', 'd'] })).toBe('dcBa')
  // One key that is not a string discards the whole entry, so "d" does not move forward either.
  expect(idsWith({ screens: ['d', 1] })).toBe('Bacd')
  expect(idsWith([])).toBe('Bacd')
})

test('the folders say what lists a document has, whatever project.json holds', () => {
  // `q1.sql` alone makes `dbQueries` exist, but only `.json` files become items. `databases` has
  // neither files nor an order entry, so the value in `project.json` stays.
  const document = read({
    'project.json': { tags: [tag('old')], databases: [{ id: 'kept' }] },
    'db-queries/q1.sql': 'SELECT 1',
    'scripts/s.json': { id: 's' },
    'scripts/lost.js': 'x()',
    'order.json': { dbLoggers: [] },
  })
  expect(document).toMatchObject({
    tags: [],
    databases: [{ id: 'kept' }],
    dbQueries: [],
    dbLoggers: [],
    scripts: [{ id: 's', code: '' }],
  })
})

test('what is no record is left for the schema to refuse', () => {
  for (const text of ['null', '5', '[]']) expect(read({ 'project.json': text })).toEqual(JSON.parse(text))
  // Turning this asset id into a path would throw, so the asset must be validated first.
  const document = read({
    'project.json': { assets: [null, { id: { toString: 1 }, mime: 'image/png' }] },
    'tags/a.json': 'null',
    'tags/b.json': { folder: 'b' },
    'scripts/s.json': '5',
  })
  expect(document).toMatchObject({ tags: [null], scripts: [5], assets: [null, {}] })
})

test('a folder without a readable project file is no project', () => {
  expect(() => read({ 'project.json': '' })).toThrow('project.json missing')
  // Unlike a damaged `order.json`, a damaged item file stops the reading.
  expect(() => read({ 'screens/a.json': '{' })).toThrow(SyntaxError)
})

test('two items that would share a file are refused, on any file system', () => {
  expect(() => projectToFiles(project({ tags: [tag('pump.a'), tag('Pump.b')] }))).toThrow(
    'Project files collide on case-insensitive file systems: tags/Pump.json / tags/pump.json. Rename one of them.',
  )
  // Identical paths fail while being added, before letter case is compared.
  expect(() => projectToFiles(project({ recipeTypes: [recipe('r'), recipe('r')] }))).toThrow('recipes/r.json')
})
