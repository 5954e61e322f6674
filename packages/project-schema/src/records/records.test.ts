/*
 * Checks the record schemas of the project document by parsing small values and comparing either
 * the parsed result or the issues. The builders `project`, `element` and `tag` give minimal valid
 * records, and a test spreads in the one part it is about. The value then goes through `parse`
 * when defaults and kept keys matter, through `issues` when the path or message matters, or
 * through `reads` when a yes or no is enough. A large table covers accepted and refused values
 * schema by schema. The last two tests call the helpers `assetPath` and `momentaryParams` instead
 * of judging a schema.
 */
import { expect, test } from 'vitest'
import type * as z from 'zod'
import { Action, momentaryParams } from './actions.ts'
import { ChannelDriver, DriversSchema } from './animations.ts'
import { RecipeType, ScriptTrigger } from './automation.ts'
import { Connection, ModbusRtuParams, OpcUaParams } from './connections.ts'
import { Database, DbLogColumn, RecipeStore } from './databases.ts'
import { Component, Element } from './elements.ts'
import { ElementStyle, Paint } from './paint-and-text-style.ts'
import { Project, ProjectSettings } from './project.ts'
import { Screen } from './screens.ts'
import { RuntimePolicy, RuntimeSettings, SeedUser } from './station-settings.ts'
import { Asset, assetPath, StyleTokens } from './styles-and-assets.ts'
import { Binding, Tag } from './tags.ts'
import { TypeDef } from './type-definitions.ts'
import { id, ParamDef, stringId, tagName, tagRef } from './vocabulary.ts'

