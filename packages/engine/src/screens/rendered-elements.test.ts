import { expect, test } from 'vitest'
import { element, screen, testProject, testTag } from '../../test-support/test-project.ts'
import { RenderedElements } from './rendered-elements.ts'

const project = testProject({
  variables: [{ name: 'LINE', type: 'string', default: 'North' }],
  components: [
    {
      id: 'pump',
      name: 'Pump',
      width: 10,
      height: 10,
      elements: [element('start', 'core.button', { bindings: { value: { tag: '${LINE}.Run' } } })],
    },
  ],
  screens: [
    screen(
      'main',
      [
        element('p1', 'core.component', { component: 'pump', events: { click: [{ type: 'login' }] } }),
        element('narrow', 'core.button', { hidden: true }),
        element('gone', 'core.button', { hidden: true }),
        element('rows', 'core.table', { props: { rowSource: 'pattern', patterns: ['North.*'] } }),
      ],
      {
        layouts: [
          {
            id: 'phone',
            name: 'Phone',
            width: 50,
            height: 100,
            frames: { narrow: { x: 0, y: 0, w: 5, h: 5, hidden: false } },
          },
        ],
      },
    ),
  ],
})

test('finds elements as any layout of the screen draws them', () => {
  const tags = ['North.Run', 'South.Run'].map((name) => testTag(name))
  const state = { project, site: { values: {}, issues: [] } }
  const screens = new RenderedElements({ state, tags: { list: () => tags }, log: { log: () => {} } })

  expect([...screens.resolvedScreen('main')!.keys()]).toEqual(['p1/start', 'p1#hit', 'narrow', 'rows'])
  expect(screens.resolvedElement('main', 'p1/start')?.bindings).toEqual({ value: { tag: 'North.Run' } })
  expect([...screens.tableRowsOf(screens.resolvedElement('main', 'rows')!)]).toEqual(['North.Run'])
  expect(screens.resolvedScreen('constructor')).toBeUndefined()

  state.site.values = { LINE: 'South' }
  screens.clear()
  expect(screens.resolvedElement('main', 'p1/start')?.bindings).toEqual({ value: { tag: 'South.Run' } })
})

test('of screens that draw very much only some are remembered', () => {
  const master = Array.from({ length: 500 }, (_, index) => element(`e${index}`, 'core.rect'))
  const instances = Array.from({ length: 100 }, (_, index) =>
    element(`i${index}`, 'core.component', { component: 'large' }),
  )
  const ids = ['a', 'b', 'c', 'd', 'e']
  const large = testProject({
    components: [{ id: 'large', name: 'Large', width: 10, height: 10, elements: master }],
    screens: ids.map((id) => screen(id, instances)),
  })
  const state = { project: large, site: { values: {}, issues: [] } }
  const screens = new RenderedElements({ state, tags: { list: () => [] }, log: { log: () => {} } })
  const drawn = ids.map((id) => screens.resolvedScreen(id))
  expect(drawn.map((elements) => elements?.size)).toEqual(ids.map(() => 50_000))
  expect(screens.resolvedScreen('e')).toBe(drawn[4])
  expect(screens.resolvedScreen('a')).not.toBe(drawn[0])
})
