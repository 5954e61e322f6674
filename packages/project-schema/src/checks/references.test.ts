/*
 * Checks that references are found in a project document, described with path, field and drop, and
 * reported when their target does not exist. The short documents go through Project.parse first,
 * because the collector walks sections that they leave out. Each reference is then flattened into
 * one line of text, so that a whole result is compared at once, order included. Two tests place
 * elements on a single screen, while the later ones share one larger project whose sections name
 * tags, screens, roles, areas and assets, some present and some missing.
 */
import { expect, test } from 'vitest'
import { Project } from '../records/project.ts'
import { elementImages } from './element-references.ts'
import { collectRefs, danglingRefs, refTargets } from './references.ts'
import type { Reference } from './referrer.ts'

/**
 * Parsing supplies the sections and defaults that a test does not state, such as the empty
 * component list that collectRefs iterates. The spread comes last, so a test can replace the id or
 * name given here.
 */
const read = (document: object) => Project.parse({ schemaVersion: '1.20.0', id: 'p', name: 'P', ...document })

/**
 * The position and size are fixed because no reference depends on them.
 */
const element = (id: string, type: string, more: object) => ({ id, type, x: 0, y: 0, w: 9, h: 9, ...more })

/** A reference as "kind target | path | field | drop"; the mode only where the field's whole value is not the name. */
function described({ kind, target, path, mode, field, drop }: Reference): string {
  // A manual drop has neither a key nor an index. For the other two the last step is joined to the
  // holder's path, so a splice at index 0 of "props.tags" reads "splice props.tags.0".
  const key = drop.type === 'deleteKey' ? drop.key : drop.type === 'splice' ? drop.index : undefined
  const removed = drop.type === 'manual' ? 'manual' : `${drop.type} ${[...drop.path, key].join('.')}`
  // An exact match is the common case and stays unmarked; a tag named in an expression reads "tag
  // A (expr)".
  const found = mode === 'exact' ? '' : ` (${mode})`
  return `${kind} ${target}${found} | ${path.join('.')} | ${field} | ${removed}`
}

/**
 * The element becomes the first one of the first screen, which is why the expected paths begin
 * with "screens.0.elements.0" and the places with "screen Main".
 */
const onScreen = (element: object) =>
  collectRefs(read({ screens: [{ id: 's', name: 'Main', elements: [element] }] }))

// The expected order is bindings, events, props and then the "${NAME}" templates of the whole
// element, even though the document states props first.
test('an element names tags, screens and variables in its bindings, actions and texts', () => {
  // The values cover the edge cases. The number 5 in tags names nothing, and neither does the prop
  // called constructor, a key that plain objects also inherit. In the expression, tag('B') is
  // found inside the arguments of tags.write, while tag('C") is passed over because its quotes do
  // not match. The press action's tag is "${X}", which counts as a variable and not as a tag.
  const button = element('b7', 'core.button', {
    name: 'Pump 1',
    props: { label: '${X} and ${X}', alarmScreenId: 'alarms', tags: ['T1', 5], constructor: 'x' },
    bindings: { value: { tag: 'Pump{index}.Run' }, on: { expr: "tags.write('A', tag('B')) + tag('C\")" } },
    events: {
      click: [
        { type: 'navigate', screenId: 'two' },
        { type: 'toggle', tag: 'T2' },
        { type: 'script', scriptId: 'run' },
      ],
      press: [{ type: 'toggle', tag: '${X}' }],
    },
  })
  // The label holds "${X}" twice and is expected to give two references, unlike tag calls, which
  // Referrer gathers once for each name in a text.
  const references = onScreen(button)
  const at = 'screens.0.elements.0'
  expect(references.map(described)).toEqual([
    `tag Pump{index}.Run | ${at}.bindings.value.tag | binding value | deleteKey ${at}.bindings.value`,
    `tag A (expr) | ${at}.bindings.on.expr | binding on (expression) | manual`,
    `tag B (expr) | ${at}.bindings.on.expr | binding on (expression) | manual`,
    `screen two | ${at}.events.click.0.screenId | click navigate | splice ${at}.events.click.0`,
    `tag T2 | ${at}.events.click.1.tag | click toggle | splice ${at}.events.click.1`,
    `script run | ${at}.events.click.2.scriptId | click script | splice ${at}.events.click.2`,
    `screen alarms | ${at}.props.alarmScreenId | prop alarmScreenId | deleteKey ${at}.props.alarmScreenId`,
    `tag T1 | ${at}.props.tags.0 | prop tags (trend pen) | splice ${at}.props.tags.0`,
    `variable X (var) | ${at}.props.label | text | manual`,
    `variable X (var) | ${at}.props.label | text | manual`,
    `variable X (var) | ${at}.events.press.0.tag | text | manual`,
  ])
  // "Pump{index}.Run" holds a template, so the reference is flagged as templated. For the plain
  // name A the property has to be absent, not merely false.
  expect(references[0]).toMatchObject({ where: 'screen Main › Pump 1 [b7] (core.button)', templated: true })
  expect(references[1]).not.toHaveProperty('templated')
})