/** Each issue as "path: message". */
function issues(schema: z.ZodType, value: unknown): string[] {
  const result = schema.safeParse(value)
  // An accepted value gives an empty list. An issue at the root has an empty path, so its line
  // starts with ": ", which the grammar test relies on.
  return result.success ? [] : result.error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`)
}

const reads = (schema: z.ZodType, value: unknown) => schema.safeParse(value).success

/**
 * `content` is spread last in all three builders, so a test can replace a required field as well
 * as add one.
 */
const project = (content: object = {}) => ({ schemaVersion: '1.20.0', id: 'p', name: 'P', ...content })
const element = (content: object = {}) => ({
  id: 'e',
  type: 'core.text',
  x: -20,
  y: 0,
  w: 1,
  h: 1,
  ...content,
})
const tag = (content: object = {}) => ({
  name: 'T',
  dataType: 'bool',
  source: { type: 'memory' },
  ...content,
})

// `notes` is no key of the schema and is dropped, and the keys come back in the schema's order
// although the input has them reversed.
test('a bare project takes every default and keeps the listed keys alone, in order', () => {
  const read = Project.parse({ notes: 'x', name: 'P', id: 'p', schemaVersion: '1', settings: {} })
  // Absent settings and `{}` must read alike: `prefault` sends the empty object through the
  // settings schema, so the inner defaults are filled in.
  expect(read).toEqual(Project.parse({ schemaVersion: '1', id: 'p', name: 'P' }))
  expect(Object.keys(read).slice(0, 3)).toEqual(['schemaVersion', 'id', 'name'])
  // The strict comparison also fails on keys that hold undefined, so optional settings must be
  // missing altogether.
  expect(read.settings).toStrictEqual({
    theme: 'dark',
    locale: 'en',
    languages: [],
    historianSync: 'NORMAL',
    sessionTimeoutMin: 30,
    gridSize: 8,
    snapToGrid: false,
  })
  expect(read.styles).toStrictEqual({ colors: [], typography: {}, states: {} })
  // `assets` is optional without a default, so a document that lacks the list stays
  // distinguishable from one with an empty list.
  expect(read).not.toHaveProperty('assets')
})

test('a bare tag and a bare element take their defaults', () => {
  expect(Tag.parse(tag())).toStrictEqual({
    ...tag(),
    access: 'R',
    decimals: 1,
    deadband: 0,
    confirmWrite: false,
    historian: { enabled: false, deadband: 0, heartbeatMs: 60_000, retentionDays: 365 },
    alarms: [],
  })
  expect(Element.parse(element())).toStrictEqual({
    ...element(),
    rotation: 0,
    locked: false,
    hidden: false,
    props: {},
    bindings: {},
    animations: [],
    events: { click: [] },
  })
})

test('all issues of a document come together, each with its path', () => {
  // The alarm has no `classId`, so both plain copies fail on it, and the third fails because an
  // empty one is refused too. The id "a" that all three share raises no issue.
  const alarm = { id: 'a', type: 'HI', message: 'High' }
  const found = issues(
    Project,
    project({
      tags: [tag(), tag({ alarms: [alarm, alarm, { ...alarm, classId: '' }] })],
      screens: [{ id: 's', name: 'S', elements: [element({ children: [element({ w: 0.5, name: null })] })] }],
      settings: { runtime: { perOs: { linux: { deployWindow: '2:00-4:00' } } } },
      assets: [{ id: 'a', name: 'A', mime: 'image/png', bytes: 0, sha256: 'AB'.repeat(32) }],
    }),
  )
  // Issues follow the key order of the schemas, not of the input: settings come first although the
  // input has them after tags and screens, and `name` precedes `w`. The first tag is valid, so the
  // tag paths start at index 1.
  expect(found.map((issue) => issue.split(': ', 1)[0])).toEqual([
    'settings.runtime.perOs.linux.deployWindow',
    'tags.1.alarms.0.classId',
    'tags.1.alarms.1.classId',
    'tags.1.alarms.2.classId',
    'screens.0.elements.0.children.0.name',
    'screens.0.elements.0.children.0.w',
    'assets.0.sha256',
  ])
  expect(found[0]).toContain('Use HH:MM-HH:MM, e.g. 02:00-04:00')
  // "AB" repeated 32 times has the 64 characters of a SHA-256 digest, so it is the upper case that
  // is refused; the asset test below passes with "0a" repeated.
  expect(found.at(-1)).toBe('assets.0.sha256: sha256 hex')
})

test.each([
  [id, 'Pump_1.a-b', 'Pump 1', 'Use letters, digits, _ . -'],
  [tagName, 'Tank/Level[2]', '.Level', 'Tag names: letters, digits, _ . / - [ ]'],
  [tagName, '9', '{base}.Run', 'Tag names: letters, digits, _ . / - [ ]'],
  [tagRef, '${SITE}.Level', 'a b', 'Tag reference: a tag name, optionally with {param} or ${VARIABLE}'],
  [stringId, 'alarm.title-1', '1st', 'String ids: letters, digits, _ . - (not starting with a digit)'],
])('%# texts of a grammar', (schema, good, bad, message) => {
  expect(issues(schema, good)).toEqual([])
  expect(issues(schema, bad)).toEqual([`: ${message}`])
  // A line break at the end must not slip past the pattern.
  expect(issues(schema, `${good}\n`)).toHaveLength(1)
  // Exactly one issue is expected, so an empty text must not be reported once for its length and
  // again for its grammar.
  expect(issues(schema, '')).toHaveLength(1)
  // The letter "a" is legal in each of these grammars, so only the length of 241 can be the
  // reason.
  expect(issues(schema, 'a'.repeat(241))).toHaveLength(1)
})

test('a tag wins over an expression, unless it is no tag', () => {
  // The losing expression is removed from the result, so later code finds just one of the two.
  expect(Binding.parse({ tag: 'A', expr: '1' })).toEqual({ tag: 'A' })
  expect(Binding.parse({ tag: '', expr: '1' })).toEqual({ expr: '1' })
  // A malformed tag is reported as such, without a further issue about the expression that is not
  // there.
  expect(issues(Binding, { tag: 'a b' })).toEqual([
    'tag: Tag reference: a tag name, optionally with {param} or ${VARIABLE}',
  ])
})

test('numbers are finite, and whole numbers are exact', () => {
  // JSON has no word for infinity, but a number beyond the range of a double is parsed as
  // Infinity, so a document's text can bring one in.
  const infinite = JSON.parse('1e999')
  expect(reads(Element, element({ x: infinite }))).toBe(false)
  expect(reads(Tag, tag({ source: { type: 'memory', initial: infinite } }))).toBe(false)
  // 2 ** 53 is the first whole number past `Number.MAX_SAFE_INTEGER`, where neighbouring integers
  // can no longer be told apart; one less is still accepted.
  expect(reads(Tag, tag({ historian: { heartbeatMs: 2 ** 53 } }))).toBe(false)
  expect(reads(Tag, tag({ historian: { heartbeatMs: 2 ** 53 - 1 } }))).toBe(true)
  // Thirty days are longer than a timer can be, but that is no fault of the document.
  expect(reads(ScriptTrigger, { type: 'interval', ms: 2_592_000_000 })).toBe(true)
})

test('lengths count UTF-16 code units', () => {
  // The emoji takes two code units, so 32 of them make 64 and pass, while 33 make 66 and fail.
  // Counting characters would give 33, well below 64.
  const state = (label: string) => tag({ states: [{ value: 1, label }] })
  expect(reads(Tag, state('😀'.repeat(32)))).toBe(true)
  expect(reads(Tag, state('😀'.repeat(33)))).toBe(false)
  expect(issues(Tag, state(''))).toHaveLength(1)
})

test('values that may be anything may also be null or absent', () => {
  const rows = [{ match: null, value: null }, { min: 1 }, {}]
  const driver = { kind: 'list', input: { tag: 'A' }, rows }
  // The strict comparison shows that an absent `value` is not turned into a key holding undefined.
  expect(ChannelDriver.parse(driver)).toStrictEqual(driver)
  // The id contains a space, which the `id` grammar refuses, so animation ids are free text.
  const animations = [{ id: 'any text', kind: 'x', input: { expr: '1' }, states: [{}], ranges: [{}] }]
  expect(Element.parse(element({ animations, props: { a: null } }))).toMatchObject({
    animations,
    props: { a: null },
  })
})

test('names of object members are ordinary keys, and a prototype is never set', () => {
  // The object has to come from `JSON.parse`, which makes "__proto__" an ordinary own key; in an
  // object literal the same key would set the prototype.
  const text = '{"__proto__": {"hidden": true}, "constructor": {"hidden": true}, "toString": {}}'
  const { overrides } = Element.parse(element({ overrides: JSON.parse(text) }))
  // "__proto__" is left out of the result, while "constructor" and "toString" survive as own keys.
  expect(Object.keys(overrides!)).toEqual(['constructor', 'toString'])
  expect(Object.getPrototypeOf(overrides)).toBe(Object.prototype)
})

test('the fields of a data type nest', () => {
  // Only the innermost name is wrong, so the path in the issue proves that the check descends
  // through three levels. The inner fields also show that `kind` may be missing.
  const fields = [{ name: 'a', kind: 'struct', fields: [{ name: 'b', fields: [{ name: '1c' }] }] }]
  expect(issues(TypeDef, { id: 't', name: 'T', fields })).toEqual([
    'fields.0.fields.0.fields.0.name: Use letters, digits and _ (not starting with a digit)',
  ])
})

test('connections by driver', () => {
  const connection = { id: 'c', name: 'C', driver: 'modbus-tcp', params: { host: 'plc', password: 'x' } }
  // The params are read by the driver's own schema, which fills in its defaults and drops
  // `password`, a key it does not know.
  expect(Connection.parse(connection)).toStrictEqual({
    id: 'c',
    name: 'C',
    enabled: true,
    pollMs: 500,
    driver: 'modbus-tcp',
    params: {
      host: 'plc',
      port: 502,
      unitId: 1,
      timeoutMs: 2000,
      byteOrder: 'ABCD',
      maxRegistersPerRead: 100,
    },
  })
  // The serial driver has defaults of its own: half the timeout of modbus-tcp, and 60 registers
  // per read instead of 100.
  expect(ModbusRtuParams.parse({ path: 'COM1' })).toMatchObject({ timeoutMs: 1000, maxRegistersPerRead: 60 })
  // The scheme is compared with its case, so capitals are refused.
  expect(issues(OpcUaParams, { endpointUrl: 'OPC.TCP://a' })).toEqual([
    'endpointUrl: Must start with opc.tcp://',
  ])
  expect(reads(Connection, { ...connection, driver: 's7' })).toBe(false)
})

const sqlite = (file: string) => ({ id: 'd', name: 'D', kind: 'sqlite', params: { file } })
const store = (table: string, nameColumn = 'name') => ({ databaseId: 'd', table, nameColumn, columns: {} })
const recipeType = { id: 'r', name: 'R', fields: [{ id: 'f', tag: 'T', label: '' }] }
const screen = { id: 's', name: 'S' }
/**
 * The same stop is used twice in the accepted gradient, so two stops may share a position; the
 * refused one fails for having a single stop.
 */
const stop = { pos: 0, color: 'red' }

// Each row holds a title, a schema, the accepted values and the refused ones, often on both sides
// of a limit: 100 letters before ".db" pass and 101 fail, and 16 databases pass while 17 fail.
// Those 16 are identical, so the schema does not object to repeated ids. A maintenance window may
// run past midnight, as "22:00-02:00" does.
test.each<[string, z.ZodType, unknown[], unknown[]]>([
  [
    'SQLite files',
    Database,
    ['plant_1.sqlite3', 'a.b.db', `${'a'.repeat(100)}.db`].map(sqlite),
    ['../x.db', 'data/x.db', 'x..db', 'x.txt', '.db', 'x.DB', 'x.db\n', `${'a'.repeat(101)}.db`].map(sqlite),
  ],
  [
    'tables and columns',
    RecipeStore,
    [store('hist.values'), store('a', 'a'.repeat(63))],
    [store('a.b.c'), store('a.'), store('a"b'), store('a', 'a'.repeat(64)), store('a', '1a')],
  ],
  [
    'logged constants',
    DbLogColumn,
    [{ column: 'c', source: 'const', value: false }],
    [
      { column: 'c', source: 'const', value: 'a'.repeat(1025) },
      { column: 'c', source: 'const' },
    ],
  ],
  [
    'maintenance windows',
    RuntimePolicy,
    [{ deployWindow: '22:00-02:00' }, {}],
    [{ deployWindow: '24:00-01:00' }, { deployWindow: '02:00-04:60' }, { autoStart: { delaySec: 601 } }],
  ],
  ['notice corners', RuntimeSettings, [{ toastCorner: 'top-left', kiosk: {} }], [{ toastCorner: 'middle' }]],
  ['accounts', SeedUser, [{ username: 'ann' }], [{ username: 'ann', password: 'x' }, { username: '' }]],
  [
    'channel drivers',
    DriversSchema,
    [{}],
    [{ hover: { kind: 'always' } }, { blink: { kind: 'list', rows: [] } }],
  ],
  [
    'recipes',
    RecipeType,
    [{ ...recipeType, records: [{ name: 'Mild', values: { f: 1 } }] }],
    [
      { ...recipeType, fields: [] },
      { ...recipeType, records: [{ name: 'Mild', values: { f: '1' } }] },
    ],
  ],
  [
    'paints',
    Paint,
    [{ type: 'radial', stops: [stop, stop] }],
    [
      { type: 'linear', stops: [stop] },
      { type: 'image', assetId: 'a', scale: 0 },
    ],
  ],
  [
    'four sides',
    ElementStyle,
    [{ radius: 4 }, { radius: [1, 2, 3, 4] }],
    [
      { radius: [1, 2, 3] },
      { radius: [1, 2, 3, 4, 5] },
      { strokeWidth: -1 },
      { strokeDash: Array(9).fill(1) },
    ],
  ],
  [
    'screens',
    Screen,
    [{ ...screen, width: 16_384 }],
    [
      { ...screen, width: 15 },
      { ...screen, level: 5 },
      { ...screen, params: [{ name: '1' }] },
    ],
  ],
  [
    'settings',
    ProjectSettings,
    [{ sessionTimeoutMin: 1440, anonymousRole: 'none' }],
    [{ sessionTimeoutMin: 30.5 }, { languages: [''] }, { startScreen: null }, []],
  ],
  [
    'actions',
    Action,
    [{ type: 'momentary', tag: '{t}', pulseMs: 60_000 }],
    [{ type: 'momentary', tag: 'T', maxHoldMs: 99 }, { type: 'pulse', tag: 'T', ms: 49 }, { type: 'reboot' }],
  ],
  [
    'databases of a project',
    Project,
    [project({ databases: Array(16).fill(sqlite('a.db')) })],
    [project({ databases: Array(17).fill(sqlite('a.db')) })],
  ],
  ['text sizes', StyleTokens, [{ typography: { scale: 3 } }], [{ typography: { scale: 3.5 } }]],
  ['parameters', ParamDef, [{ name: '_x1', default: false }], [{ name: '1x' }, { name: 'a', default: null }]],
  [
    'components',
    Component,
    [{ id: 'c', name: 'C', width: 1, height: 1, variants: [{}] }],
    [{ id: 'c', name: 'C', width: 1, height: 1, variantAxes: [{ name: 'Size', values: [] }] }],
  ],
])('%s', (_name, schema, accepted, refused) => {
  // Comparing the list of issues, not a boolean, makes a failure print why a value was refused.
  for (const value of accepted) expect(issues(schema, value)).toEqual([])
  // The value is passed as the message, since an empty list of issues would not tell which value
  // of the row got through.
  for (const value of refused) expect(issues(schema, value), JSON.stringify(value)).not.toEqual([])
})

test('an asset is stored under its id and the extension of its type', () => {
  const asset = { id: 'logo', name: 'L', mime: 'image/jpeg', bytes: 0, sha256: '0a'.repeat(32) }
  // The extension follows from the MIME type, and "image/jpeg" gives "jpg", not the subtype as
  // written.
  expect(assetPath(Asset.parse(asset))).toBe('assets/logo.jpg')
})

test('a hold without settings ends with false, and a safe value of 0 or no text stays', () => {
  // `as const` keeps the type a literal; widened to string, it would not match the action's type.
  const hold = { type: 'momentary' as const, tag: 'Jog' }
  expect(momentaryParams(hold)).toEqual({ safeValue: false, pulseMs: 0, maxHoldMs: null })
  // 0 and the empty text are falsy, so the fallback to false must apply to an absent value only.
  expect(momentaryParams({ ...hold, safeValue: 0 }).safeValue).toBe(0)
  expect(momentaryParams({ ...hold, safeValue: '' }).safeValue).toBe('')
})
