/*
 * Runs small project documents through the database checks and compares the whole list of
 * problems, so that a missing, extra or reordered one fails a test. Each document passes through
 * Project.parse first, and the checks see what that returns, not the raw object. The records above
 * the tests are shared; tests spread them into variants and do not change them. Several cases use
 * the name "constructor", which a careless lookup on a plain object would find by inheritance.
 */
import { expect, test } from 'vitest'
import { Project } from '../records/project.ts'
import { databaseProblems } from './database-checks.ts'

/** Each problem as "severity path: message". */
function problemsOf(document: object) {
  // The document is spread last, so that it can add to this minimum or replace parts of it.
  const project = Project.parse({ schemaVersion: '1.20.0', id: 'p', name: 'P', ...document })
  return databaseProblems(project).map(({ severity, path, message }) => `${severity} ${path}: ${message}`)
}

const network = { host: 'localhost', database: 'd', user: 'u' }
const plant = { id: 'plant', name: 'Plant', kind: 'postgres', access: 'readwrite', params: network }
/**
 * Names no access, and the logger and recipe tests count on that being read-only.
 */
const archive = { id: 'archive', name: 'Archive', kind: 'sqlite', params: { file: 'archive.db' } }
const speed = { name: 'Speed', dataType: 'int16', source: { type: 'memory' } }

test('ids that would share a file are told apart from plain duplicates', () => {
  // The second id differs from the first only in case. The third does so too and also repeats the
  // second, so it gets both problems, the duplicate first.
  const databases = ['Plant', 'plant', 'plant'].map((id) => ({ ...plant, id }))
  const clash =
    'Database id "plant" differs from "Plant" only in letter case; they would overwrite each other on Windows/macOS'
  expect(problemsOf({ databases })).toEqual([
    `error databases.1: ${clash}`,
    'error databases.2: Duplicate database id "plant"',
    `error databases.2: ${clash}`,
  ])
})

test('settings of databases', () => {
  // The last two databases must stay silent: "console.db" merely begins like the device name
  // "con", and "[::1]" is the own machine, where TLS may be off. Their empty or missing password
  // name is no fault either.
  const databases = [
    {
      ...plant,
      vars: { host: 'constructor', file: 'FILE', tls: 'FILE' },
      params: { ...network, host: '10.0.0.${NET}', tls: 'off', secretRef: 'my password' },
    },
    { ...archive, vars: { file: 'FILE', port: 'FILE' }, params: { file: 'Lpt1.old.sqlite' } },
    { ...archive, id: 'a2', params: { file: 'console.db' } },
    { ...plant, id: 'p2', params: { ...network, host: '[::1]', tls: 'off', secretRef: '' } },
  ]
  // For one database, faults of its variable settings come first, then unknown placeholders, then
  // what depends on its kind.
  expect(problemsOf({ databases, variables: [{ name: 'FILE', default: '../x.db' }] })).toEqual([
    'error databases.0.vars.host: Database Plant: setting "host" uses unknown variable "constructor"',
    'warning databases.0.vars.file: Database Plant: "file" cannot come from a variable for postgres',
    'warning databases.0.vars.tls: Database Plant: "tls" cannot come from a variable for postgres',
    'error databases.0.params.host: Database Plant: unknown variable ${NET} in host',
    'warning databases.0.params.tls: Database Plant: With TLS off the password and the data cross the network unencrypted.',
    'error databases.0.params.secretRef: Database Plant: the password name "my password" can use only letters, digits and _ . : - (at most 128 characters); a station would connect without the password',
    'warning databases.1.vars.port: Database Archive: "port" cannot come from a variable for sqlite',
    'error databases.1.params.file: Database Archive: "Lpt1.old.sqlite" is a reserved device name on Windows; choose another file name',
    'error databases.1.vars.file: Database Archive: variable FILE defaults to "../x.db", which is not a SQLite file name (letters, digits, _ . -, ending .db, .sqlite or .sqlite3; no folders)',
  ])
})

test('queries are one statement whose parameters are bound to tags', () => {
  // Defaults to no parameters and a known database, so that a case spells out just what it is
  // about.
  const query = (id: string, sql: string, params: object[] = [], databaseId = 'plant') => {
    return { id, name: id, databaseId, sql, params }
  }
  // In "lost" the backslash escapes the quote, so the semicolon is still inside the string and the
  // text is one statement. That reading depends on the Postgres rules, which also apply when the
  // database is unknown. Its :line occurs twice but is reported once.
  const dbQueries = [
    query('several', 'SELECT 1; SELECT ?'),
    query('nothing', '-- :line'),
    query('lost', "SELECT E'\\' ; ' , :line, :line", [], 'gone'),
    query('params', 'SELECT :a', [
      { name: 'a', tag: 'Speed' },
      { name: 'a', tag: 'constructor' },
      { name: 'b', tag: 'Speed' },
    ]),
  ]
  expect(problemsOf({ databases: [plant], dbQueries, tags: [speed] })).toEqual([
    'error dbQueries.0.sql: Query several: one statement only (found 2)',
    'error dbQueries.0.sql: Query several: use :name parameters bound to tags, not ?',
    'error dbQueries.1.sql: Query nothing: the SQL is empty',
    'error dbQueries.2.databaseId: Query lost: unknown database "gone"',
    'error dbQueries.2.params: Query lost: :line has no tag',
    'error dbQueries.3.params.1: Query params: parameter :a is listed twice',
    'error dbQueries.3.params.1: Query params: :a uses unknown tag "constructor"',
    'warning dbQueries.3.params.2: Query params: :b is not used in the SQL',
  ])
})