// These widgets keep names in shapes of their own: plain strings, records, a comma-separated text
// and the overrides of an instance. Each shape needs its own drop, since removing a table row
// takes out the list entry while a faceplate parameter loses just its tag key.
test('widgets name items in lists of their own', () => {
  // A row's name comes before its tag: null falls back to T1, the text T2 wins over T1, and the
  // number 5 yields no reference at all, so nothing is expected for index 3.
  const tags = ['T0', { name: null, tag: 'T1' }, { name: 'T2', tag: 'T1' }, { name: 5, tag: 'T1' }]
  // In a menu written as text the screen stands after "=". An entry without "=" is itself the
  // screen, as Trends is, and the blank entry between two commas is skipped.
  const items = 'Home=main, Alarms=alarmScreen, , Trends'
  const children = [
    element('t', 'core.table', { props: { tags, setpoints: ['T3'] } }),
    element('s', 'core.svgSymbol', { props: { parts: [{ rotate: 'T4', fill: 'T5' }] } }),
    element('f', 'core.faceplate', { props: { params: [{ name: 'x', tag: 'T6' }, null] } }),
    element('n', 'core.navMenu', { props: { items: [{ screenId: 'two' }] } }),
    element('m', 'core.navMenu', { props: { items } }),
    element('c', 'core.component', {
      component: 'pump',
      overrides: { x: { bindings: { on: { tag: 'T7' } } } },
    }),
  ]
  // The group adds a level of children, so paths and places must both carry the nesting.
  const references = onScreen(element('box', 'core.group', { children }))
  const at = 'screens.0.elements.0.children'
  // Within the table, the plain strings T0 and T3 come before the rows that are records, although
  // T3 belongs to a later prop. For the symbol part, fill precedes rotate, the reverse of the
  // order in the document.
  expect(references.map(described)).toEqual([
    `tag T0 | ${at}.0.props.tags.0 | prop tags (table row) | splice ${at}.0.props.tags.0`,
    `tag T3 | ${at}.0.props.setpoints.0 | prop setpoints | splice ${at}.0.props.setpoints.0`,
    `tag T1 | ${at}.0.props.tags.1.tag | prop tags (table row) | splice ${at}.0.props.tags.1`,
    `tag T2 | ${at}.0.props.tags.2.name | prop tags (table row) | splice ${at}.0.props.tags.2`,
    `tag T5 | ${at}.1.props.parts.0.fill | symbol part fill | deleteKey ${at}.1.props.parts.0.fill`,
    `tag T4 | ${at}.1.props.parts.0.rotate | symbol part rotate | deleteKey ${at}.1.props.parts.0.rotate`,
    `tag T6 | ${at}.2.props.params.0.tag | faceplate param | deleteKey ${at}.2.props.params.0.tag`,
    `screen two | ${at}.3.props.items.0.screenId | navigation menu item | splice ${at}.3.props.items.0`,
    `screen main (navItems) | ${at}.4.props.items | navigation menu item | manual`,
    `screen alarmScreen (navItems) | ${at}.4.props.items | navigation menu item | manual`,
    `screen Trends (navItems) | ${at}.4.props.items | navigation menu item | manual`,
    `component pump | ${at}.5.component | instance | manual`,
    `tag T7 | ${at}.5.overrides.x.bindings.on.tag | override x binding on | deleteKey ${at}.5.overrides.x.bindings.on`,
  ])
  // An element without a name is shown by its id, so the place reads "box › t" with no brackets.
  expect(references[0]!.where).toBe('screen Main › box › t (core.table)')
})

