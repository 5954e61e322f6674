import { finiteNumber, isRecord } from '@zelmora/basics'
import type { ActiveAlarm, Vqt } from '@zelmora/plugin-api'
import {
  decimalsOf,
  fmtLocalMoment,
  formatNumber,
  isInService,
  isOperatorWritable,
  type Project,
  TABLE_MAX_ROWS,
  type Tag,
  tableListedTags,
  tableRowTags,
  tagPatternProblem,
} from '@zelmora/project-schema'
import {
  fmtValue,
  type QualityMark,
  qualityMark,
  qualityOf,
  stateName,
  tagStates,
} from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { alarmClassLook } from '../alarms/alarm-rows.ts'
import { setpointLimits, setpointUnits } from '../shared/numbers.ts'
import { designSample } from '../shared/preview.ts'
import { parseTagList } from '../shared/tag-lists.ts'
import type { SortValue, TableSort } from './order.ts'
import { searchable } from './search.ts'

/** Which rows a tag table has, and what their cells show. */

type Props = Readonly<Record<string, unknown>>

export const TABLE_COLUMNS = {
  name: 'Name',
  description: 'Description',
  value: 'Value',
  unit: 'Units',
  quality: 'Quality',
  timestamp: 'Time',
  alarm: 'Alarm',
  low: 'Low',
  high: 'High',
} as const
export type TableColumn = keyof typeof TABLE_COLUMNS

export const DEFAULT_COLUMNS: readonly TableColumn[] = ['name', 'value', 'unit', 'quality']

export function tableColumnsOf({ columns }: Props): readonly TableColumn[] {
  const items: unknown[] =
    typeof columns === 'string' ? columns.split(/[,\r\n]/) : Array.isArray(columns) ? columns : []
  const keys = items.map((item) => (typeof item === 'string' ? item.trim() : ''))
  const known = [...new Set(keys)].filter((key): key is TableColumn => Object.hasOwn(TABLE_COLUMNS, key))
  return known.length > 0 ? known : DEFAULT_COLUMNS
}

const ROW_SOURCES = ['tags', 'pattern', 'all', 'typeInstance', 'query'] as const
type RowSource = (typeof ROW_SOURCES)[number]

function tableRowSourceOf({ rowSource, instance }: Props): RowSource {
  const source = ROW_SOURCES.find((known) => known === rowSource) ?? 'tags'
  return source === 'typeInstance' && typeof instance !== 'string' ? 'tags' : source
}

export type TableEdit = 'none' | 'setpoints' | 'writable'

export function tableEditOf({ edit }: Props): TableEdit {
  return edit === 'none' || edit === 'writable' ? edit : 'setpoints'
}

/** A row of the table, without the value of its tag. */
export interface TableEntry {
  name: string
  /** Absent when the project does not have the tag. */
  tag: Tag | undefined
  description: string
  units: string
  /** Whether the row has an editor, which may still be disabled. */
  isEditable: boolean
  /** The limits for entries. */
  min: number | undefined
  max: number | undefined
  isWhole: boolean | undefined
}

interface TableEntries {
  source: RowSource
  entries: readonly TableEntry[]
  /** The number of tags before the table is cut to its longest length. */
  total: number
}

/** The rows of a tag table, with the settings that its element gives each of them. */
export function tableEntries(props: Props, project: Project, tag: WidgetCtx['tag']): TableEntries {
  const source = tableRowSourceOf(props)
  const names = tableRowTags(
    { ...props, rowSource: source },
    project.tags.map(({ name }) => name),
  )
  const settings = source === 'tags' ? rowSettings(props.tags) : undefined
  const setpoints = new Set(parseTagList(props.setpoints))
  const edit = tableEditOf(props)
  const entries = names.slice(0, TABLE_MAX_ROWS).map((name): TableEntry => {
    const own = settings?.get(name) ?? {}
    const known = tag(name)
    const isSetpoint = own.setpoint === true || setpoints.has(name)
    const { min, max, isWhole } = setpointLimits(own, known)
    return {
      name,
      tag: known,
      description: known?.description ?? '',
      units: typeof own.units === 'string' ? own.units : setpointUnits(undefined, known?.units),
      isEditable:
        edit === 'writable'
          ? known !== undefined && isOperatorWritable(known)
          : edit !== 'none' && isSetpoint,
      min,
      max,
      isWhole,
    }
  })
  return { source, entries, total: names.length }
}

