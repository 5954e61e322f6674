/*
 * Checks how the text of a site file becomes station settings, variable values and a list of
 * issues, and how these values combine with the project's defaults. Most cases go through `read`,
 * which parses against one small shared project and flattens the issues to strings, so the
 * expected lists pin wording and order together. The remaining cases call the place finder for
 * JSON errors, the result for a station without a file, and the summary directly.
 */
import { expect, test } from 'vitest'
import { Variable } from '../records/vocabulary.ts'
import { jsonErrorAt, noSiteConfig, parseSiteConfig, siteSummary } from './site-file.ts'

/**
 * `constructor` is a legal variable name that plain objects also inherit, so a lookup that ignored
 * ownership would find a function for it.
 */
const project = {
  variables: [
    { name: 'PLC_IP', description: 'Controller address', required: true, default: '10.0.0.1' },
    { name: 'SPEED', type: 'number', max: 10, default: 3 },
    { name: 'constructor' },
  ].map((variable) => Variable.parse(variable)),
}

/**
 * Pass `text` to test input that `JSON.stringify` cannot produce, such as a lone `{`; `file` is
 * then unused.
 */
function read(file: unknown, text = JSON.stringify(file)) {
  const { issues, ...config } = parseSiteConfig(text, project, 'site.json')
  return { ...config, issues: issues.map(({ severity, path, message }) => `${severity} ${path}: ${message}`) }
}

/**
 * Expected although PLC_IP has a default: once a file was read, a required variable must be set in
 * that file.
 */
const MISSING =
  'error variables.PLC_IP: PLC_IP is required for this site (Controller address) but site.json does not set it'

test('a whole site file', () => {
  // SPEED is given as the text '7' and comes out as the number 7, since its declared type is
  // number.
  const file = {
    $schema: 'x',
    site: 'Line 1',
    historian: { retentionFloorDays: 30 },
    timezone: 'Europe/Tallinn',
    runtime: { kiosk: { enabled: true } },
    console: { gesture: false },
    variables: { PLC_IP: '10.0.0.5', SPEED: '7', constructor: 'x' },
  }
  expect(read(file)).toEqual({
    source: 'site.json',
    site: 'Line 1',
    station: {
      retentionFloorDays: 30,
      timezone: 'Europe/Tallinn',
      runtime: { kiosk: { enabled: true } },
      console: { gesture: false },
    },
    values: { PLC_IP: '10.0.0.5', SPEED: 7, constructor: 'x' },
    issues: [],
  })
})

test('without "variables" the other members are the variables', () => {
  expect(read({ site: 'Line 1', PLC_IP: 'a', toString: 1 })).toEqual({
    source: 'site.json',
    site: 'Line 1',
    values: { PLC_IP: 'a' },
    issues: ['warning variables.toString: "toString" is not a variable of this project; ignored'],
  })
})

// The order follows the parser's steps, not the file: machine settings, label, unknown keys,
// refused values, then missing required variables.
test('issues stand in a fixed order, and refused values keep their defaults', () => {
  const file = {
    variables: { SPEED: 11, constructor: null },
    extra: 1,
    site: 5,
    timezone: 'Mars/Base',
    historian: { retentionFloorDays: 0 },
  }
  expect(read(file)).toEqual({
    source: 'site.json',
    values: {},
    issues: [
      'error historian.retentionFloorDays: historian.retentionFloorDays must be a whole number of days >= 1; using the last one named, or else 365',
      'error timezone: timezone "Mars/Base" is not an IANA time zone (e.g. "Europe/Tallinn"); using the OS time zone',
      'warning site: "site" should be a text label',
      'warning extra: Unknown key "extra" ignored',
      'error variables.SPEED: SPEED 11 is above the maximum 10; using the default (3)',
      'error variables.constructor: constructor expects text, got null; using the default',
      MISSING,
    ],
  })
})

// Parsing stops at this error, so neither the unknown `extra` nor the missing PLC_IP is reported.
test('a wrong shape of "variables" is the last issue', () => {
  expect(read({ variables: [], extra: 1, historian: 5 }).issues).toEqual([
    'error historian: "historian" must be an object like { "retentionFloorDays": 365 }',
    'error variables: "variables" must be an object of NAME: value',
  ])
})

test('what is no JSON object sets nothing, and no depth of nesting throws', () => {
  const shape = 'error : site.json must be a JSON object like { "variables": { "PLC_IP": "10.0.0.5" } }'
  for (const file of [null, [], 5]) expect(read(file).issues).toEqual([shape])
  expect(read(null, '{').issues[0]).toMatch(
    /^error : site\.json is not valid JSON.*: .+\. No site values applied\.$/,
  )
  // About 200,000 characters in total, well under the size limit, so the three issues come from
  // the values: timezone refused, SPEED refused, PLC_IP missing.
  const deep = `${'['.repeat(50_000)}${']'.repeat(50_000)}`
  expect(read(null, `{"SPEED":${deep},"timezone":${deep}}`).issues).toHaveLength(3)
})

test.each([
  ['Unexpected token } in JSON at position 6', 'line 3, column 1'],
  ['Expected a value (line 2 column 4)', 'line 2, column 4'],
  ['JSON error at 1', 'line 1, column 2'],
  [`Unexpected token 'x', "stop at 5 x" is not valid JSON`, ''],
])('%s', (message, place) => {
  expect(jsonErrorAt('{\n"a"\n}', new SyntaxError(message))).toBe(place)
})

// PLC_IP is required too, but its default is enough here, unlike when a file exists.
test('without a site file only variables without a default are missed', () => {
  const required = [...project.variables, Variable.parse({ name: 'HOST', required: true })]
  expect(noSiteConfig({ variables: required })).toEqual({
    values: {},
    issues: [
      { severity: 'error', path: 'variables.HOST', message: 'HOST is required but no site.json was found' },
    ],
  })
})

test('the summary tells the default, the site value and the value in force', () => {
  const summary = siteSummary(project, parseSiteConfig('{"SPEED":7}', project, 'site.json'))
  expect(summary.effective).toEqual({ PLC_IP: '10.0.0.1', SPEED: 7 })
  expect(summary.variables).toMatchObject([
    { name: 'PLC_IP', default: '10.0.0.1', site: undefined, value: '10.0.0.1' },
    { name: 'SPEED', type: 'number', default: 3, site: 7, value: 7 },
    { name: 'constructor', site: undefined, value: undefined },
  ])
})
