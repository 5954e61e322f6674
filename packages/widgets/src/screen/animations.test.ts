/*
 * Checks how process values become changes of an element's look, from a single animation up to
 * whole elements. The first table runs evaluateAnimation alone; the later cases build on it
 * through applyAnimations, inheritedDyn and listEnabled. The last case is the one with state: the
 * samples returned by one call of valueChangeTargets go into the next, so its steps depend on
 * their order.
 */
import type { Animation } from '@zelmora/project-schema'
import { describe, expect, it } from 'vitest'
import type { ExpressionValue } from '../values/expression.ts'
import {
  applyAnimations,
  colorOutline,
  dynTransform,
  evaluateAnimation,
  inheritedDyn,
  listEnabled,
  NO_SAMPLES,
  retainDyn,
  valueChangeTargets,
} from './animations.ts'

const INPUT = { tag: 'T' }
/**
 * Two animations of one kind get the same id here; applyAnimations tells them apart by object
 * identity.
 */
const animation = (kind: Animation['kind'], more: Partial<Animation> = {}): Animation => ({
  id: kind,
  kind,
  input: INPUT,
  ...more,
})
/**
 * Gives the same value for whatever tag is asked. Animations that must differ within one case
 * therefore use constant expressions such as "false".
 */
const reading = (value: ExpressionValue) => () => value
const YES = [{ match: true, value: 'yes' }]

describe('one animation', () => {
  // The columns are the case's name, the animation, the value read and the wanted result, where
  // undefined means no result.
  it.each<[string, Animation, ExpressionValue, unknown]>([
    ['true matches any number but 0', animation('text', { states: YES }), 0.5, 'yes'],
    ['true misses 0', animation('text', { states: YES }), 0, undefined],
    ['true misses not-a-number', animation('text', { states: YES }), Number.NaN, undefined],
    ['1 matches true', animation('text', { states: [{ match: 1, value: 'on' }] }), true, 'on'],
    ['a text matches no number', animation('text', { states: [{ match: '1', value: 'on' }] }), 1, undefined],
    ['0 matches negative zero', animation('text', { states: [{ match: 0, value: 'off' }] }), -0, 'off'],
    [
      'no match is for no value',
      animation('text', { states: [{ match: undefined, value: '?' }] }),
      undefined,
      '?',
    ],
    [
      'ranges include their ends, the first one wins',
      animation('fill', {
        ranges: [
          { max: 10, value: 'low' },
          { min: 10, value: 'high' },
        ],
      }),
      10,
      'low',
    ],
    [
      'a switch lies in a range as 0 or 1',
      animation('visibility', {
        ranges: [
          { max: 0.5, value: false },
          { min: 1, value: true },
        ],
      }),
      true,
      true,
    ],
    ['no text lies in a range', animation('fill', { ranges: [{ value: 'any' }] }), '5', undefined],
    ['sizes may be text', animation('w'), ' 120 ', 120],
    ['but no units', animation('w'), '12px', undefined],
    ['an empty text is no size', animation('w'), ' ', undefined],
    ['no value is no size', animation('w'), undefined, undefined],
    ['the text "0" is true', animation('blink'), '0', true],
    ['infinity is not', animation('blink'), Number.POSITIVE_INFINITY, false],
    ['a text may be a number', animation('text'), 12.5, 12.5],
    ['a broken expression', animation('text', { input: { expr: '1 +' } }), 1, undefined],
  ])('%s', (_, given, value, wanted) => {
    const result = evaluateAnimation(given, reading(value))
    expect(result.ok ? result.value : undefined).toEqual(wanted)
  })
})