/** The settings in a hand-made list of rows. When a tag is listed twice, the first row counts. */
function rowSettings(tags: unknown): Map<string, Readonly<Record<string, unknown>>> {
  const rows = Array.isArray(tags) ? tags : []
  const settings = new Map<string, Readonly<Record<string, unknown>>>()
  for (const row of rows) {
    const [name] = tableListedTags([row])
    if (name !== undefined && !settings.has(name)) settings.set(name, isRecord(row) ? row : {})
  }
  return settings
}

export type Editor = 'bool' | 'string' | 'states' | 'number'

export function editorOf({ tag, isEditable }: Pick<TableEntry, 'tag' | 'isEditable'>): Editor | undefined {
  if (!tag || !isEditable) return undefined
  if (tag.dataType === 'bool' || tag.dataType === 'string') return tag.dataType
  return tagStates(tag).length > 0 ? 'states' : 'number'
}

export interface TableAlarm {
  priority: number
  type: ActiveAlarm['type']
  acked: boolean
  color: string
  shape: ReturnType<typeof alarmClassLook>['shape']
}

const UNKNOWN_CLASS_COLOR = '#ffc53d'

/** The active alarm of each tag: the most urgent one, of equals one that nobody has acknowledged. */
export function tableAlarms(
  alarms: readonly ActiveAlarm[],
  { alarmClasses }: Pick<Project, 'alarmClasses'>,
): ReadonlyMap<string, TableAlarm> {
  const worst = new Map<string, ActiveAlarm>()
  for (const alarm of alarms) {
    if (!alarm.active || !isInService(alarm)) continue
    const kept = worst.get(alarm.tag)
    const isWorse =
      !kept ||
      alarm.priority < kept.priority ||
      (alarm.priority === kept.priority && kept.acked && !alarm.acked)
    if (isWorse) worst.set(alarm.tag, alarm)
  }
  return new Map(
    [...worst].map(([tag, { priority, type, acked, classId }]) => {
      const { color, shape } = alarmClassLook(alarmClasses, classId, UNKNOWN_CLASS_COLOR)
      return [tag, { priority, type, acked, color, shape }]
    }),
  )
}

export function alarmText({ type, acked }: Pick<TableAlarm, 'type' | 'acked'>): string {
  const name = type === 'digital' ? 'Digital' : type === 'quality' ? 'Quality' : type
  return `${name} ${acked ? 'Ack' : 'Unack'}`
}

/** The present value of a row. */
export function entrySample({ mode, client }: WidgetCtx, { name, tag }: TableEntry): Vqt | undefined {
  if (mode === 'live') return client?.values.get(name)
  const v = designSample(tag)
  return v === undefined ? undefined : { v, q: 'good', ts: 0 }
}

/** The texts of a row, for its cells and for the exported file. */
export interface TableRowView {
  value: Vqt['v'] | undefined
  /** Empty until the value is known. */
  display: string
  quality: Vqt['q']
  mark: QualityMark | undefined
  detail: string | undefined
  cells: Readonly<Record<TableColumn, string>>
}

const UNKNOWN: Pick<Vqt, 'q'> = { q: 'uncertain' }

export function tableRowView(
  entry: TableEntry,
  sample: Vqt | undefined,
  alarm: TableAlarm | undefined,
  { locale = 'en-US', now = Date.now() }: { locale?: string | undefined; now?: number } = {},
): TableRowView {
  const { name, description, units, tag } = entry
  const value = sample?.v ?? undefined
  const quality = qualityOf(sample)
  const display = value === undefined ? '' : tableValueText(value, tag, locale)
  const { low, high } = shownLimits(entry)
  const limitText = (limit: number | undefined) =>
    limit === undefined
      ? ''
      : formatNumber(locale, limit, { decimals: decimalsOf(limit, tag?.decimals ?? 1) })
  return {
    value,
    display,
    quality,
    mark: qualityMark(sample ?? UNKNOWN),
    detail: sample?.sub,
    cells: {
      name,
      description,
      value: display,
      unit: units,
      quality,
      timestamp: tableTimeText(sample?.ts, now),
      alarm: alarm ? `P${alarm.priority} ${alarmText(alarm)}` : '',
      low: limitText(low),
      high: limitText(high),
    },
  }
}

