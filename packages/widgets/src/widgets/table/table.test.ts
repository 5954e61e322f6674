import type { ActiveAlarm, Vqt } from '@zelmora/plugin-api'
import { Project, SCHEMA_VERSION, type Tag } from '@zelmora/project-schema'
import { expect, test, vi } from 'vitest'
import type { WidgetCtx } from '../../widget-context.ts'
import { csvCell, csvFileName, tableCsv } from './csv.ts'
import { enteredValue, TableEditing } from './edit.ts'
import { pageSizeOf } from './frame.tsx'
import { pageOfRows, sortedPositions, toggleSort } from './order.ts'
import {
  filterEntries,
  sortValue,
  type TableEntry,
  tableAlarms,
  tableColumnsOf,
  tableEntries,
  tableNote,
  tableRowView,
} from './rows.ts'

const number = { dataType: 'float64', source: { type: 'memory' }, access: 'RW' }
const project = Project.parse({
  schemaVersion: SCHEMA_VERSION,
  id: 'plant',
  name: 'Plant',
  tags: [
    { ...number, name: 'Pump1.Speed', description: 'Feed pump', units: '%', min: 0, max: 100 },
    { ...number, name: 'Pump10.Speed', access: 'R' },
    { ...number, name: 'Pump2.Speed' },
    { ...number, name: 'Run', dataType: 'bool' },
    { ...number, name: 'Name', dataType: 'string' },
    { ...number, name: 'Mode', dataType: 'int16', states: [{ value: 1, label: 'Auto' }] },
  ],
  screens: [{ id: 'main', name: 'Main' }],
})
const tag = (name: string | undefined): Tag | undefined => project.tags.find((tag) => tag.name === name)
const entriesOf = (props: Record<string, unknown>) => tableEntries(props, project, tag)
const entryOf = (name: string, more: Record<string, unknown> = {}) =>
  entriesOf({ tags: [{ name, setpoint: true, ...more }] }).entries[0]!

test('a listed tag has one row, with the settings of its first one', () => {
  const { entries } = entriesOf({
    tags: [{ tag: 'Pump1.Speed', setpoint: true, min: '20', max: 500, units: '' }, 'Nowhere', 'Pump1.Speed'],
    setpoints: 'Pump2.Speed',
  })
  expect(entries).toMatchObject([
    { name: 'Pump1.Speed', isEditable: true, min: 20, max: 100, units: '', description: 'Feed pump' },
    { name: 'Nowhere', isEditable: false, description: '' },
  ])
})

test.each([
  ['a pattern', { rowSource: 'pattern', patterns: 'Pump*.Speed', exclude: ['Pump10.*'] }, 2],
  ['an instance', { rowSource: 'typeInstance', instance: ' Pump1 ' }, 1],
  ['an instance that is no text', { rowSource: 'typeInstance', instance: 5, tags: 'Run,Name' }, 2],
  ['every tag', { rowSource: 'all' }, 6],
])('the rows of %s', (_, props, count) => {
  expect(entriesOf(props).entries).toHaveLength(count)
})

test('settings that mean nothing fall back', () => {
  expect(tableColumnsOf({ columns: ['value', 'name', 'value', 'colour'] })).toEqual(['value', 'name'])
  expect(tableColumnsOf({ columns: 5 })).toEqual(['name', 'value', 'unit', 'quality'])
  expect([0, 'abc', undefined, 7.9, '25'].map((pageSize) => pageSizeOf({ pageSize }))).toEqual([
    10, 10, 10, 7, 25,
  ])
})

test('the note tells why there are no rows, and what was left out', () => {
  expect(tableNote({ source: 'all', entries: [], total: 12_345 }, 0, '')).toBe(
    'Showing the first 10,000 of 12,345 tags. Narrow the pattern.',
  )
  expect(tableNote(entriesOf({}), 0, '')).toBe('Add tags to this table.')
  expect(tableNote(entriesOf({ tags: 'Run' }), 0, ' x ')).toBe('No row matches “x”.')
  expect(tableNote(entriesOf({ tags: 'Run' }), 1, '')).toBeUndefined()
})

test('a row shows its value, when it was told and what is wrong', () => {
  const now = new Date(2026, 2, 12, 14, 0, 0).getTime()
  const yesterday = new Date(2026, 2, 11, 9, 5, 7).getTime()
  const sample: Vqt = { v: 1234.56, q: 'bad', ts: yesterday, sub: 'CommFailure' }
  const alarms = tableAlarms(
    [
      { tag: 'Pump1.Speed', priority: 2, acked: true, active: true, type: 'HI', classId: '' },
      { tag: 'Pump1.Speed', priority: 2, acked: false, active: true, type: 'HIHI', classId: '' },
      { tag: 'Pump1.Speed', priority: 1, acked: false, active: false, type: 'LO', classId: '' },
    ] as ActiveAlarm[],
    project,
  )
  const view = tableRowView(entryOf('Pump1.Speed'), sample, alarms.get('Pump1.Speed'), {
    locale: 'de-DE',
    now,
  })
  expect(view).toMatchObject({
    mark: 'COMM',
    cells: { value: '1.234,6', timestamp: '2026-03-11 09:05:07', alarm: 'P2 HIHI Unack', low: '0,0' },
  })
  expect(tableRowView(entryOf('Run'), undefined, undefined)).toMatchObject({ display: '', mark: '?' })
  expect(tableRowView(entryOf('Mode'), { v: 1, q: 'good', ts: now }, undefined, { now }).cells).toMatchObject(
    {
      value: 'Auto',
      timestamp: '14:00:00',
    },
  )
})

