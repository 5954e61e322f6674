/*
 * Draws one horizontal or vertical bar for each tag that is bound or listed. The tag names are
 * gathered first, and their order then decides the colour and the label of each bar. In live mode
 * the values come from the client and bring a quality mark with them; in any other mode samples
 * within the limits take their place and no mark is shown. Limits and values end up as a
 * percentage that the style sheet receives as `--length`.
 */
import { finiteNumber } from '@zelmora/basics'
import type { Vqt } from '@zelmora/plugin-api'
import { ChartColumnIcon } from 'lucide-react'
import { useTagsVersion } from '../engine/engine-hooks.ts'
import { QualityOverlay } from '../values/quality-overlay.tsx'
import { num, qualityMark } from '../values/value-format.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { VISIBLE, type WidgetDef } from './shared/definition.ts'
import { barFraction } from './shared/numbers.ts'
import { penColor } from './shared/pen-colors.ts'
import { designSample } from './shared/preview.ts'
import { parseTagList } from './shared/tag-lists.ts'
import { TagName, tellingParts } from './shared/tag-name.tsx'
import { L } from './shared/texts.ts'
import './bar-chart.css'

export const barChart: WidgetDef = {
  type: 'core.barChart',
  name: 'Bar chart',
  category: 'Data',
  icon: ChartColumnIcon,
  size: [320, 180],
  description: 'One bar per tag, horizontal or vertical, clamped to min and max.',
  props: [
    { key: 'label', label: 'Title', kind: 'text', default: 'Bars' },
    {
      key: 'tags',
      label: 'Tags',
      kind: 'tags',
      default: [],
      help: 'One bar per tag, after the bound Bar. A tag listed twice is drawn once.',
    },
    {
      key: 'orientation',
      label: 'Orientation',
      kind: 'select',
      default: 'vertical',
      options: [
        { value: 'vertical', label: 'Vertical' },
        { value: 'horizontal', label: 'Horizontal' },
      ],
    },
    { key: 'min', label: 'Min', kind: 'number', default: 0 },
    { key: 'max', label: 'Max', kind: 'number', default: 100 },
  ],
  binds: [VISIBLE, { key: 'a', label: 'Bar', types: ['number'] }],
  render: BarChart,
}

/** Bindings that decide how the chart looks, and do not show in it as values. */
const SKIP = ['visible', 'enabled', 'blink', 'color']

/** The tags of the bars: the bound ones, then the listed ones, each once. */
export function barTags({ el, bTag }: Pick<WidgetCtx, 'el' | 'bTag'>): string[] {
  // A binding without an entry in `bTag`, such as a plain expression, adds nothing, as flatMap
  // drops the empty array.
  const bound = Object.keys(el.bindings).flatMap((key) => (SKIP.includes(key) ? [] : (bTag[key] ?? [])))
  // A Set keeps the place where a tag was first added, so bound T with listed U, T, W gives T, U,
  // W.
  return [...new Set([...bound, ...parseTagList(el.props.tags)])]
}

/**
 * Each limit falls back by itself: a min of 'low' and a max of '20' give 0 and 20. Nothing here
 * puts the two in order.
 */
export function barLimits(props: Readonly<Record<string, unknown>>): { min: number; max: number } {
  return { min: finiteNumber(props.min) ?? 0, max: finiteNumber(props.max) ?? 100 }
}

/**
 * Stands in for the quality where there is no usable value to take it from.
 */
const UNKNOWN: Pick<Vqt, 'q'> = { q: 'uncertain' }

function BarChart(ctx: WidgetCtx) {
  const { client, mode } = ctx
  const { label, orientation, ...props } = ctx.el.props
  const isLive = mode === 'live'
  const names = barTags(ctx)
  // The hook is called in every mode, as React requires; outside live mode it gets no tags to
  // follow.
  useTagsVersion(isLive ? names : [])
  const { min, max } = barLimits(props)
  const title = L(ctx, typeof label === 'string' ? label : 'Bars')
  const parts = tellingParts(names)

  const bars = names.map((name, index) => {
    const vqt = isLive ? client?.values.get(name) : undefined
    const value = isLive ? num(vqt) : sampleOf(ctx, name, { min, max })
    // Until the engine has answered, a missing value is no sign of a fault.
    const doubt = isLive && client?.answered(name) ? (vqt ?? UNKNOWN) : undefined
    // A value of good quality that is not a number would leave an empty bar without any sign, so
    // it is marked as uncertain.
    const mark = qualityMark(value === undefined && doubt?.q === 'good' ? UNKNOWN : doubt)
    // No value draws an empty track. The share is rounded to a tenth of a percent below: 1/3
    // becomes 33.3%.
    const share = value === undefined ? 0 : barFraction(value, min, max)
    return {
      name,
      color: penColor(index),
      length: `${Math.round(share * 1000) / 10}%`,
      mark,
      title: vqt?.sub,
    }
  })
  return (
    <div className="hmi-bar-chart">
      {title && <div className="title">{title}</div>}
      <div className={orientation === 'horizontal' ? 'bars horizontal' : 'bars'}>
        {bars.map(({ name, color, length, mark, title }, index) => (
          <div key={name} className="bar">
            <div className="name">
              <TagName parts={parts[index]!} />
            </div>
            <div className="track">
              <div className="fill" style={{ '--length': length, background: color } as object} />
              <QualityOverlay {...(mark && { mark, title })} />
            </div>
          </div>
        ))}
      </div>
    </div>
  )
}

/**
 * Samples that are not numbers become `undefined`, which draws an empty bar.
 */
function sampleOf(ctx: WidgetCtx, name: string, range: { min: number; max: number }): number | undefined {
  const sample = designSample(ctx.tag(name), range)
  return typeof sample === 'number' ? sample : undefined
}