/**
 * No asset called logo is declared in the project below, so each use of this paint is a reference
 * that leads nowhere.
 */
const image = { type: 'image', assetId: 'logo' }

/** A project with at least one reference from every kind of record. */
const project = read({
  screens: [
    {
      id: 'p',
      name: 'Pump',
      kind: 'popup',
      parentId: 's1',
      layoutId: 's2',
      area: 'north',
      fills: [image],
      popup: { title: 'Pump ${LINE}' },
      elements: [element('e', 'core.text', { text: { fill: image }, style: { fills: [image] } })],
    },
  ],
  tags: [
    {
      name: 'D',
      dataType: 'int16',
      source: { type: 'device', connectionId: 'plc', address: 'HR${N}' },
      area: 'north',
      alarms: [
        { id: 'a', type: 'HI', classId: 'high', message: 'm', suppressWhen: "tag('E')", area: 'south' },
      ],
    },
    { name: 'E', dataType: 'int16', source: { type: 'expression', expr: "tag('D') + ${N}" } },
  ],
  connections: [
    { id: 'plc', name: 'PLC', driver: 'modbus-tcp', params: { host: '${HOST}' }, vars: { port: 'PORT' } },
  ],
  scripts: [
    {
      id: 'x',
      name: 'X',
      trigger: { type: 'tagChange', tags: ['D'] },
      code: "tags.write( 'E', 1); tag('E')",
    },
  ],
  recipeTypes: [{ id: 'r', name: 'R', fields: [{ id: 'f', tag: 'D', label: 'D' }] }],
  dbQueries: [{ id: 'q', name: 'Q', databaseId: 'd', sql: 'x', params: [{ name: 'v', tag: 'D' }] }],
  dbLoggers: [
    {
      id: 'l',
      name: 'L',
      databaseId: 'd',
      table: 't',
      columns: [
        { column: 'ts', source: 'timestamp' },
        { column: 'v', source: 'value', tag: 'D' },
      ],
      mode: { type: 'onChange', tags: ['E'] },
    },
  ],
  reports: [{ id: 'o', name: 'O', blocks: [{ type: 'alarmSummary' }, { type: 'tagStats', tags: ['D'] }] }],
  roles: [{ id: 'operator', name: 'Operator', permissions: [], areas: ['*', 'north'] }],
  settings: {
    startScreen: 's3',
    login: { afterLogin: 's4' },
    display: { layoutId: 's5' },
    anonymousRole: 'guest',
    seedUsers: [{ username: 'ann', roles: ['admin', 'boss'] }],
  },
  styles: { paints: [{ name: 'brand', fills: [image] }] },
})

