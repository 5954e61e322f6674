import { PanelTopIcon } from 'lucide-react'
import type { WidgetCtx } from '../../widget-context.ts'
import { VISIBLE, type WidgetDef } from '../shared/definition.ts'
import { QueryTable } from './query-table.tsx'
import { DEFAULT_COLUMNS } from './rows.ts'
import { tableTextScale } from './sizes.ts'
import { TagTable } from './tag-table.tsx'
import '../alarms/alarms.css'
import './table.css'

export const table: WidgetDef = {
  type: 'core.table',
  name: 'Table',
  category: 'Data',
  icon: PanelTopIcon,
  size: [480, 240],
  description:
    'Tag grid: rows from a tag list, tag patterns, every tag, a TypeDef instance or a database query. Search, sort, ' +
    'pages or scroll, CSV export. Operators edit setpoint rows or every writable row with their rights.',
  props: [
    {
      key: 'rowSource',
      label: 'Rows',
      kind: 'select',
      default: 'tags',
      options: [
        { value: 'tags', label: 'Tags' },
        { value: 'pattern', label: 'Pattern' },
        { value: 'all', label: 'All tags' },
        { value: 'typeInstance', label: 'TypeDef instance' },
        { value: 'query', label: 'Database query' },
      ],
      help:
        'Tags: the list below. Pattern: tags whose names match. All tags: every project tag. TypeDef instance: the ' +
        'tags under a prefix. Database query: the rows of a query.',
    },
    {
      key: 'tags',
      label: 'Tags',
      kind: 'tags',
      default: [],
      help: 'The rows, in this order. Used when Rows is Tags.',
    },
    {
      key: 'patterns',
      label: 'Patterns',
      kind: 'tagPatterns',
      default: [],
      help:
        'One per line. * matches within one name part, ** across parts, ? one character. Pump1.* matches ' +
        'Pump1.Speed, not Pump1.Motor.Temp. Used when Rows is Pattern.',
    },
    {
      key: 'exclude',
      label: 'Exclude',
      kind: 'tagPatterns',
      default: [],
      help: 'Tags matching these are left out of Pattern and All tags rows.',
    },
    {
      key: 'instance',
      label: 'Instance',
      kind: 'text',
      default: '',
      help: 'TypeDef instance prefix. Used when Rows is TypeDef instance.',
    },
    {
      key: 'query',
      label: 'Query',
      kind: 'dbQuery',
      default: '',
      help: 'A query from the Databases workspace. Used when Rows is Database query.',
    },
    {
      key: 'queryColumns',
      label: 'Query columns',
      kind: 'rows',
      columns: [
        { key: 'column', label: 'Column' },
        { key: 'label', label: 'Header' },
      ],
      default: [],
      help: 'Result columns to show, in order, with their headers. Empty shows every column.',
    },
    {
      key: 'columns',
      label: 'Columns',
      kind: 'tableColumns',
      default: DEFAULT_COLUMNS,
      help: 'Shown in this order: name, description, value, unit, quality, timestamp, alarm, low, high.',
    },
    {
      key: 'edit',
      label: 'Editing',
      kind: 'select',
      default: 'setpoints',
      options: [
        { value: 'none', label: 'Read-only' },
        { value: 'setpoints', label: 'Setpoint rows' },
        { value: 'writable', label: 'Every writable tag' },
      ],
      help: "Writes need the operator's rights, the tag limits and confirmation; every write is audited.",
    },
    {
      key: 'setpoints',
      label: 'Setpoints',
      kind: 'tags',
      default: [],
      help: 'These rows can be edited when Editing is Setpoint rows. Min, max, and units come from the row or its tag.',
    },
    { key: 'search', label: 'Search box', kind: 'bool', default: true },
    {
      key: 'paging',
      label: 'Paging',
      kind: 'select',
      default: 'pages',
      options: [
        { value: 'pages', label: 'Pages' },
        { value: 'scroll', label: 'Scroll' },
      ],
    },
    {
      key: 'pageSize',
      label: 'Page size',
      kind: 'number',
      min: 1,
      default: 10,
      help: 'Rows per page. Used when Paging is Pages.',
    },
    {
      key: 'export',
      label: 'CSV export',
      kind: 'bool',
      default: false,
      help: 'Shows an Export CSV button: the rows of every page, as shown.',
    },
  ],
  binds: [VISIBLE],
  render: Table,
}

function Table(given: WidgetCtx) {
  const ctx = { ...given, textScale: tableTextScale(given) }
  return ctx.el.props.rowSource === 'query' ? <QueryTable ctx={ctx} /> : <TagTable ctx={ctx} />
}
