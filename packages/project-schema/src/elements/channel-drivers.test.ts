/*
 * Pins down how animations and bindings turn into channel drivers, using plain literals instead of
 * parsed projects. The cases move from the rows of one animation to the choice between animation
 * and binding for visibility, and end with the messages about bindings that lost their channel.
 */
import { expect, test } from 'vitest'
import { driverConflictIssues, driverFromAnimation, visibilityDecision } from './channel-drivers.ts'

const input = { tag: 'Pump1.Mode' }

// The string '9' is dropped because a bound must be a number, while min 0 stays because its type
// is tested and not its truthiness. A null value survives, since a row only needs to have the key.
test.each([
  [
    'states win over ranges',
    { states: [{ match: 1, value: 'red' }], ranges: [{ min: 5, value: 'blue' }] },
    [{ match: 1, value: 'red' }],
  ],
  [
    'a range keeps its numeric bounds only',
    { ranges: [{ min: 0, max: '9', value: true }] },
    [{ min: 0, value: true }],
  ],
  ['a row may stand for null', { states: [{ match: 0, value: null }] }, [{ match: 0, value: null }]],
])('the rows of a list driver: %s', (_, mapping, rows) => {
  expect(driverFromAnimation({ kind: 'color', input, ...mapping })).toEqual({ kind: 'list', input, rows })
})

// Ranges are read when states is missing or empty. Here states has one row, so filtering leaves no
// rows and the driver falls back to the tag.
test('states without a value leave the plain input, also beside usable ranges', () => {
  const animation = { input, states: [{ match: 1 }], ranges: [{ min: 1, value: 2 }] }
  expect(driverFromAnimation(animation)).toEqual({ kind: 'tag', tag: 'Pump1.Mode' })
  expect(driverFromAnimation({ input: { tag: '' } })).toBeUndefined()
})

test('visibility comes from the last animation, else from the binding', () => {
  const animation = (id: string, tag: string) => ({ id, kind: 'visibility' as const, input: { tag } })
  const bindings = { visible: { expr: 'x > 1' } }
  expect(visibilityDecision({ animations: [animation('a', 'A'), animation('b', 'B')], bindings })).toEqual({
    source: 'animation',
    input: { tag: 'B' },
  })
  expect(visibilityDecision({ animations: [], bindings })).toEqual({
    source: 'binding',
    input: { expr: 'x > 1' },
  })
  expect(visibilityDecision({ animations: [], bindings: {} })).toEqual({ source: 'none' })
})

test('a dropped binding is reported where it stood', () => {
  const conflict = { channel: 'accent', dropped: { tag: 'Pump1.Fault' }, animationId: 'a1' }
  // Empty siblings still take up an index, hence elements.3, children.1 and components.1 in the
  // paths below. The accent channel is bound under the key "color", so its path ends in that.
  const group = { children: [{}, { driverConflicts: [conflict] }] }
  const project = {
    screens: [{ elements: [{}, {}, {}, group] }],
    components: [
      {},
      { elements: [{ driverConflicts: [{ ...conflict, channel: 'blink', dropped: { expr: 'x' } }] }] },
    ],
  }
  expect(driverConflictIssues(project)).toEqual([
    {
      path: 'screens.0.elements.3.children.1.bindings.color',
      message: 'Accent kept animation "a1" and dropped the bind "Pump1.Fault"',
    },
    {
      path: 'components.1.elements.0.bindings.blink',
      message: 'Blink kept animation "a1" and dropped the bind "x"',
    },
  ])
})
