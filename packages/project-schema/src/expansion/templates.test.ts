/*
 * Checks how values replace templates in plain texts, in values that may change type, in
 * expressions, and then across whole elements and alarms. Which kind of filling a field gets
 * decides whether the same value ends up as text, as a typed value or as an operand.
 */
import { expect, test } from 'vitest'
import { Element } from '../records/elements.ts'
import { AlarmDef } from '../records/tags.ts'
import {
  fillAlarm,
  fillDeep,
  fillElement,
  fillExpr,
  fillProps,
  fillTemplate,
  templateNames,
} from './templates.ts'

test('a text takes variables first, then parameters, and keeps what has no value', () => {
  // "Line" exists as a variable and as a parameter, so a mix-up of the two kinds would show as
  // "inner".
  const params = { index: 4, Line: 'inner' }
  expect(fillTemplate('${Line}{index}', { vars: { Line: 'L2' }, params })).toBe('L24')
  expect(fillTemplate('${Other}{index} ${index}', { vars: {}, params })).toBe('${Other}4 ${index}')
  expect(fillTemplate('${Line}', { vars: { Line: 'no. {index}' }, params })).toBe('no. 4')
  // Names that objects inherit count as having no value, so these templates stay.
  expect(fillTemplate('{toString} ${constructor}', { vars: {}, params })).toBe('{toString} ${constructor}')
  expect(templateNames('{a}${b}{a}$ {c} {1}')).toEqual({ params: ['a', 'a', 'c'], vars: ['b'] })
})

test('a value that is exactly one template keeps its type, and an unchanged tree is the very same one', () => {
  const context = { vars: { LIMIT: 5 }, params: { on: true } }
  expect(fillDeep({ rows: ['{on}', '${LIMIT}', '{on}!', 3, null] }, context)).toEqual({
    rows: [true, 5, 'true!', 3, null],
  })
  const plain = { text: 'Pump {unknown}', rows: [{ match: 1 }] }
  // Compares identity, not content: a template without a value must not cause a copy.
  expect(fillDeep(plain, context)).toBe(plain)
})

// A text that reads as a number is put in as one, other texts become string literals, and inside
// quotes a value is only escaped. Parentheses appear just where the bare number would break the
// syntax: "x--3" would be a decrement, "-3 ** 2" and "3.toFixed(1)" are syntax errors.
test.each([
  ["{v} == 'x'", 'abc', `"abc" == 'x'`],
  ["{v} == 'x'", '12', "12 == 'x'"],
  ["{v} == 'x'", true, "true == 'x'"],
  ["'{v}' + {v}", "it's", `'it\\'s' + "it's"`],
  ["'\\'{v}'", "a'", "'\\'a\\''"],
  ['`{v}`', '`${x}\\', '`\\`\\${x}\\\\`'],
  ["'<{v}>'", 'a\r\nb', "'<a\\r\\nb>'"],
  ['${v}', 4, '$4'],
  ['{v}', '010', '10'],
  ['{v}', '+3', '3'],
  ['{v}', '0x1F', '31'],
  ['{v}', ' 7 ', '7'],
  ['x-{v}', -3, 'x-(-3)'],
  ['x+{v}', '-3', 'x+(-3)'],
  ['x * {v}', -3, 'x * -3'],
  ['{v} ** 2', -3, '(-3) ** 2'],
  ['{v}.toFixed(1)', 3, '(3).toFixed(1)'],
  ['{v}.5', -3, '-3.5'],
])('the expression %s with %j stays an expression', (expression, v, filled) => {
  expect(fillExpr(expression, { vars: {}, params: { v } })).toBe(filled)
})

test('every live input of an element is filled, those of its channel drivers too', () => {
  const element = Element.parse({
    id: 'button',
    type: 'core.button',
    name: 'Pump {p}',
    x: 0,
    y: 0,
    w: 10,
    h: 10,
    drivers: {
      enabled: { kind: 'list', input: { tag: '{p}.Mode' }, rows: [{ match: 1, value: true }] },
      visible: { kind: 'expression', expr: "tag('{p}.Run') > {p}" },
      accent: { kind: 'always' },
    },
    animations: [{ id: 'a', kind: 'blink', input: { tag: '{p}.Fault' } }],
    events: {
      click: [{ type: 'write', tag: '{p}', value: '{p}' }],
      release: [{ type: 'openPopup', screenId: 'detail', params: { pump: '{p}' } }],
    },
  })
  // The number 101 becomes text in names and tags, but the written value and the popup parameter
  // are whole templates and stay numbers.
  expect(fillElement(element, { params: { p: 101 } })).toMatchObject({
    name: 'Pump 101',
    drivers: {
      enabled: { input: { tag: '101.Mode' } },
      visible: { expr: "tag('101.Run') > 101" },
      accent: { kind: 'always' },
    },
    animations: [{ input: { tag: '101.Fault' } }],
    events: {
      click: [{ tag: '101', value: 101 }],
      release: [{ params: { pump: 101 } }],
    },
  })
  // No template names "other", so the very same element must come back.
  expect(fillElement(element, { params: { other: 1 } })).toBe(element)
})

test('a text may be named with templates and hold some, and what a choice writes is never translated', () => {
  const textFor = (text: string) => (text === 'string:pump' ? 'Pumpe {nr}' : text)
  const options = [{ value: 'string:pump', label: 'string:pump' }]
  // The title is filled twice: "string:{kind}" becomes "string:pump", whose translation "Pumpe
  // {nr}" is then filled to "Pumpe 7".
  expect(
    fillProps({ title: 'string:{kind}', options }, { params: { kind: 'pump', nr: 7 }, textFor }),
  ).toEqual({
    title: 'Pumpe 7',
    options: [{ value: 'string:pump', label: 'Pumpe 7' }],
  })
})

test('the texts of an alarm stay texts and its suppression stays an expression', () => {
  const alarm = AlarmDef.parse({
    id: 'high',
    type: 'HI',
    classId: 'high',
    message: '${LINE}',
    suppressWhen: "tag('Line') == ${NAME}",
    loopIn: { type: 'toggle', tag: '${LINE}' },
  })
  // LINE is a number, yet the message and the tag must be the text "5". NAME stands outside
  // quotes, so it becomes a quoted literal.
  expect(fillAlarm(alarm, { vars: { LINE: 5, NAME: 'north' } })).toMatchObject({
    message: '5',
    suppressWhen: `tag('Line') == "north"`,
    loopIn: { tag: '5' },
  })
})
