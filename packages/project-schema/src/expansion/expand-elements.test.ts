/*
 * Checks how a screen's tree of elements and component instances is flattened into a list of
 * positioned records. One large case follows parameters, variants, overrides, layout and
 * visibility through two nested masters, and a small one covers a hugging frame. The remaining
 * cases feed in masters that are missing or contain themselves, or texts that multiply, and
 * require a bounded result with messages in place of what could not be expanded.
 */
import { expect, test } from 'vitest'
import type { Element } from '../records/elements.ts'
import { Project } from '../records/project.ts'
import { expandElements, type ResolveContext, resolveScreen } from './expand-elements.ts'

const box = { x: 0, y: 0, w: 100, h: 100 }
const toggle = (tag: string) => ({ click: [{ type: 'toggle', tag }] })

/**
 * Masters get a name and a size of 100 by 100 unless they bring their own, so an instance drawn at
 * 200 by 100 stretches its contents to twice their width.
 */
function projectWith(elements: object[], components: object[]) {
  return Project.parse({
    schemaVersion: '1.13.0',
    id: 'plant',
    name: 'Plant',
    screens: [{ id: 'main', name: 'Main', elements }],
    components: components.map((component) => ({ name: 'Master', width: 100, height: 100, ...component })),
  })
}

function expand(elements: object[], components: object[], context?: ResolveContext) {
  const project = projectWith(elements, components)
  return resolveScreen(project, project.screens[0]!, context)
}

/**
 * The parameter has no default, so the instance must supply the tag. The hidden "spare" must not
 * appear among the records.
 */
const valve = {
  id: 'valve',
  params: [{ name: 'tag', type: 'tag' }],
  elements: [
    { ...box, id: 'body', type: 'core.shape', bindings: { value: { tag: '{tag}.Open' } } },
    { ...box, id: 'spare', type: 'core.lamp', hidden: true },
  ],
}

/**
 * The second variant has no conditions and fits any choice, but it stands after a more specific
 * one. This shows whether the winner is decided by how specific a variant is or by its place in
 * the list.
 */
const pump = {
  id: 'pump',
  params: [{ name: 'index', type: 'number', default: 1 }],
  variantAxes: [
    { name: 'State', values: ['Running', 'Stopped'] },
    { name: 'Size', values: ['S', 'L'] },
  ],
  variants: [
    { values: { State: 'Running', Size: 'L' }, overrides: { label: { props: { tone: 'large' } } } },
    { values: {}, overrides: { label: { props: { tone: 'base', unit: 'rpm' } } } },
    { values: { State: 'Stopped' }, overrides: { label: { props: { tone: 'stopped' } } } },
  ],
  elements: [
    {
      ...box,
      id: 'panel',
      type: 'core.frame',
      layout: { mode: 'column', gap: 10, padding: 5, align: 'stretch' },
      bindings: { visible: { tag: 'P{index}.Shown' } },
      children: [
        {
          ...box,
          id: 'label',
          type: 'core.text',
          h: 20,
          props: { text: '${SITE} {index}', index: '{index}' },
        },
        {
          ...box,
          id: 'note',
          type: 'core.text',
          h: 20,
          sizing: { h: 'hug' },
          props: { text: 'No. {index}' },
        },
        {
          ...box,
          id: 'inlet',
          type: 'core.component',
          h: 50,
          component: 'valve',
          params: { tag: 'V{index}' },
        },
      ],
    },
    { ...box, id: 'lamp', type: 'core.lamp', hidden: true, x: 10, w: 21 },
  ],
}