// Entries that name nothing still count in the indexes: the timestamp column, the alarmSummary
// block and the area "*" each hold index 0, so the references beside them are expected at index 1.
test('every section of the project names others, in the order of the sections', () => {
  // The place goes in front of each line because it changes with the section, and alarms and seed
  // users have places of their own. The block title "Process values" is not in the document, so
  // parsing must have supplied it. Images on elements are appended from elementImages, as
  // collectRefs gathers them after all else.
  expect(collectRefs(project).map((reference) => `${reference.where}: ${described(reference)}`)).toEqual([
    'popup Pump: screen s1 | screens.0.parentId | parent screen | deleteKey screens.0.parentId',
    'popup Pump: screen s2 | screens.0.layoutId | layout screen | deleteKey screens.0.layoutId',
    'popup Pump: area north | screens.0.area | screen area | deleteKey screens.0.area',
    'popup Pump: asset logo | screens.0.fills.0.assetId | image fill | splice screens.0.fills.0',
    'popup Pump: variable LINE (var) | screens.0.popup.title | popup title | manual',
    'tag D: connection plc | tags.0.source.connectionId | tag source | manual',
    'tag D: variable N (var) | tags.0.source.address | address | manual',
    'tag D: area north | tags.0.area | tag area | deleteKey tags.0.area',
    'alarm D#a: alarmClass high | tags.0.alarms.0.classId | alarm class | manual',
    'alarm D#a: tag E (expr) | tags.0.alarms.0.suppressWhen | alarm suppressWhen | manual',
    'alarm D#a: area south | tags.0.alarms.0.area | alarm area | deleteKey tags.0.alarms.0.area',
    'tag E: tag D (expr) | tags.1.source.expr | expression tag | manual',
    'tag E: variable N (var) | tags.1.source.expr | expression tag | manual',
    'connection PLC [plc]: variable PORT | connections.0.vars.port | setting port | deleteKey connections.0.vars.port',
    'connection PLC [plc]: variable HOST (var) | connections.0.params.host | setting | manual',
    'script X [x]: tag D | scripts.0.trigger.tags.0 | script trigger | splice scripts.0.trigger.tags.0',
    'script X [x]: tag E (code) | scripts.0.code | script code | manual',
    'recipe R [r]: tag D | recipeTypes.0.fields.0.tag | recipe field | splice recipeTypes.0.fields.0',
    'query Q [q]: tag D | dbQueries.0.params.0.tag | query parameter :v | manual',
    'logger L [l]: tag D | dbLoggers.0.columns.1.tag | logger column v (value) | manual',
    'logger L [l]: tag E | dbLoggers.0.mode.tags.0 | logger change tag | manual',
    'report O [o]: tag D | reports.0.blocks.1.tags.0 | report block Process values | splice reports.0.blocks.1.tags.0',
    'role Operator [operator]: area north | roles.0.areas.1 | role areas | splice roles.0.areas.1',
    'settings: screen s3 | settings.startScreen | start screen | deleteKey settings.startScreen',
    'settings: screen s4 | settings.login.afterLogin | login afterLogin | deleteKey settings.login.afterLogin',
    'settings: screen s5 | settings.display.layoutId | default layout screen | deleteKey settings.display.layoutId',
    'settings: role guest | settings.anonymousRole | anonymous role | deleteKey settings.anonymousRole',
    'user ann: role admin | settings.seedUsers.0.roles.0 | user role | splice settings.seedUsers.0.roles.0',
    'user ann: role boss | settings.seedUsers.0.roles.1 | user role | splice settings.seedUsers.0.roles.1',
    'style tokens: asset logo | styles.paints.0.fills.0.assetId | image fill | splice styles.paints.0.fills.0',
    ...elementImages(project).map((reference) => `${reference.where}: ${described(reference)}`),
  ])
  // Called without a list, elementImages returns the images of elements alone, without the fills
  // of the screen or the style paints. A paint inside a list is spliced out, whereas the single
  // text fill is removed by its key.
  const at = 'screens.0.elements.0'
  expect(elementImages(project).map(described)).toEqual([
    `asset logo | ${at}.style.fills.0.assetId | image fill | splice ${at}.style.fills.0`,
    `asset logo | ${at}.text.fill.assetId | image fill | deleteKey ${at}.text.fill`,
  ])
})

// The areas north and south and the role admin do not appear, since these are not looked up among
// the records. Tags D and E and the connection plc exist in the project.
test('only names that lead nowhere are dangling', () => {
  const dangling = danglingRefs(project)
  // Filtering a list gathered beforehand must give the same references, in the same order, as
  // filtering while gathering.
  expect(danglingRefs(project, collectRefs(project))).toEqual(dangling)
  // Several places name the same missing item, logo for instance, so the set reduces them to one
  // line each before sorting.
  const names = new Set(dangling.map(({ kind, target }) => `${kind} ${target}`))
  expect([...names].sort()).toEqual([
    'alarmClass high',
    'asset logo',
    'role boss',
    'role guest',
    'screen s1',
    'screen s2',
    'screen s3',
    'screen s4',
    'screen s5',
    'variable HOST',
    'variable LINE',
    'variable N',
    'variable PORT',
  ])
  // A nearly empty project checks that the defaults from parsing do not themselves count as
  // missing names.
  expect(danglingRefs(read({ screens: [{ id: 's', name: 'S', elements: [] }] }))).toEqual([])
  // The screen, tag D and the role all name north, yet it appears once. The "*" of the role is not
  // an area.
  expect(refTargets(project, 'area')).toEqual(new Set(['north', 'south']))
})
