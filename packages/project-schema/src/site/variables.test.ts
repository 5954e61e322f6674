/*
 * Checks how values of project variables are converted, checked and filled into connections and
 * whole projects. Raw values go through the check for the variable's type. Site values then
 * override project defaults, and the merged record fills templates and mapped settings. Connection
 * problems are looked for on the filled copy, so a bad value shows up as an error on the setting's
 * path.
 */
import { expect, test } from 'vitest'
import { Connection } from '../records/connections.ts'
import { Project } from '../records/project.ts'
import { Variable } from '../records/vocabulary.ts'
import {
  applyVars,
  checkVarValue,
  connectionVarProblems,
  connectionWithVars,
  effectiveVars,
} from './variables.ts'

// Text is converted before the range check, so '1e3' is reported as 1000 against the maximum of
// 100.
test.each<[string, unknown, unknown]>([
  ['number', '12', 12],
  ['number', '0x10', 16],
  ['number', ' ', 'expects a number, got string " "'],
  ['number', true, 'expects a number, got bool true'],
  ['number', 'Infinity', 'expects a number, got string "Infinity"'],
  ['number', -1, '-1 is below the minimum 0'],
  ['number', '1e3', '1000 is above the maximum 100'],
  ['bool', 'false', false],
  ['bool', 'yes', 'expects true or false, got string "yes"'],
  ['string', 5, '5'],
  ['string', null, 'expects text, got null'],
  ['string', ['x'], 'expects text, got array'],
])('a %s variable given %j', (type, value, expected) => {
  // Each row carries the bounds 0 and 100, but only the number type reads them.
  const check = checkVarValue(Variable.parse({ name: 'V', type, min: 0, max: 100 }), value)
  expect(check.ok ? check.value : check.error).toBe(expected)
})

const plc = (params: object, vars?: object) =>
  Connection.parse({ id: 'plc', name: 'PLC', driver: 'modbus-tcp', params: { host: 'a', ...params }, vars })

test('settings take the values in their own type', () => {
  const connection = plc(
    { host: '10.0.${NET}.{p}${constructor}' },
    { port: 'PORT', unitId: 'GONE', note: 'NET' },
  )
  // The port setting is a number, so '503' becomes 503. GONE has no value, which leaves unitId at
  // 1, and note is no existing setting, so 7 arrives as the text '7'.
  const filled = connectionWithVars(connection, { NET: 7, PORT: '503' })
  expect(filled.params).toMatchObject({ host: '10.0.7.{p}${constructor}', port: 503, unitId: 1, note: '7' })
  expect(connection.params).toMatchObject({ port: 502 })
})

// As a port, 'abc' turns into NaN, which the connection's schema refuses. A blank unitId would
// turn into 0, which the schema accepts, so only the separate blank check reports it.
test.each([
  ['abc', 'port', /params\.port: /],
  [' ', 'unitId', /^Connection "PLC" is not started: params\.unitId: variable V is blank$/],
  [256, 'unitId', /params\.unitId: /],
])('the value %j for %s starts no driver', (value, setting, message) => {
  const problems = connectionVarProblems(plc({}, { [setting]: 'V' }), { V: value })
  expect(problems).toMatchObject([
    { severity: 'error', path: `connections.plc.params.${setting}`, message: expect.stringMatching(message) },
  ])
})

test('a variable may address unit 0 on purpose', () => {
  expect(connectionVarProblems(plc({}, { unitId: 'V' }), { V: 0 })).toEqual([])
})

/**
 * The variable named constructor has no default, so it must be absent from the values in force and
 * not pick up the property that every object inherits.
 */
const project = Project.parse({
  schemaVersion: '1.20.0',
  id: 'p',
  name: 'Line ${LINE}',
  variables: [
    { name: 'LINE', default: 'north' },
    { name: 'NUMBER', type: 'number', default: 5 },
    { name: 'constructor' },
  ],
  connections: [{ id: 'plc', name: 'PLC', driver: 'modbus-tcp', params: { host: '${LINE}.plant' } }],
  strings: [{ id: 'hot', values: { en: '${LINE} is too hot' } }],
  tags: [
    {
      name: 'Total',
      dataType: 'float64',
      description: 'Of ${LINE}',
      source: { type: 'expression', expr: "tag('A') * ${NUMBER}" },
      alarms: [
        {
          id: 'a',
          type: 'HI',
          classId: 'c',
          message: '${NUMBER}',
          suppressWhen: "tag('Line') == ${LINE}",
          loopIn: { type: 'write', tag: '${NUMBER}', value: '${NUMBER}' },
        },
      ],
    },
  ],
})

// The site's 7 replaces the default 5. In an expression a text value is put in quotes, while the
// value that loopIn writes stays the number 7.
test('the project to run holds the values in force', () => {
  const vars = effectiveVars(project, { values: { NUMBER: 7 } })
  expect(vars).toEqual({ LINE: 'north', NUMBER: 7 })
  const running = applyVars(project, vars)
  expect(running.name).toBe('Line north')
  expect(running.strings?.[0]?.values).toEqual({ en: 'north is too hot' })
  expect(running.connections[0]?.params).toMatchObject({ host: 'north.plant' })
  expect(running.tags[0]).toMatchObject({
    description: 'Of north',
    source: { expr: "tag('A') * 7" },
    // Texts stay texts, whatever the variable's type.
    alarms: [
      {
        message: '7',
        suppressWhen: 'tag(\'Line\') == "north"',
        loopIn: { type: 'write', tag: '7', value: 7 },
      },
    ],
  })
})

// The check is for identity, not equality: with no variables and no values, the same object comes
// back uncopied.
test('a project without variables runs as it is', () => {
  const plain = { ...project, variables: [] }
  expect(applyVars(plain, {})).toBe(plain)
})
