/*
 * Fixes the order and the reach of the three walks over a project's elements: the visit of all
 * elements, the search for used components and the collection of tags. The inputs are small parsed
 * projects, apart from one long chain of masters that is passed in raw.
 */
import { expect, test } from 'vitest'
import { Project } from '../records/project.ts'
import { allElements, componentsUsed, tagRefsOf } from './element-walk.ts'

const box = { x: 0, y: 0, w: 10, h: 10 }
const instance = (component: string) => ({ ...box, id: `of-${component}`, type: 'core.component', component })
const group = (id: string, children: object[]) => ({ ...box, id, type: 'core.group', children })
/**
 * Parsing fills in what the short literals omit, such as the events that tagRefsOf reads on an
 * element that has none.
 */
const readProject = (content: object) =>
  Project.parse({ schemaVersion: '1.20.0', id: 'p', name: 'P', ...content })

test('elements come screen by screen, then master by master, each before its children', () => {
  const project = readProject({
    screens: [{ id: 's', name: 'S', elements: [group('g', [instance('a')]), instance('b')] }],
    components: [{ id: 'a', name: 'A', width: 10, height: 10, elements: [group('inner', [])] }],
  })
  // The walk does not enter an instance: "inner" is seen once, with its master as owner, and not
  // below "of-a".
  const seen: string[] = []
  allElements(project, (element, owner) => seen.push(`${owner.id}:${element.id}`))
  expect(seen).toEqual(['s:g', 's:of-a', 's:of-b', 'a:inner'])
})

test('components used are found through masters, children and cycles, in order', () => {
  const master = (id: string, ...elements: object[]) => ({ id, name: id, width: 10, height: 10, elements })
  // Each master holds an instance of the next one, which is deep enough to overflow the call stack
  // if masters were followed by recursion.
  const chain = Array.from({ length: 20_000 }, (_, index) => master(`c${index}`, instance(`c${index + 1}`)))
  const project = readProject({
    screens: [{ id: 's', name: 'S', elements: [group('g', [instance('a')]), instance('constructor')] }],
    components: [master('a', instance('b'), instance('missing')), master('b', instance('a')), ...chain],
  })
  // The search goes into a master before it moves on, so "b" comes ahead of "missing". Ids without
  // a master are listed too, even "constructor", a name that plain objects inherit.
  expect([...componentsUsed(project, project.screens[0]!.elements)]).toEqual([
    'a',
    'b',
    'missing',
    'constructor',
  ])
  // Starting inside c0, the search finds c1 to c20000. The last of these has no master and still
  // counts.
  expect(componentsUsed(project, chain[0]!.elements as never).size).toBe(20_000)
})

test('tags are taken from bindings, expressions and the actions of every event', () => {
  const project = readProject({
    screens: [
      {
        id: 's',
        name: 'S',
        elements: [
          {
            ...group('g', [{ ...box, id: 'c', type: 'core.text', bindings: { value: { tag: 'Last' } } }]),
            bindings: { visible: { expr: `tag('A') && mytag( "B" ) && tag(C) && tag('') || tag('A')` } },
            events: {
              release: [{ type: 'write', tag: 'E', value: 1 }],
              click: [
                { type: 'navigate', screenId: 's' },
                { type: 'momentary', tag: 'D' },
              ],
            },
          },
        ],
      },
    ],
  })
  // The pattern has no word boundary, so mytag( "B" ) yields B, while the unquoted C and the empty
  // name yield nothing. D precedes E although release is written first, because events are read in
  // the order of EVENT_NAMES.
  expect(tagRefsOf(project.screens[0]!.elements)).toEqual(['A', 'B', 'A', 'D', 'E', 'Last'])
})
