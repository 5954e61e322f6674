/*
 * Checks the counts of token references in a small project, and which of the counted tokens the
 * project lacks.
 */
import { expect, test } from 'vitest'
import { Project } from '../records/project.ts'
import { tokenUsage, unknownTokenRefs } from './token-usage.ts'

const box = { x: 0, y: 0, w: 10, h: 10, type: 'core.shape' }

// The order is that of the walk: colours of the screens, then the elements with their children,
// and last the paints, effects and texts of the styles.
test('references are counted where they draw something, in the order of first use', () => {
  const project = Project.parse({
    schemaVersion: '1.20.0',
    id: 'p',
    name: 'P',
    screens: [
      {
        id: 's',
        name: 'S',
        width: 100,
        height: 100,
        background: 'token:back',
        elements: [
          {
            ...box,
            id: 'group',
            type: 'core.group',
            style: { refs: { fill: 'metal', stroke: 'metal', radius: 'corner' } },
            children: [{ ...box, id: 'child', props: { a: 'token:back', rows: [{ b: 'token:gone' }] } }],
          },
        ],
      },
    ],
    components: [
      { id: 'c', name: 'C', width: 10, height: 10, elements: [{ ...box, id: 'e', text: { ref: 'title' } }] },
    ],
    styles: {
      colors: [{ name: 'back', value: 'token:unused' }],
      states: { fault: 'token:unused' },
      effects: [{ name: 'glow', effects: [{ type: 'dropShadow', color: 'token:back' }] }],
      numbers: [{ name: 'corner', value: 4 }],
    },
  })
  // "back" counts three times: the screen's background, the child's props and the glow effect.
  // "unused" is absent because the values of colour tokens and states are not searched.
  expect([...tokenUsage(project)]).toEqual([
    ['color:back', 3],
    ['paint:metal', 2],
    ['number:corner', 1],
    ['color:gone', 1],
    ['text:title', 1],
  ])
  // "back" and "corner" drop out since the styles define them.
  expect([...unknownTokenRefs(project).keys()]).toEqual(['paint:metal', 'color:gone', 'text:title'])
})
