/*
 * Pins the contract between scripts and elements: which values a key accepts, the exact wording
 * and code of each refusal, what a script reads back, and what the drawn element looks like. The
 * checks run against the real scriptable tables, so a changed range or option there can fail a
 * case here. Drawing is tested on parsed elements, with attention to what must stay untouched as
 * well as to what changes.
 */
import { expect, test } from 'vitest'
import { Element } from '../records/elements.ts'
import { applyScriptValues, checkScriptValue, isScriptColor, storedScriptValue } from './script-values.ts'
import { DENY, SCRIPTABLE, scriptableDef } from './scriptable-table.ts'

/**
 * Goes through the schema, so that each test works on an element as reading a project gives it,
 * with defaults filled in.
 */
const element = (fields: object = {}) =>
  Element.parse({ id: 'e', type: 'core.button', x: 1, y: 2, w: 10, h: 10, ...fields })
/**
 * Serves both as stored input and as the expected form of a colour that a script has set.
 */
const solid = (color: string) => ({ type: 'solid', color, opacity: 1, visible: true })

// The comparison is of arrays, so the two tables must also list the types in the same order.
test('both tables know the same widget types', () => {
  expect(Object.keys(DENY)).toEqual(Object.keys(SCRIPTABLE))
})

// The fourth column is the value to store. A number for a text turns into text (42 gives '42'),
// while a number for a select stays a number (24). "core.missing" shows that the keys common to
// every element work even for a type without an entry of its own. The lengths and sizes at the
// limit, 1024 and 100000, are still accepted.
test.each<[string, string, unknown, unknown]>([
  ['core.button', 'variant', 'primary', 'primary'],
  ['core.missing', 'opacity', 0.5, 0.5],
  ['core.clock', 'hours', 24, 24],
  ['core.button', 'label', 42, '42'],
  ['core.button', 'label', 1e21, '1e+21'],
  ['core.button', 'label', 'x'.repeat(1024), 'x'.repeat(1024)],
  ['core.button', 'w', 100_000, 100_000],
  ['core.button', 'x', -20.5, -20.5],
  ['core.table', 'pageSize', 1.5, 1.5],
])('%s takes %s %s', (type, key, value, stored) => {
  expect(checkScriptValue(type, key, value)).toEqual({ ok: true, value: stored })
})

const COLOUR = 'a colour: #hex, rgb(), hsl(), token:<name> or var(--name)'

test.each<[string, string, unknown, string]>([
  ['core.clock', 'hours', '6', 'one of 24, 12 (got "6")'],
  ['core.button', 'label', Number.NaN, 'text (got NaN)'],
  ['core.button', 'label', 'x'.repeat(1025), `text of at most 1024 characters (got "${'x'.repeat(40)}…")`],
  ['core.button', 'w', 0, 'a number from 1 to 100000 (got 0)'],
  ['core.button', 'text.weight', 450.5, 'a whole number from 100 to 900 (got 450.5)'],
  ['core.table', 'pageSize', 0, 'a number of at least 1 (got 0)'],
  ['core.trend', 'min', Number.POSITIVE_INFINITY, 'a number (got Infinity)'],
  ['core.button', 'visible', null, 'true or false (got null)'],
  ['core.button', 'style.fill', { color: '#fff' }, `${COLOUR} (got object)`],
])('%s refuses %s %s', (type, key, value, wording) => {
  const error = `${type} ${key} must be ${wording}`
  expect(checkScriptValue(type, key, value)).toEqual({ ok: false, code: 'invalid', error })
})

// The value 1 plays no part: a key without a definition is refused before its value is looked at.
test.each([
  ['core.setpoint', 'min', 'write limit', 'label, units'],
  ['core.component', 'variant', 'never scriptable', 'none'],
  ['core.faceplate', 'params', 'popup inputs (may name tags)', 'none'],
])('%s never lets a script set %s', (type, key, reason, settable) => {
  const error = `${type} has no scriptable property '${key}' (${reason}). Scriptable: ${settable}`
  expect(checkScriptValue(type, key, 1)).toEqual({ ok: false, code: 'denied', error })
})

// A plain index into the tables would find these names on Object.prototype and take the inherited
// functions for definitions.
test('names that every object has are unknown keys', () => {
  expect(scriptableDef('constructor', 'toString')).toBeUndefined()
  expect(checkScriptValue('core.missing', 'constructor', 'x')).toEqual({
    ok: false,
    code: 'unknown_key',
    error:
      "core.missing has no property 'constructor'. Scriptable: none; every element also takes visible, enabled, blink, x, y, w, h, rotation, opacity, style.fill, style.stroke, style.strokeWidth, style.radius, text.fontSize, text.color, text.weight, text.align",
  })
})

test('colours', () => {
  const accepted = ['#abcd', 'RGBA(0, 0, 0, 50%)', 'token:accent_2', 'var(--hmi-bg)', 'transparent', 'hsl()']
  // The `var()` text is 6 + 58 + 1 = 65 code units, one over the limit. The last entry guards the
  // end anchor: a trailing line break must not slip through.
  const refused = [
    'red',
    'Transparent',
    '#abcde',
    `var(--${'x'.repeat(58)})`,
    'rgb(0;0)',
    'token:1a',
    'rgb(0)\n',
  ]
  expect(accepted.filter(isScriptColor)).toEqual(accepted)
  expect(refused.filter(isScriptColor)).toEqual([])
})

test('a script reads what the project stored', () => {
  const image = { type: 'image', assetId: 'logo' }
  // The image lies on top of both colours, so the fill that is read must skip it and give
  // '#222222', the upper of the two solids. The radius per corner and the list are not single
  // values and read as null.
  const hidden = element({
    hidden: true,
    props: { label: 'Go', list: [] },
    style: { fills: [solid('#111111'), solid('#222222'), image], radius: [1, 2, 3, 4] },
  })
  const read = (key: string) => storedScriptValue(hidden, key)
  expect([read('visible'), read('enabled'), read('x'), read('label')]).toEqual([false, null, 1, 'Go'])
  expect([read('style.fill'), read('style.radius'), read('list'), read('toString')]).toEqual([
    '#222222',
    null,
    null,
    null,
  ])
})

test('values are drawn over the element, which stays as it was', () => {
  // Setting the fill must drop only the fill link; the stroke link has to survive.
  const refs = { fill: 'metal', stroke: 'line' }
  const plain = element({ props: { label: 'Go', icon: 'play' }, style: { refs } })
  const drawn = applyScriptValues(plain, {
    x: 5,
    label: 'Stop',
    'style.fill': '#ff0000',
    'text.align': 'left',
  })
  expect(drawn).toEqual({
    ...plain,
    x: 5,
    props: { label: 'Stop', icon: 'play' },
    style: { fills: [solid('#ff0000')], refs: { stroke: 'line' } },
    text: { align: 'left' },
  })
  // A style change that touches no linked slot keeps both links.
  expect(applyScriptValues(plain, { opacity: 0.5 }).style).toEqual({ opacity: 0.5, refs })
  // `toBe` demands the same object: visibility is left to the drawing, and the other two values
  // are of a wrong kind.
  expect(applyScriptValues(plain, { visible: false, x: '5', 'text.align': 'middle' })).toBe(plain)
})

test('a new outline is one pixel wide unless the element says otherwise', () => {
  const widthOf = (style: object) =>
    applyScriptValues(element({ style }), { 'style.stroke': '#000000' }).style?.strokeWidth
  expect([widthOf({}), widthOf({ strokeWidth: 3 })]).toEqual([1, 3])
})