test('loggers need a database that they may write and tags that exist', () => {
  // The names differ only in case, which counts as a repeat. Neither source is "value", so a
  // logger on change that lists no tags has nothing to watch.
  const columns = [
    { column: 'ts', source: 'timestamp' },
    { column: 'TS', source: 'quality', tag: 'Gone' },
  ]
  const dbLoggers = [
    { id: 'l0', name: 'L0', databaseId: 'archive', table: 't', columns, mode: { type: 'onChange' } },
    {
      id: 'l1',
      name: 'L1',
      databaseId: 'x',
      table: 't',
      columns: [columns[0]],
      mode: { type: 'trigger', tag: 'Gone' },
    },
    {
      id: 'l2',
      name: 'L2',
      databaseId: 'plant',
      table: 't',
      columns: [columns[0]],
      mode: { type: 'onChange', tags: ['Speed', 'Gone'] },
    },
  ]
  // L2 has no value column either, but gets no warning for it, because its mode lists tags.
  expect(problemsOf({ databases: [plant, archive], dbLoggers, tags: [speed] })).toEqual([
    'error dbLoggers.0.databaseId: Logger L0: database Archive is read-only; a logger needs access read and write',
    'error dbLoggers.0.columns.1: Logger L0: column "TS" appears twice',
    'error dbLoggers.0.columns.1: Logger L0: column TS uses unknown tag "Gone"',
    `warning dbLoggers.0.mode: Logger L0: "on change" watches the value columns' tags, and there are none; name the tags to watch`,
    'error dbLoggers.1.databaseId: Logger L1: unknown database "x"',
    'error dbLoggers.1.mode: Logger L1: trigger tag "Gone" is unknown',
    'error dbLoggers.2.mode: Logger L2: change tag "Gone" is unknown',
  ])
})

test('a recipe store has one column for each field', () => {
  const field = (id: string) => ({ id, tag: 'Speed', label: id.toUpperCase() })
  // Three columns are the same name in different case, "Name" collides with the name column, the
  // field "constructor" is left out of the map, and "e" is in the map without being a field.
  const recipeTypes = [
    {
      id: 'r',
      name: 'R',
      fields: ['a', 'b', 'c', 'd', 'constructor'].map(field),
      records: [{ name: 'One', values: {} }],
      store: {
        databaseId: 'archive',
        table: 't',
        nameColumn: 'name',
        columns: { a: 'Temp', b: 'TEMP', c: 'temp', d: 'Name', e: 'x' },
      },
    },
  ]
  const at = 'recipeTypes.0.store.columns: Recipe R:'
  // C is paired with B, not with A, because each field is compared with the latest one that used
  // the column.
  expect(problemsOf({ databases: [archive], recipeTypes, tags: [speed] })).toEqual([
    'warning recipeTypes.0.store.databaseId: Recipe R: database Archive is read-only, so recipes load but cannot be saved, renamed, deleted or imported',
    'error recipeTypes.0.records: Recipe R: recipes of a database store live in the database; remove the records from the project',
    `error ${at} fields “A” and “B” use the same column TEMP`,
    `error ${at} fields “B” and “C” use the same column temp`,
    `error ${at} field “D” uses the name column Name`,
    `error ${at} field “CONSTRUCTOR” has no column`,
    `warning ${at} column map names unknown field "e"`,
  ])
})

test('state labels belong to integer tags, one for each value', () => {
  // The repeated 3 is reported even though the tag is no integer: the two checks do not depend on
  // each other. The plain speed tag has no states and gives nothing.
  const states = [3, 4, 3].map((value) => ({ value, label: 'x' }))
  expect(problemsOf({ tags: [speed, { ...speed, name: 'On', dataType: 'bool', states }] })).toEqual([
    'warning tags.1.states: Tag On: state labels apply to integer tags only (this one is bool)',
    'warning tags.1.states: Tag On: value 3 has two labels',
  ])
})

test('tables are found at any depth, with their queries and patterns', () => {
  // Fills in the position and size, which play no part in these checks.
  const element = (id: string, type: string, props: object, more: object = {}) => {
    return { id, type, x: 0, y: 0, w: 10, h: 10, props, ...more }
  }
  // The second table has no name, so its id stands in, and being hidden does not spare it. Its two
  // blank entries, '' and 7, give one warning. The third has 41 exclude entries, and the last is
  // still checked although it lies beyond the limit of 32.
  const tables = [
    element('t1', 'core.table', { rowSource: 'query' }, { name: 'List' }),
    element(
      't2',
      'core.table',
      { rowSource: 'query', query: 'gone', patterns: ['A*', '', 7] },
      { hidden: true },
    ),
    element('t3', 'core.table', { exclude: [...Array(40).fill('x'), 'y'.repeat(201)] }),
  ]
  // The tables sit inside a group, so that they are found only if the search goes down into
  // children.
  const elements = [element('box', 'core.group', {}, { children: tables })]
  const at = 'screens.0.elements.0.children'
  expect(problemsOf({ screens: [{ id: 's', name: 'Main', elements }] })).toEqual([
    `warning ${at}.0: Main/List: rows come from a query, but none is chosen`,
    `warning ${at}.1: Main/t2: unknown query "gone"`,
    `warning ${at}.1: Main/t2: an empty pattern is ignored`,
    `warning ${at}.2: Main/t3: at most 32 exclude; the others are ignored`,
    `warning ${at}.2: Main/t3: pattern "${'y'.repeat(40)}": A pattern has at most 200 characters`,
  ])
})
