/*
 * Shows one bound value as large as its box allows, with a label, units and an optional curve of
 * recent values. The value is first turned into text, then the space left by the frame, label and
 * curve sets a size for the number, and the text is fitted to the width. The label is sized last,
 * from what the number leaves. Live mode reads the bound value, other modes a preview value, and
 * the curve is drawn in live mode only.
 */
import { scaledPx } from '@zelmora/project-schema'
import { HashIcon } from 'lucide-react'
import type { HistoryPoint } from '../engine/engine-client.ts'
import { fs } from '../paint/text-style.ts'
import { fmtValue } from '../values/value-format.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { DESIGN_PREVIEW, P, type WidgetDef } from './shared/definition.ts'
import { QualityBox } from './shared/frames.tsx'
import { units } from './shared/numbers.ts'
import { dv } from './shared/preview.ts'
import { fitLine, fitNumber, READABLE_SIZE } from './shared/text-fit.ts'
import { L } from './shared/texts.ts'
import './value-display.css'

export const value: WidgetDef = {
  type: 'core.value',
  name: 'Value',
  category: 'Indicators',
  icon: HashIcon,
  size: [180, 76],
  scaleWithBox: true,
  description: 'Numeric/text value with units and quality',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'Value' },
    { key: 'units', label: 'Units (override)', kind: 'text' },
    { key: 'decimals', label: 'Decimals (override)', kind: 'number', min: 0, max: 10, step: 1 },
    { key: 'valueFormat', label: 'Value format (e.g. 0.00)', kind: 'text' },
    { key: 'sparkline', label: 'Sparkline', kind: 'bool', default: false },
    { key: 'compact', label: 'Compact (no box)', kind: 'bool', default: false },
    DESIGN_PREVIEW,
  ],
  binds: [{ key: 'value', label: 'Value' }],
  render: ValueDisplay,
}

const SPARKLINE_POINTS = 120

function ValueDisplay(ctx: WidgetCtx) {
  const { el, mode, locale, textScale } = ctx
  const { decimals, valueFormat } = el.props
  const isCompact = P<unknown>(ctx, 'compact', false) === true
  const hasLine = P<unknown>(ctx, 'sparkline', false) === true
  const shown = mode === 'live' ? ctx.b.value : dv(ctx, 'value')
  const tag = ctx.tag(ctx.bTag.value)
  // Props of the wrong type are passed as undefined, so they count as not set.
  const text = fmtValue(
    shown,
    tag,
    typeof decimals === 'number' ? decimals : undefined,
    typeof valueFormat === 'string' ? valueFormat : undefined,
    locale,
    { units: '' },
  )
  // A boolean is shown without units, even if its tag or the widget has some.
  const unitsText = typeof shown?.v === 'boolean' ? '' : units(ctx)
  const share = !isCompact ? 0.4 : hasLine ? 0.34 : 0.46
  const room = isCompact ? { w: el.w, h: el.h } : { w: el.w - 30, h: el.h - 14 }
  // An empty label is kept, because `??` skips only null and undefined, while an empty description
  // counts as none.
  const label = L(ctx, el.props.label ?? (tag?.description || undefined), 'Value')
  const height = room.h - (label ? fs(ctx, 2) : 0) - (hasLine ? 18 : 0)
  // The smallest of three limits wins, but never less than 14. A boxed 180 by 76 widget gets 76 *
  // 0.4 = 30.4 from its height and 180 / 5.2 = 34.6 from its width, so 30.4. With a label and
  // curve, and 2 from `fs(ctx, 2)`, the height left is 62 - 2 - 18 = 42, and (42 - 16.25) / 1.1 =
  // 23.4 wins.
  const size = Math.max(14, Math.min(el.h * share, el.w / 5.2, (height - (label ? 13 * 1.25 : 0)) / 1.1))
  // The number fills its box whatever the text scale is, while its units follow the scale.
  const unitsSize = Math.max(READABLE_SIZE, 0.5 * textScale * size)
  const reading =
    typeof shown?.v === 'string'
      ? { caption: text, units: unitsText, size: fitLine(text, size, room.w, 14), unitsSize }
      : fitNumber({ caption: text, units: unitsText, size, unitsSize }, room.w)
  // The label takes no room from the number, which is what people look for.
  const labelSize = Math.min(fs(ctx, 13), Math.max(13, (height - 1.1 * size) / 1.25))
  const className = `hmi-value${isCompact ? ' compact' : ''}${hasLine ? ' lined' : ''}`
  return (
    <QualityBox ctx={ctx} className={className}>
      <div className="label" style={{ fontSize: fitLine(label, labelSize, room.w, 13) }}>
        {label}
      </div>
      <div
        className={`reading${typeof shown?.v === 'string' ? ' text' : ''}`}
        style={{ fontSize: reading.size }}
      >
        <span className="hmi-main-text">{reading.caption}</span>
        {reading.units && (
          <span className="units" style={{ fontSize: reading.unitsSize }}>
            {reading.units}
          </span>
        )}
      </div>
      {hasLine && mode === 'live' && (
        <div className="line">
          <Spark data={ctx.history(ctx.bTag.value).slice(-SPARKLINE_POINTS)} />
        </div>
      )}
    </QualityBox>
  )
}

/** A small curve of the latest values, evenly spaced. Without a good value there is a gap. */
function Spark({ data }: { data: readonly HistoryPoint[] }) {
  const good = data.filter(({ bad }) => !bad).map(({ v }) => v)
  // Two good points also guarantee that `data.length - 1` below is not zero.
  if (good.length < 2) return null
  const low = Math.min(...good)
  // A flat curve has a range of 0, which would give 0 / 0. With 1 instead, it runs along the
  // bottom at y = 13.
  const range = Math.max(...good) - low || 1
  // Bad points keep their place in x, so a gap is as wide as the time steps it covers. The values
  // 10, bad, 20, 15 have low 10 and range 10: the curve starts at y = 13, breaks, starts again at
  // y = 1 and ends at y = 7.
  const line = data.map(({ v, bad }, index) => {
    if (bad) return ''
    // After a gap the path must move, not draw, or a line would bridge the bad points.
    const isStart = index === 0 || data[index - 1]!.bad
    const x = scaledPx(index / (data.length - 1), 100)
    // The values span y = 1 to 13 of the 14 units, which leaves a margin of 1 for the stroke.
    const y = scaledPx(14 - ((v - low) / range) * 12 - 1, 1)
    return `${isStart ? 'M' : 'L'}${x} ${y}`
  })
  return (
    <svg className="hmi-spark" viewBox="0 0 100 14" preserveAspectRatio="none" aria-hidden>
      <path d={line.join('')} vectorEffect="non-scaling-stroke" />
    </svg>
  )
}
