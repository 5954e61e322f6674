/*
 * Feeds raw documents to parseProject and compares the project and the problems that come back,
 * including their wording and order. Small builders make the documents, and single tests spread
 * them and replace sections. The larger cases probe the bounds on nesting, drawn content,
 * filled-in text and the number of problems. The last test damages whole projects with a seeded
 * random source, so that a failing round can be repeated.
 */
import { seededRandom } from '@zelmora/basics/test-support'
import { expect, test } from 'vitest'
import { oldProject } from '../../test-support/old-project.ts'
import { hasDuplicates } from './duplicate-element-ids.ts'
import { parseProject } from './parse-project.ts'

/**
 * Without children the key is left out altogether, and "h" ends the element's JSON. The nesting
 * test relies on that.
 */
const element = (id: string, children?: object[]) => ({
  id,
  type: 'core.group',
  x: 0,
  y: 0,
  w: 9,
  h: 9,
  ...(children && { children }),
})
/**
 * The one role keeps the warning about missing roles out of the expected problems.
 */
const document = (...elements: object[]) => ({
  schemaVersion: '1.20.0',
  id: 'p',
  name: 'P',
  roles: [{ id: 'operator', name: 'Operator', permissions: [] }],
  screens: [{ id: 's', name: 'Main', elements }],
})

test('a document that cannot be read gives only the reasons', () => {
  const refused = (path: string, message: string) => ({ problems: [{ severity: 'error', path, message }] })
  expect(parseProject(null)).toEqual(refused('schemaVersion', 'Project file is not a JSON object'))
  // An array passes as an object, so it fails one step later than null, at the missing version.
  expect(parseProject([])).toEqual(refused('schemaVersion', 'Missing schemaVersion'))
  // The runtime demand would be a problem of its own in a readable document. Here the bad id, with
  // its space, ends the reading before that.
  const broken = { ...document(element('a'), { ...element('a'), id: 'a b' }), minRuntime: '9.0.0' }
  expect(parseProject(broken)).toEqual(refused('screens.0.elements.1.id', 'Use letters, digits, _ . -'))
})

test('problems come in the order repairs, checks, runtime', () => {
  // One fault for each stage: a repeated id, no roles, and a runtime newer than 1.1.0.
  const { project, problems } = parseProject({
    ...document(element('a'), element('a')),
    roles: [],
    minRuntime: '1.2.0-beta',
  })
  expect(project?.screens[0]?.elements.map(({ id }) => id)).toEqual(['a', 'a-2'])
  expect(problems).toEqual([
    {
      severity: 'warning',
      path: 'screens.0.elements.1',
      message: 'Repaired duplicate element id "a" on screen Main: the copy is now "a-2"',
    },
    {
      severity: 'warning',
      path: 'roles',
      message: 'No roles defined; only the built-in admin role will exist',
    },
    {
      severity: 'error',
      path: 'minRuntime',
      message: 'Project needs Runtime ≥ 1.2.0-beta (this Runtime is 1.1.0); update the Runtime first',
    },
  ])
})

test('problems have the names that the station shows', () => {
  const named = { id: 'n', name: 'string:silos' }
  // The lamp shares the id "a" with the element after it. It comes first and keeps the id, so the
  // unknown tag is reported under "a".
  const lamp = { ...element('a'), bindings: { value: { tag: 'Gone' } } }
  const { project, problems } = parseProject({
    ...document(),
    settings: { languages: ['en', 'es'], locale: 'es' },
    strings: [{ id: 'silos', values: { en: 'Silos', es: 'Depósitos' } }],
    screens: [{ ...named, elements: [lamp, element('a')] }],
    recipeTypes: [{ ...named, fields: [{ id: 'f', tag: 'Gone', label: 'F' }] }],
    reports: [{ ...named, blocks: [{ type: 'tagStats', tags: ['Gone'] }] }],
  })
  expect(problems.map(({ message }) => message)).toEqual([
    'Repaired duplicate element id "a" on screen Depósitos: the copy is now "a-2"',
    'Depósitos/a: unknown tag "Gone"',
    'Recipe Depósitos: Field “F”: unknown tag Gone',
    'Report Depósitos: Block 1: unknown tag Gone',
  ])
  // Only the messages resolve the name; the project keeps the reference to the string.
  expect(project?.screens[0]?.name).toBe('string:silos')
})

/**
 * The repair cuts this to 120 characters before it adds "-2", which gives 122 and stays within the
 * bound of 128.
 */
const LONG_ID = 'x'.repeat(128)

