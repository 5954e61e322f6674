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
