import { finiteNumber } from '@zelmora/basics'
import { scaledPx } from '@zelmora/project-schema'
import { ChartLineIcon } from 'lucide-react'
import { type CSSProperties, type MouseEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { fs } from '../../paint/text-style.ts'
import { textWidth } from '../../screen/text-measure.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { P, type WidgetDef } from '../shared/definition.ts'
import { ControlBox } from '../shared/frames.tsx'
import { penColor } from '../shared/pen-colors.ts'
import { trendPens, y2TagNames } from '../shared/tag-lists.ts'
import { TagName, tellingParts } from '../shared/tag-name.tsx'
import { fitColumns, fitLine } from '../shared/text-fit.ts'
import { SELECTED_PX, seenScale } from './chart.ts'
import { TrendData } from './trend-data.ts'
import { drawTrend, type TrendPlot, type TrendView } from './trend-plot.ts'
import './trend.css'

export const trend: WidgetDef = {
  type: 'core.trend',
  name: 'Trend',
  category: 'Data',
  icon: ChartLineIcon,
  size: [520, 220],
  description: 'Real-time and historical values, with the past filled in from the historian',
  props: [
    { key: 'title', label: 'Title', kind: 'text', default: 'Trend' },
    { key: 'tags', label: 'Pens (tags)', kind: 'tags', default: [], addLabel: 'Add pen' },
    { key: 'minutes', label: 'Time span (min)', kind: 'number', default: 10 },
    { key: 'min', label: 'Y min (auto if empty)', kind: 'number' },
    { key: 'max', label: 'Y max (auto if empty)', kind: 'number' },
    {
      key: 'colors',
      label: 'Pen colours',
      kind: 'rows',
      columns: [{ key: 'color', label: 'Colour', kind: 'color' }],
      help: 'One colour per pen. An empty row uses the default cycle.',
    },
    {
      key: 'y2',
      label: 'Right-axis pens',
      kind: 'tags',
      addLabel: 'Add pen',
      help:
        'Pens drawn on the right axis. A tag listed only here is plotted too. A tag also under Pens moves to the ' +
        'right axis. y2tags is the same list when this is empty.',
    },
    { key: 'y2min', label: 'Right Y min (auto if empty)', kind: 'number' },
    { key: 'y2max', label: 'Right Y max (auto if empty)', kind: 'number' },
  ],
  binds: [],
  render: Trend,
}

const DEFAULT_MINUTES = 10
/**
 * The size is measured at this interval: a stage may fit its screen to the window at any time, without its elements
 * being told.
 */
const MEASURE_MS = 250
const HEADER = 36
const FOOTER = 24
/** The times below the curves, and the gap above them. */
const TIMES = 30
const LEAST_CURVES = 40

/** Texts grow only as far as they leave room for the curves. */
function trendTextScale({ el, textScale }: WidgetCtx): number {
  return Math.min(textScale, Math.max(1, (el.h - LEAST_CURVES) / (HEADER + FOOTER + TIMES)))
}

function viewOf({ el: { props, w, h }, textScale, locale }: WidgetCtx): TrendView {
  const right = y2TagNames(props)
  const minutes = finiteNumber(props.minutes) ?? 0
  return {
    pens: trendPens(props).map((tag, index) => ({
      tag,
      color: penColor(index, props.colors),
      isRight: right.includes(tag),
    })),
    spanMs: (minutes > 0 ? minutes : DEFAULT_MINUTES) * 60_000,
    left: { min: finiteNumber(props.min), max: finiteNumber(props.max) },
    right: { min: finiteNumber(props.y2min), max: finiteNumber(props.y2max) },
    width: Math.max(40, w - 12),
    height: Math.max(32, h - scaledPx(HEADER, textScale) - scaledPx(FOOTER, textScale)),
    textScale,
    locale,
  }
}

function Trend(given: WidgetCtx) {
  const ctx = { ...given, textScale: trendTextScale(given) }
  const { client, mode } = ctx
  const view = viewOf(ctx)
  const plotBox = useRef<HTMLDivElement>(null)
  const readout = useRef<HTMLSpanElement>(null)
  const paused = useRef<HTMLSpanElement>(null)
  const plot = useRef<TrendPlot>(undefined)
  const [data] = useState(() => new TrendData())
  const [seen, setSeen] = useState(1)
  /** Where the last press on the plot went down and up. */
  const pressed = useRef({ from: 0, to: 0 })

  const key = JSON.stringify(view)
  useEffect(() => {
    const boxes = { plot: plotBox.current!, readout: readout.current!, paused: paused.current! }
    const drawn = drawTrend(boxes, JSON.parse(key), seen)
    plot.current = drawn
    const measure = () => setSeen(seenScale(plotBox.current!))
    measure()
    if (mode === 'design') {
      drawn.showSample()
      return drawn.destroy
    }
    const timer = setInterval(measure, MEASURE_MS)
    const stop = client ? drawn.follow(client, data) : undefined
    return () => {
      clearInterval(timer)
      stop?.()
      drawn.destroy()
    }
  }, [key, mode, client, data, seen])

  // A canvas keeps the colours that it was drawn with, and a paused trend is not drawn again.
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => plot.current?.redraw(), [ctx.project.settings.theme])

  const title = String(P<unknown>(ctx, 'title', ''))
  const room = ctx.el.w - 32
  const titleRoom = 0.45 * room
  const titleSize = fitLine(title, fs(ctx, 13), titleRoom)
  const names = view.pens.map(({ tag }) => tag)
  const parts = tellingParts(names)
  const legend = fitColumns(
    names,
    Math.min(fs(ctx, 12), titleSize),
    {
      w: room - Math.min(textWidth(title, titleSize), titleRoom),
      h: scaledPx(HEADER, view.textScale),
    },
    fs(ctx, 26),
  )
  return (
    <div className="hmi-trend hmi-data-card" style={{ '--zm-ts': view.textScale } as CSSProperties}>
      <header>
        <span className="title" style={{ fontSize: titleSize }}>
          {title}
        </span>
        <div
          className="legend"
          style={{ gridTemplateRows: `repeat(${legend.lines}, auto)`, fontSize: legend.size }}
        >
          {view.pens.map(({ tag, color }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a tag may be listed twice
            <span key={index} className="pen" title={tag}>
              <i style={{ background: color }} />
              <TagName parts={parts[index]!} />
            </span>
          ))}
        </div>
      </header>
      {/* A press here may begin a selection, and must not hold an output of an instance around the trend. A click that
          selects nothing still acts. */}
      {/* biome-ignore lint/a11y: the element around the plot takes the keys */}
      <div
        ref={plotBox}
        className="plot"
        style={{ width: view.width, height: view.height }}
        onPointerDown={(event: PointerEvent) => {
          event.stopPropagation()
          pressed.current = { from: event.clientX, to: event.clientX }
        }}
        onPointerUp={({ clientX }: PointerEvent) => {
          pressed.current.to = clientX
        }}
        onClick={(event: MouseEvent) => {
          const { from, to } = pressed.current
          if (hasNoPointer(event)) return
          event.stopPropagation()
          if (Math.abs(to - from) < SELECTED_PX) passOn(event)
        }}
      />
      <span ref={paused} className="paused" hidden>
        Paused
      </span>
      <footer>
        <span ref={readout} className="readout" hidden />
        <ControlBox className="reset">
          <button type="button" onClick={() => plot.current?.reset()}>
            Reset
          </button>
        </ControlBox>
      </footer>
    </div>
  )
}

/**
 * The screen has not been told of the press, and so takes no click of its pointer. It takes one without any, as from
 * assistive technology.
 */
function passOn({ currentTarget, clientX, clientY, detail }: MouseEvent): void {
  currentTarget.dispatchEvent(
    new globalThis.MouseEvent('click', { bubbles: true, cancelable: true, clientX, clientY, detail }),
  )
}

function hasNoPointer({ nativeEvent }: MouseEvent): boolean {
  return !(nativeEvent instanceof globalThis.PointerEvent) || nativeEvent.pointerId < 0
}