describe('the animations of an element', () => {
  const element = (animations: Animation[], bindings = {}) => ({ animations, bindings })

  it('counts the last of a kind, even without a result, and bindings only without an animation', () => {
    // Its state does not match "blue", so it has no result. As the last of its kind it still
    // silences the first colour animation and the colour binding, and only the blink binding
    // writes something.
    const silent = animation('color', { states: [{ match: 'never', value: 'red' }] })
    const bindings = { color: INPUT, blink: INPUT }
    expect(applyAnimations(element([animation('color'), silent], bindings), reading('blue'))).toEqual({
      blink: true,
    })
    expect(applyAnimations(element([], bindings), reading('blue'))).toEqual({ color: 'blue', blink: true })
  })

  it('empties texts, but takes no empty colour', () => {
    // The same empty text reaches both kinds, but an empty colour is dropped, so the record has no
    // fill at all.
    expect(applyAnimations(element([animation('text'), animation('fill')]), reading(''))).toEqual({
      text: '',
    })
  })

  it('keeps the last result of an animation that has none now', () => {
    // The colour is lost because its kind is not listed. The kind "visibility" is stored in the
    // field "visible", and its false is kept since only undefined counts as missing.
    expect(retainDyn({ w: 5, visible: false, color: 'red' }, { x: 1 }, ['w', 'visibility', 'x'])).toEqual({
      w: 5,
      visible: false,
      x: 1,
    })
  })

  it('inherits blinking and hiding from any enclosing instance', () => {
    const around = [
      animation('blink', { input: { expr: 'false' } }),
      animation('blink'),
      animation('visibility'),
    ]
    // One blinking instance is enough, even though the first blink animation is constantly false.
    expect(inheritedDyn(around, reading(true))).toEqual({ blink: true, hidden: false })
    expect(inheritedDyn(around, reading(0))).toEqual({ blink: false, hidden: true })
    // A broken expression has no result, which must not hide the element.
    expect(inheritedDyn([animation('visibility', { input: { expr: '(' } })], reading(0)).hidden).toBe(false)
  })

  it('turns with its element, and outlines only in a colour', () => {
    // The turn of -30 cancels the element's own 30, which leaves the flip alone.
    expect(dynTransform({ rotation: 30, flip: { v: true } }, -30)).toBe('scale(1, -1)')
    const bound = element([], { color: INPUT })
    // Without a colour animation the outline takes the binding's raw value, not the text in the
    // record. That is why the number 5 gives no outline although the record holds "5".
    const outline = (v: string | number) =>
      colorOutline('live', bound, { color: { v, q: 'good', ts: 0 } }, { color: String(v) })
    expect(outline('token:warn')).toEqual({ outline: '2px solid var(--tok-warn)', outlineOffset: 1 })
    expect(outline(5)).toBeUndefined()
  })
})

it('enables by states alone where a list has any', () => {
  const rows = [
    { match: 1, value: true },
    { min: 5, value: true },
  ]
  const enabled = (list: typeof rows, value: ExpressionValue) =>
    listEnabled({ drivers: { enabled: { kind: 'list', input: INPUT, rows: list } } }, reading(value))
  // With both rows, 7 is refused although it lies above 5: the row with a match makes the list go
  // by states, and the range is ignored. With the range row alone, 7 passes and 1 does not.
  expect([enabled(rows, 1), enabled(rows, 7), enabled(rows.slice(1), 7), enabled(rows.slice(1), 1)]).toEqual([
    true,
    false,
    true,
    false,
  ])
  expect(listEnabled({}, reading(0))).toBe(true)
})

it('reports changed values once, never the first ones of a screen', () => {
  const actions = [{ type: 'closePopup' as const }]
  // Watches T through its binding and B through the tag named in the expression. A change of
  // either runs the actions.
  const watching = {
    id: 'a',
    animations: [animation('x', { input: { expr: "tag('B')" } })],
    bindings: { value: INPUT },
    events: { click: [], valueChange: actions },
  }
  // Has the same inputs but no actions for changed values, so "b" must not turn up in the results.
  const silent = { ...watching, id: 'b', events: { click: actions } }
  const values = new Map<string, ExpressionValue>([['T', 0]])
  const steps: [string, ExpressionValue][] = [
    ['T', 1],
    ['T', 1],
    ['T', Number.NaN],
    ['T', Number.NaN],
    ['T', 0],
    ['T', -0],
    // The first value of a tag is only noted, and a deploy takes the values away for a moment.
    ['B', 5],
    ['B', undefined],
    ['B', 5],
    ['B', undefined],
    ['B', 6],
  ]
  // Starts without samples, so T's 0 is noted and nothing fires. B has no value yet and gets no
  // sample.
  let { fire, next } = valueChangeTargets([watching, silent], NO_SAMPLES, (tag) => values.get(tag))
  expect(fire).toEqual([])
  const fired = steps.map(([tag, value]) => {
    values.set(tag, value)
    ;({ fire, next } = valueChangeTargets([watching, silent], next, (name) => values.get(name)))
    return fire.join()
  })
  // Not-a-number equals itself and -0 equals 0, so those repeats stay quiet. While B is unknown
  // its sample stays 5; the 5 that returns is no change, but the later 6 is.
  expect(fired).toEqual(['a', '', 'a', '', 'a', '', '', '', '', '', 'a'])
})