test('a limit is shown as it is, and not with the decimals of its value', () => {
  const entry = { ...entryOf('Pump1.Speed'), isEditable: true, min: 0.25, max: 0.5 }
  expect(tableRowView(entry, undefined, undefined).cells).toMatchObject({ low: '0.25', high: '0.5' })
})

test('rows are found by name and description', () => {
  const { entries } = entriesOf({ rowSource: 'all' })
  expect(filterEntries(entries, ' FEED ').map(({ name }) => name)).toEqual(['Pump1.Speed'])
  expect(filterEntries(entries, 'pump')).toHaveLength(3)
})

test('missing values stand last in both directions, and equal ones keep their order', () => {
  const values = [3, 'b10', null, true, 'b2', '', 3, 1]
  expect(sortedPositions(values, false)).toEqual([3, 7, 0, 6, 4, 1, 2, 5])
  expect(sortedPositions(values, true)).toEqual([1, 4, 0, 6, 3, 7, 2, 5])
  const alarm = { priority: 1, acked: true } as never
  expect(sortValue(entryOf('Run'), 'alarm', undefined, alarm)).toBe(3)
  expect(toggleSort(toggleSort(undefined, 'name'), 'name')).toEqual({ key: 'name', descending: true })
})

test('a page past the last one shows the last one', () => {
  expect(pageOfRows(25, 9, 10)).toEqual({ start: 20, end: 25, page: 2, pages: 3 })
  expect(pageOfRows(0, 9, 10)).toEqual({ start: 0, end: 0, page: 0, pages: 1 })
})

const ctx = {
  mode: 'live',
  canOperate: true,
  bTag: {},
  b: {},
  el: {},
  tag,
  client: { values: new Map(), session: { permissions: ['operate', 'setpoint'] } },
} as unknown as WidgetCtx

test.each<[string, TableEntry, string, string, unknown]>([
  ['a number', entryOf('Pump2.Speed'), '1,234.5', 'en-US', { value: 1234.5 }],
  ['a number in another notation', entryOf('Pump2.Speed'), '12.500,5', 'it-IT', { value: 12_500.5 }],
  ['a number with a point', entryOf('Pump2.Speed'), '28.5', 'de-DE', { value: 28.5 }],
  [
    'a number that could be a thousand times as much',
    entryOf('Pump2.Speed'),
    '28.500',
    'de-DE',
    { error: 'Pump2.Speed: "28.500" could be 28,5 or 28500. Enter one of these.' },
  ],
  [
    'a number as the next language writes it',
    entryOf('Pump2.Speed'),
    '28,500',
    'en-US',
    { error: 'Pump2.Speed: "28,500" could be 28.5 or 28500. Enter one of these.' },
  ],
  ['the only number of two that is possible', entryOf('Pump1.Speed'), '28.500', 'de-DE', { value: 28.5 }],
  [
    'a fraction for a tag of whole numbers',
    { ...entryOf('Pump2.Speed'), isWhole: true },
    '1,500',
    'de-DE',
    { title: 'No decimals' },
  ],
  ['no number', entryOf('Pump1.Speed'), ' abc ', 'en-US', { title: 'Not a number' }],
  ['nothing', entryOf('Pump1.Speed'), ' ', 'en-US', { title: 'Empty' }],
  [
    'too much',
    entryOf('Pump1.Speed'),
    '150',
    'en-US',
    { error: 'Pump1.Speed: 150 is out of range. Enter a value from 0 to 100 %.' },
  ],
  ['a value without a state', entryOf('Mode'), '2', 'en-US', { title: 'Not a state' }],
  ['a boolean', entryOf('Run'), 'on', 'en-US', { value: true }],
  ['a text', entryOf('Name'), ' A ', 'en-US', { value: ' A ' }],
  ['a long text', entryOf('Name'), 'x'.repeat(257), 'en-US', { title: 'Too long' }],
  ['a tag that cannot be written', entryOf('Pump10.Speed'), '1', 'en-US', { title: 'Not permitted' }],
  [
    'a row without an editor',
    entriesOf({ tags: 'Run' }).entries[0]!,
    '1',
    'en-US',
    { title: 'Not editable' },
  ],
])('entering %s', (_, entry, text, locale, result) => {
  expect(enteredValue({ ...ctx, locale }, 'setpoints', entry, text)).toMatchObject(result as object)
})

test('a text is not called On in the question about it', async () => {
  const write = vi.fn(async () => true)
  const editing = new TableEditing({ ...ctx, write }, 'writable', () => {})
  await editing.commit(entryOf('Name'), 'true', '')
  expect(write).toHaveBeenCalledWith('Name', 'true', undefined)
})

test('an exported file can be opened by a spreadsheet, and runs nothing there', () => {
  const cells = ['=1+2', '-5', '-1.234,5', '-1+2', '+49 30', 'a;b', 'a"b', '\rx', '-3e-7']
  expect(cells.map(csvCell)).toEqual([
    "'=1+2",
    '-5',
    '"-1.234,5"',
    "'-1+2",
    "'+49 30",
    '"a;b"',
    '"a""b"',
    '"\'\rx"',
    '-3e-7',
  ])
  expect(tableCsv(['Name'], [])).toBe('\uFEFFName\r\n')
  expect(csvFileName('Main screen/1', '', new Date(2026, 9, 11, 14, 5, 1))).toBe(
    'Main_screen_1-table-20261011-140501.csv',
  )
})