test('nested components, variants, overrides, layouts and templates make one flat list', () => {
  const measured: string[] = []
  // The instance "p1" names no State, so the first value, Running, has to be assumed for the
  // "large" variant to match. The hidden instance "gone" has a click event, yet it must leave
  // neither contents nor a hit area.
  const records = expand(
    [
      { ...box, id: 'title', type: 'core.text', props: { text: '${SITE}' } },
      {
        ...box,
        id: 'area',
        type: 'core.group',
        x: 1000,
        children: [
          {
            id: 'p1',
            type: 'core.component',
            component: 'pump',
            ...{ x: 10, y: 20, w: 200, h: 100 },
            params: { index: '{i}' },
            variant: { Size: 'L' },
            overrides: { lamp: { hidden: false }, label: { props: { unit: 'bar' } } },
            bindings: { visible: { expr: '{i} > 0' }, blink: { tag: 'Alarm' } },
            animations: [{ id: 'hide', kind: 'visibility', input: { tag: 'On' } }],
            events: toggle('P{index}.{i}'),
          },
        ],
      },
      { ...box, id: 'gone', type: 'core.component', component: 'pump', hidden: true, events: toggle('A') },
    ],
    [pump, valve],
    {
      vars: { SITE: 'North' },
      params: { i: '3' },
      // The height of 0 must have no effect: "note" hugs its text horizontally, so it takes the
      // width 33 and keeps its own height of 20.
      measureText: (line) => {
        measured.push(line)
        return { w: 33, h: 0 }
      },
    },
  )

  // The panel starts at 1000 + 10 = 1010. With padding 5 and gap 10, its rows begin at 20 + 5 =
  // 25, 25 + 20 + 10 = 55 and 55 + 20 + 10 = 85, and stretching makes them 200 - 10 = 190 wide.
  // The lamp lies outside the layout and is scaled by two: x is 1010 + 20 = 1030 and the width is
  // 42.
  expect(
    records.map(({ id, type, x, y, w, h, depth, parent }) => [id, type, x, y, w, h, depth, parent]),
  ).toEqual([
    ['title', 'core.text', 0, 0, 100, 100, 0, undefined],
    ['area', 'core.group', 1000, 0, 100, 100, 0, undefined],
    ['area/p1/panel', 'core.frame', 1010, 20, 200, 100, 1, 'area'],
    ['area/p1/panel/label', 'core.text', 1015, 25, 190, 20, 1, 'area/p1/panel'],
    ['area/p1/panel/note', 'core.text', 1015, 55, 33, 20, 1, 'area/p1/panel'],
    ['area/p1/panel/inlet/body', 'core.shape', 1015, 85, 190, 50, 2, 'area/p1/panel'],
    ['area/p1/lamp', 'core.lamp', 1030, 20, 42, 100, 1, 'area'],
    ['area/p1#hit', 'core.hotspot', 1010, 20, 200, 100, 0, undefined],
  ])
  expect(records.every(({ id, root }) => root === id.split(/[/#]/)[0])).toBe(true)
  // Only the hugging text is measured, and only after its placeholder has been filled in.
  expect(measured).toEqual(['No. 3'])

  const record = (id: string) => records.find((candidate) => candidate.id === id)
  expect(record('title')?.props.text).toBe('North')
  // A property that consists of a placeholder alone takes the parameter's type, so index is the
  // number 3 and not a string. The tone comes from the specific variant, and the unit from the
  // instance, whose override beats the "rpm" of the variant.
  expect(record('area/p1/panel/label')?.props).toEqual({
    text: 'North 3',
    index: 3,
    tone: 'large',
    unit: 'bar',
  })
  // The tag passes through two masters: {i} gives index 3, V{index} gives V3, and {tag}.Open gives
  // V3.Open. The conditions of the instance and of the panel around the element add up, the outer
  // one first.
  expect(record('area/p1/panel/inlet/body')).toMatchObject({
    bindings: { value: { tag: 'V3.Open' } },
    when: [{ expr: '3 > 0' }, { tag: 'P3.Shown' }],
  })
  const hide = { id: 'hide', kind: 'visibility', input: { tag: 'On' } }
  const blink = { id: 'legacy-blink', kind: 'blink', input: { tag: 'Alarm' } }
  // The blink binding arrives as an animation ahead of the instance's own. The lamp receives both
  // because it stands at the top of the master, whereas the label inside the panel receives none.
  expect(record('area/p1/lamp')?.inherited).toEqual([blink, hide])
  expect(record('area/p1/panel/label')).not.toHaveProperty('inherited')
  // The click area carries the instance's events and visibility but not its blinking. Its event
  // tag mixes both scopes: {index} is the instance's own parameter and {i} comes from outside.
  expect(record('area/p1#hit')).toMatchObject({
    hotspot: true,
    inherited: [hide],
    when: [{ expr: '3 > 0' }],
    events: toggle('P3.3'),
    bindings: {},
    animations: [],
  })
})

test('a frame that hugs takes the size of its laid-out children', () => {
  const frame = {
    ...box,
    id: 'f',
    type: 'core.frame',
    layout: { wrap: true, gap: 10 },
    sizing: { v: 'hug' },
    children: ['a', 'b', 'c'].map((id) => ({ id, type: 'core.lamp', x: 0, y: 0, w: 45, h: 30 })),
  }
  // Two lamps fill the width exactly, 45 + 10 + 45 = 100, so the third wraps to y = 30 + 10 = 40.
  // The frame's height becomes 30 + 10 + 30 = 70 instead of 100.
  expect(expand([frame], []).map(({ x, y, h }) => [x, y, h])).toEqual([
    [0, 0, 70],
    [0, 0, 30],
    [55, 0, 30],
    [0, 40, 30],
  ])
})

const instanceOf = (component: string, id = 'next') => ({ ...box, id, type: 'core.component', component })

test('an instance that cannot be expanded leaves a message in its place', () => {
  const records = expand(
    [instanceOf('own'), instanceOf('lost'), { ...box, id: 'none', type: 'core.component' }],
    [{ id: 'own', elements: [instanceOf('own')] }],
  )
  // The first instance expands at depths 0 to 5, and the message takes the place of the seventh,
  // at depth 6.
  expect(records.map(({ id, type, depth, props }) => [id, type, depth, props])).toEqual([
    [Array(7).fill('next').join('/'), 'core.missing', 6, { text: 'Component nesting too deep' }],
    ['next', 'core.missing', 0, { text: 'Missing component "lost"' }],
    ['none', 'core.missing', 0, { text: 'Missing component ""' }],
  ])
})

test('a master that holds itself many times ends at a bounded list, the same one in every process', () => {
  // The nesting limit alone would still allow 30 to the power of 7, about 22 billion, records, so
  // the total needs a bound of its own.
  const copies = Array.from({ length: 30 }, (_, index) => instanceOf('own', `c${index}`))
  const project = projectWith([], [{ id: 'own', elements: copies }])
  const elements: Element[] = project.components[0]!.elements
  const records = expandElements(project, elements)
  expect(records.length).toBeGreaterThan(25_000)
  expect(records.length).toBeLessThan(60_000)
  // Once the bound is reached, the remaining copies each leave a message where they stand, up to
  // the last one at the top level.
  expect(records.at(-1)).toMatchObject({ id: 'c29', props: { text: 'Components draw too much' } })
  const measured = expandElements(project, elements, {
    measureText: () => ({ w: 1, h: 1 }),
    params: { a: 1 },
  })
  // Neither text measuring nor parameters may shift the point where the expansion stops.
  expect(measured.map(({ id }) => id)).toEqual(records.map(({ id }) => id))
})

test('texts that a master multiplies at every level of itself stop growing', () => {
  // Each level makes the text 300 times longer: 4 characters become 1,200, then 360,000, then 108
  // million.
  const many = '{a}'.repeat(300)
  const master = {
    id: 'own',
    params: [{ name: 'a', default: 'text' }],
    elements: [
      { ...instanceOf('own'), params: { a: many } },
      { ...box, id: 'label', type: 'core.text', bindings: { value: { expr: `'${many}'` } } },
    ],
  }
  const records = expand([instanceOf('own')], [master])
  // Six labels and the message about nesting remain, so the limit on text shortens the output
  // without removing records.
  expect(records).toHaveLength(7)
  expect(JSON.stringify(records).length).toBeLessThan(10_000_000)
})

test('one long input does not fill the memory through all the texts that show it', () => {
  const labels = Array.from({ length: 1000 }, (_, index) => ({
    ...box,
    id: `l${index}`,
    type: 'core.text',
    props: { text: 'Pump {a}' },
  }))
  // Filling every label would take 1,000 times 90,005 characters, about 90 million. The total has
  // to stop near 10 million, and the lower bound below makes sure that texts are not given up much
  // earlier.
  const master = { id: 'own', params: [{ name: 'a', default: 'x'.repeat(90_000) }], elements: labels }
  const length = expand([instanceOf('own')], [master]).reduce(
    (sum, { props }) => sum + String(props.text).length,
    0,
  )
  expect(length).toBeGreaterThan(9_000_000)
  expect(length).toBeLessThan(11_000_000)
})
