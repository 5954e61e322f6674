import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import type { WidgetCtx } from '../../widget-context.ts'

/** One type of screen element: what the project editor offers for it, and how it is drawn. */
export interface WidgetDef {
  /** As in the elements of a project: "core.<name>". */
  type: string
  name: string
  category: 'Basic' | 'Indicators' | 'Controls' | 'Process' | 'Data' | 'Layout'
  icon: LucideIcon
  /** Width and height of a new element. */
  size: [width: number, height: number]
  /** The content is laid out at a reference size and grows with its box. */
  scaleWithBox?: true
  clickable?: true
  accent?: 'outline'
  description: string
  props: PropSpec[]
  binds: BindSpec[]
  /** Draws over the whole box, in its own pixels. */
  render(ctx: WidgetCtx): ReactNode
}

export interface Option {
  value: string
  label: string
}

export interface ColumnSpec {
  key: string
  label: string
  /** Absent: text. */
  kind?: 'tag' | 'screen' | 'number' | 'color' | 'svg-id'
}

export type PropKind =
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
  /** What the editor gives a new element. A drawing has its own fallback for an absent property. */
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
  /** Absent: any. */
  types?: ('bool' | 'number' | 'string')[]
  /** The widget itself writes the bound tag. */
  writes?: true
}

export const COND: BindSpec[] = [
  { key: 'visible', label: 'Visible when', types: ['bool'] },
  { key: 'enabled', label: 'Enabled when', types: ['bool'] },
]

export const DESIGN_PREVIEW: PropSpec = {
  key: 'designState',
  label: 'Preview',
  kind: 'preview',
  group: 'Preview',
  help: 'Design only. Sample value, fault, and quality. Live mode uses the tags.',
}

/** An element's property; the fallback stands for one that is absent or null, not for 0, false or an empty text. */
export function P<Value>({ el }: Pick<WidgetCtx, 'el'>, key: string, fallback: Value): Value {
  return (el.props[key] ?? fallback) as Value
}