// Expected repairs are written as path and new id. In the first case "a-2" is in use further on in
// the document, so the copy becomes "a-3". Parents are visited before their children and therefore
// keep the id.
test.each<[string, object[], string[]]>([
  ['a later id that looks repaired stays', [element('a'), element('a-2'), element('a')], ['2 a-3']],
  [
    'a child gives way to its parent',
    [element('a', [element('a', [element('a')])])],
    ['0.children.0 a-2', '0.children.0.children.0 a-3'],
  ],
  ['the longest id stays an id', [element(LONG_ID), element(LONG_ID)], [`1 ${'x'.repeat(120)}-2`]],
  [
    'siblings and cousins',
    [element('b', [element('a')]), element('c', [element('a')])],
    ['1.children.0 a-2'],
  ],
])('duplicate ids: %s', (_, elements, repairs) => {
  const { problems } = parseProject(document(...elements))
  const shown = problems.map(({ path, message }) => {
    // Takes the place within the screen from the path and the new id from the end of the message.
    return `${path.replace('screens.0.elements.', '')} ${/now "(.*)"$/.exec(message)?.[1]}`
  })
  expect(shown).toEqual(repairs)
})

/** Elements inside each other: the innermost lies `levels` elements deep, each of them two JSON levels. */
function nested(levels: number): object {
  let innermost = element('leaf')
  for (let level = 1; level < levels; level += 1) innermost = element(`e${level}`, [innermost])
  return innermost
}

test('a document nested without end is refused, one at the bound is read and checked', () => {
  // Each master holds the next one at its deepest place, so that drawing the screen adds up all their depths.
  const components = [0, 1, 2, 3, 4, 5, 6].map((index) => {
    // Only the innermost element closes right after "h", since the others go on with their
    // children. So this turns just that one into an instance of the next master; the last refers
    // to c7, which does not exist.
    const master = JSON.stringify(nested(120)).replace(
      '"type":"core.group","x":0,"y":0,"w":9,"h":9}',
      `"type":"core.component","component":"c${index + 1}","x":0,"y":0,"w":9,"h":9}`,
    )
    return { id: `c${index}`, name: 'C', width: 9, height: 9, elements: [JSON.parse(master)] }
  })
  const instance = { ...element('i'), type: 'core.component', component: 'c0' }
  // An element k deep sits at JSON level 3 + 2k, counting document, screens, screen and elements:
  // 120 gives 243, within the bound of 256, while the 130 below gives 263.
  const deep = parseProject({ ...document(nested(120), instance), components })
  // The text before the first colon names the element, which does not matter here.
  expect(deep.problems.map(({ message }) => message.split(': ')[1])).toContain('Component nesting too deep')

  const tooDeep = { severity: 'error', path: '', message: 'The document is nested more than 256 levels deep' }
  expect(parseProject(document(nested(130)))).toEqual({ problems: [tooDeep] })
  // The depth has to be found without running out of stack, as an overflow would throw instead of
  // giving a problem.
  expect(parseProject(JSON.parse('['.repeat(100_000) + ']'.repeat(100_000)))).toEqual({ problems: [tooDeep] })
})

test('more faults than the validator can hand over are one problem', () => {
  // Every null is a fault of its own, so the list would have at least 300,000 entries.
  const { project, problems } = parseProject({
    ...document(),
    components: [{ elements: Array(300_000).fill(null) }],
  })
  expect(project).toBeUndefined()
  expect(problems).toEqual([
    { severity: 'error', path: '', message: 'The document has too many faults to list them' },
  ])
})

const master = (id: string, elements: object[]) => ({ id, name: id, width: 9, height: 9, elements })
/**
 * The instances have the ids i0, i1 and so on, which lets the tests tell from a message how far
 * drawing got.
 */
const instances = (count: number, component: string) =>
  Array.from({ length: count }, (_, index) => ({
    ...element(`i${index}`),
    type: 'core.component',
    component,
  }))
const errorsOf = (raw: unknown) =>
  parseProject(raw)
    .problems.filter(({ severity }) => severity === 'error')
    .map(({ message }) => message)

test('a screen that draws more than a station can hold is an error', () => {
  // One text with 12,000 properties, drawn 12,000 times, would come to 144 million properties,
  // although the document itself is small. The last instance must carry the error.
  const props = Object.fromEntries(Array.from({ length: 12_000 }, (_, index) => [`p${index}`, 'text']))
  const text = { ...element('text'), type: 'core.text', props }
  const drawn = { ...document(...instances(12_000, 'wide')), components: [master('wide', [text])] }
  expect(errorsOf(drawn)).toContain('Main/i11999: Components draw too much')

  // Four levels of 100 instances multiply to 100 million texts: the screen draws c0, and each
  // master draws the next down to c3.
  const nested = [0, 1, 2].map((index) => master(`c${index}`, instances(100, `c${index + 1}`)))
  const multiplied = { ...document(...instances(100, 'c0')), components: [...nested, master('c3', [text])] }
  expect(errorsOf(multiplied)).toContain('Main/i99: Components draw too much')

  const labels = [1, 2, 3, 4, 5].map((id) => ({
    ...element(`l${id}`),
    type: 'core.text',
    props: { text: 'P {a}' },
  }))
  // Five labels in 100 instances, each filled with 90,000 characters, ask for 45 million. The
  // error must stand alone, since nothing is checked after the budget is spent.
  const long = { ...master('long', labels), params: [{ name: 'a', default: 'x'.repeat(90_000) }] }
  const filled = { ...document(...instances(100, 'long')), components: [long] }
  expect(errorsOf(filled)).toEqual(['Main: templates fill in too much text'])
})