/** The limits that a row shows. Where a value can be entered, these are the limits for entries. */
function shownLimits({ isEditable, min, max, tag }: TableEntry): {
  low: number | undefined
  high: number | undefined
} {
  return isEditable ? { low: min, high: max } : { low: finiteNumber(tag?.min), high: finiteNumber(tag?.max) }
}

/** The names for the values of a bool. */
export const ON_OFF = [
  { value: 'true', label: 'On' },
  { value: 'false', label: 'Off' },
] as const

function tableValueText(value: Vqt['v'], tag: Tag | undefined, locale: string): string {
  const format = { units: '', onText: ON_OFF[0].label, offText: ON_OFF[1].label }
  return stateName(value, tag) ?? fmtValue({ v: value }, tag, undefined, undefined, locale, format)
}

function tableTimeText(ts: number | undefined, now: number): string {
  return !ts || !Number.isFinite(ts) || ts < 0 ? '' : fmtLocalMoment(ts, now)
}

/** The faults in the patterns, which the project's author has to mend. */
export function patternProblems(props: Props): string[] {
  const source = tableRowSourceOf(props)
  const problemsOf = (label: string, patterns: unknown) => {
    const items: unknown[] =
      typeof patterns === 'string' ? parseTagList(patterns) : Array.isArray(patterns) ? patterns : []
    return items.flatMap((item, index) => {
      const problem = tagPatternProblem(typeof item === 'string' ? item.trim() : '')
      return problem ? [`${label} ${index + 1}: ${problem}`] : []
    })
  }
  return [
    ...(source === 'pattern' ? problemsOf('Pattern', props.patterns) : []),
    ...(source === 'pattern' || source === 'all' ? problemsOf('Exclude', props.exclude) : []),
  ]
}

const EMPTY_NOTES: Readonly<Record<RowSource, string | undefined>> = {
  tags: 'Add tags to this table.',
  pattern: 'No tag matches these patterns.',
  all: 'This project has no tags yet.',
  typeInstance: 'No tag under this instance.',
  query: undefined,
}

/** The line of text under a tag table. `shown` is the number of rows that the search has found. */
export function tableNote(
  { source, entries, total }: TableEntries,
  shown: number,
  search: string,
  locale = 'en-US',
): string | undefined {
  if (total > TABLE_MAX_ROWS) {
    const [cap, all] = [TABLE_MAX_ROWS, total].map((count) => formatNumber(locale, count))
    return `Showing the first ${cap} of ${all} tags. Narrow the pattern.`
  }
  if (shown > 0) return undefined
  if (entries.length === 0) return EMPTY_NOTES[source]
  return search.trim() && `No row matches “${search.trim()}”.`
}

/** The columns whose content changes while the table is shown. */
const LIVE_KEYS: readonly TableColumn[] = ['value', 'quality', 'timestamp', 'alarm']

export function isLiveSort(sort: TableSort<TableColumn> | undefined): boolean {
  return sort !== undefined && LIVE_KEYS.includes(sort.key)
}

const QUALITY_RANK: Readonly<Record<Vqt['q'], number>> = { good: 0, uncertain: 1, bad: 2 }

export function sortValue(
  entry: TableEntry,
  key: TableColumn,
  sample: Vqt | undefined,
  alarm: TableAlarm | undefined,
): SortValue {
  switch (key) {
    case 'unit':
      return entry.units
    case 'value':
      return sample?.v
    case 'quality':
      return QUALITY_RANK[qualityOf(sample)]
    case 'timestamp':
      return sample?.ts || undefined
    case 'alarm':
      return alarm && alarm.priority * 2 + Number(alarm.acked)
    case 'low':
    case 'high':
      return shownLimits(entry)[key]
    default:
      return entry[key]
  }
}

export function filterEntries(entries: readonly TableEntry[], search: string): readonly TableEntry[] {
  const text = searchable(search.trim())
  if (text === '') return entries
  return entries.filter(
    ({ name, description }) => searchable(name).includes(text) || searchable(description).includes(text),
  )
}
