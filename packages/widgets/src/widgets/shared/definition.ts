import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import type { WidgetCtx } from '../../widget-context.ts'
import type { Choice } from '../../writes/write-intents.ts'

/** One type of screen element: what the project editor offers for it, and how it is drawn. */
export interface WidgetDef {
  /** As in the elements of a project: "core.<name>". */
  type: string
  name: string
  category: 'Basic' | 'Indicators' | 'Controls' | 'Process' | 'Data' | 'Layout'
  icon: LucideIcon
  /** Width and height of a new element. */
  size: [width: number, height: number]
  /** Whether the content is laid out at a reference size, and grows with its box. */
  scaleWithBox?: true
  clickable?: true
  accent?: 'outline'
  description: string
  props: PropSpec[]
  binds: BindSpec[]
  /** The widget's names for the values of its tag. Questions about a change use them, too. */
  valueNames?(ctx: Pick<WidgetCtx, 'el' | 'project' | 'locale'>): readonly Choice[]
  /** Draws the widget, which fills the whole box in its own pixels. */
  render(ctx: WidgetCtx): ReactNode
}

export interface Option {
  value: string
  label: string
}

interface ColumnSpec {
  key: string
  label: string
  /** Absent for text. */
  kind?: 'tag' | 'screen' | 'number' | 'color' | 'svg-id'
}

type PropKind =
  | 'text'
  | 'number'
  | 'bool'
  | 'select'
  | 'color'
  | 'rows'
  | 'tags'
  | 'tagPatterns'
  | 'tableColumns'
  | 'screen'
  | 'slot'
  | 'area'
  | 'class'
  | 'dbQuery'
  | 'asset'
  | 'points'
  | 'preview'

/** One property of an element. Projects hold whatever was written, so a drawing reads each with care. */
export interface PropSpec {
  key: string
  label: string
  kind: PropKind
  /** The value that the editor gives to a new element. For an absent property, a drawing has a fallback of its own. */
  default?: unknown
  options?: Option[]
  help?: string
  group?: 'Chrome' | 'Colours' | 'Preview'
  min?: number
  max?: number
  step?: number
  columns?: ColumnSpec[]
  rowsEditor?: 'levels' | 'alarmStates'
  addLabel?: string
}

export interface BindSpec {
  key: string
  label: string
  /** Absent for tags of any type. */
  types?: ('bool' | 'number' | 'string')[]
  /** Whether the widget itself writes the bound tag. */
  writes?: true
}

/** These two are applied to every element by the screen itself. */
export const VISIBLE: BindSpec = { key: 'visible', label: 'Visible when', types: ['bool'] }
export const COND: BindSpec[] = [VISIBLE, { key: 'enabled', label: 'Enabled when', types: ['bool'] }]

export const DESIGN_PREVIEW: PropSpec = {
  key: 'designState',
  label: 'Preview',
  kind: 'preview',
  group: 'Preview',
  help: 'Design only. Sample value, fault, and quality. Live mode uses the tags.',
}

const color = (key: string, label: string): PropSpec => ({ key, label, kind: 'color', group: 'Colours' })
const shown = (key: string, label: string): PropSpec => ({
  key,
  label,
  kind: 'bool',
  default: true,
  group: 'Chrome',
})

export const SHOW_LABEL = shown('showLabel', 'Show label')
export const SHOW_VALUE = shown('showValue', 'Show value')
export const CHROME_LABEL_STATUS: PropSpec[] = [SHOW_LABEL, shown('showStatus', 'Show status')]

export const CHROME_COLORS: PropSpec[] = [
  color('fillColor', 'Fill'),
  color('strokeColor', 'Stroke'),
  color('runningColor', 'Running'),
  color('faultColor', 'Fault'),
]

export const PIPE_COLOR_PROPS: PropSpec[] = [
  { ...color('pipeColor', 'Pipe'), default: 'var(--hmi-pipe)' },
  { ...color('flowColor', 'Flow'), default: 'var(--hmi-pipe-flow)' },
]

export const LEVEL_COLOR_PROPS: PropSpec[] = [
  color('normalColor', 'Normal'),
  color('warnColor', 'Warning'),
  color('alarmColor', 'Alarm'),
]

/** The warning and alarm limits of a widget that shows a number on a scale. */
export const LIMIT_PROPS: PropSpec[] = [
  { key: 'loLimit', label: 'Low (warning)', kind: 'number' },
  { key: 'hiLimit', label: 'High (warning)', kind: 'number' },
  { key: 'llLimit', label: 'Low-low (alarm)', kind: 'number' },
  { key: 'hhLimit', label: 'High-high (alarm)', kind: 'number' },
]

const designState = (source: string, [first, ...others]: [Option, ...Option[]]): PropSpec => ({
  key: 'designState',
  label: 'Design state',
  kind: 'select',
  default: first.value,
  options: [first, ...others],
  help: `Editor preview only. Live mode uses the ${source}.`,
  group: 'Chrome',
})

export const DESIGN_STATE_EQUIP = designState('Running and Fault tags', [
  { value: 'stopped', label: 'Stopped' },
  { value: 'running', label: 'Running' },
  { value: 'fault', label: 'Fault' },
])

export const DESIGN_STATE_VALVE = designState('Open tag', [
  { value: 'closed', label: 'Closed' },
  { value: 'open', label: 'Open' },
  { value: 'fault', label: 'Fault' },
])

/** An element's property; the fallback stands for one that is absent or null, not for 0, false or an empty text. */
export function P<Value>({ el }: Pick<WidgetCtx, 'el'>, key: string, fallback: Value): Value {
  return (el.props[key] ?? fallback) as Value
}

/** Only the value false hides a part of a widget. */
export function isShown({ el }: Pick<WidgetCtx, 'el'>, key: string): boolean {
  return el.props[key] !== false
}