test('the last screen of a large project is checked like the first', () => {
  // The first 199 screens draw 20 rows of 100 cells each, close to 400,000 cells in all. What they
  // use must not keep the last screen from being checked.
  const screens = Array.from({ length: 200 }, (_, index) => ({
    id: `s${index}`,
    name: `S${index}`,
    elements: instances(1, index < 199 ? 'rows' : 'gone'),
  }))
  const cells = Array.from({ length: 100 }, (_, index) => element(`e${index}`))
  const components = [master('rows', instances(20, 'row')), master('row', cells)]
  expect(errorsOf({ ...document(), screens, components })).toContain('S199: uses missing component "gone"')
})

test('countless problems are one', () => {
  // Each problem quotes the name of its script.
  const trigger = { type: 'startup' }
  // A problem for each of the 1,000 calls would repeat the long name up to 100 million characters
  // in total.
  const scripts = [{ id: 's', name: 'x'.repeat(100_000), trigger, code: 'tag("gone");'.repeat(1000) }]
  const quoted = parseProject({ ...document(), scripts }).problems
  expect(quoted.reduce((length, { message }) => length + message.length, 0)).toBeLessThan(6_000_000)
  // The closing entry tells the reader that the list was cut off.
  expect(quoted.at(-1)?.message).toBe('The document has too many faults to list them')
})

/** Values that a damaged or hostile document may hold anywhere. */
const ODD_VALUES = [
  undefined,
  null,
  true,
  -1,
  1e300,
  Number.POSITIVE_INFINITY,
  '',
  'constructor',
  '${constructor}{toString}',
  'token:toString',
  "tag('__proto__')",
  [],
  [null],
  {},
  { toString: 1, valueOf: 1 },
  JSON.parse('{"__proto__": {"id": "x"}}'),
]

/** Sections that the old project does not have yet. */
const LATER_SECTIONS = {
  scripts: [
    { id: 'x', name: 'X', trigger: { type: 'tagChange', tags: ['Pump1.Run'] }, code: "tag('Tank.Level')" },
  ],
  variables: [{ name: 'LINE', type: 'number', default: 5, min: 1 }],
  databases: [{ id: 'd', name: 'D', kind: 'sqlite', params: { file: 'a.db' }, vars: { file: 'LINE' } }],
  dbQueries: [
    { id: 'q', name: 'Q', databaseId: 'd', sql: 'SELECT :v', params: [{ name: 'v', tag: 'Pump1.Run' }] },
  ],
  typeDefs: [{ id: 't', name: 'T', fields: [{ name: 'a', kind: 'struct', fields: [{ name: 'b' }] }] }],
  strings: [{ id: 'hello', values: { en: 'Hello' } }],
}

test('no damaged document of any schema makes reading throw', () => {
  const random = seededRandom(20)
  // Reading the old project brings it to the current schema. The added sections let the damage
  // reach the checks on scripts, databases and the like as well.
  const current = { ...parseProject(oldProject()).project, ...LATER_SECTIONS }
  const texts = [oldProject(), current].map((project) => JSON.stringify(project))
  let readable = 0
  for (let round = 0; round < 300; round += 1) {
    // Parsing anew in every round keeps the damage of one round out of the next. Even rounds use
    // the old schema, odd ones the current.
    const damaged = JSON.parse(texts[round % 2]!)
    const places: [holder: Record<string, unknown>, key: string][] = []
    const findPlaces = (value: unknown) => {
      if (typeof value !== 'object' || value === null) return
      for (const [key, inner] of Object.entries(value)) {
        // Array entries count as places too, with their index as the key.
        places.push([value as Record<string, unknown>, key])
        findPlaces(inner)
      }
    }
    findPlaces(damaged)
    // The loop also runs for 0, so each document is damaged at least once.
    for (let damage = random(3); damage >= 0; damage -= 1) {
      const [holder, key] = places[random(places.length)]!
      // Most damage only puts in the value of another record's same member: it passes the schema, and reaches the
      // checks.
      const sameKey = places.filter(([, otherKey]) => otherKey === key)
      const [otherHolder] = sameKey[random(sameKey.length)]!
      // A value of the same key is put in unless the draw is 0; then an odd value is used. The
      // clone keeps two places from sharing one object, where later damage would hit both.
      holder[key] = random(4) ? structuredClone(otherHolder[key]) : ODD_VALUES[random(ODD_VALUES.length)]
    }
    const { project, problems } = parseProject(damaged)
    if (project) readable += 1
    else expect(problems).not.toEqual([])
    // Repairs must also hold for damaged documents: a project that is returned has no repeated id
    // within a screen.
    expect(project?.screens.some(({ elements }) => hasDuplicates(elements)) ?? false).toBe(false)
  }
  // Guards the test itself: if nearly every document were refused by the schema, the checks behind
  // it would hardly run.
  expect(readable).toBeGreaterThan(100)
})
