import type { Series } from '@zelmora/plugin-api'
import { formatPenValue } from '@zelmora/project-schema'
import {
  type AxisLook,
  alignCourses,
  canvasColor,
  formatTrendTime,
  recordedCourse,
  seenScale,
  setAxisFonts,
  TIME_SELECTION,
  timeAxis,
  valueAxis,
  valueScale,
  zoomByTouch,
} from '@zelmora/widgets'
import { useEffect, useRef, useState } from 'react'
import uPlot from 'uplot'
import { fmtDateTime } from '../page-context.ts'
import { penColor, valueAt } from './trend-pens.ts'

/** In milliseconds since 1970. */
export interface TimeSpan {
  from: number
  to: number
}

/** Points of one pen. The historian reduces longer series to their extremes. */
export const MAX_POINTS = 1200

/** One answer of the historian, with the time that was asked for. */
export interface TrendAnswer extends TimeSpan {
  series: Series[]
}

interface TrendChartProps {
  answer: TrendAnswer
  /** The part of the answer that is shown, where that is not all. */
  zoom: TimeSpan | undefined
  /** The shown part has not been asked for by itself yet. */
  isRough: boolean
  onZoom(zoom: TimeSpan | undefined): void
  /** A tag's name, with its units where it has some. */
  labelOf(tag: string): string
  locale: string | undefined
}

const FONT_SIZE = 11

/** The course of all pens on one value axis, and below the chart their values at the cursor. */
export function TrendChart({ answer, zoom, isRough, onZoom, labelOf, locale }: TrendChartProps) {
  const box = useRef<HTMLDivElement>(null)
  const chart = useRef<uPlot>(undefined)
  const [cursorTime, setCursorTime] = useState<number>()
  const [seen, setSeen] = useState(1)
  const pens = answer.series.length

  useEffect(() => {
    const area = box.current!
    const drawn = new uPlot(
      chartOptions(pens, seen, locale, {
        onCursor: (chart) => {
          const left = chart.cursor.left ?? -1
          setCursorTime(left < 0 ? undefined : chart.posToVal(left, 'x'))
        },
        onZoom,
      }),
      [[], ...Array.from({ length: pens }, () => [])],
      area,
    )
    drawn.root.style.transform = `scale(${1 / seen})`
    chart.current = drawn
    const resized = new ResizeObserver(() =>
      drawn.setSize({ width: area.clientWidth * seen, height: area.clientHeight * seen }),
    )
    resized.observe(area)
    // A canvas keeps the colours that it was drawn with, and a paused chart is not drawn again.
    const themed = new MutationObserver(() => drawn.redraw())
    themed.observe(document.documentElement, { attributeFilter: ['data-theme'] })
    return () => {
      resized.disconnect()
      themed.disconnect()
      drawn.destroy()
    }
  }, [pens, seen, locale, onZoom])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new chart needs the data again
  useEffect(() => {
    setSeen(seenScale(box.current!))
    const drawn = chart.current!
    const draw = () => {
      // The historian gives two points for each bucket, its extremes.
      const bucketMs = (2 * (answer.to - answer.from)) / MAX_POINTS
      const courses = answer.series.map((series) => recordedCourse(series, bucketMs))
      drawn.batch(() => {
        drawn.setData(alignCourses(courses, false) as uPlot.AlignedData, false)
        const { from, to } = zoom ?? answer
        drawn.setScale('x', { min: from / 1000, max: to / 1000 })
      })
    }
    if (drawn.select.width === 0) return draw()
    // A selection that somebody is drawing would be lost.
    addEventListener('mouseup', draw, { once: true })
    return () => removeEventListener('mouseup', draw)
  }, [answer, zoom, pens, seen, locale])

  return (
    <>
      <div ref={box} className="plot" aria-busy={isRough} />
      <div className="legend">
        <span className="time">{cursorTime !== undefined && formatTrendTime(cursorTime)}</span>
        {answer.series.map((series, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a screen's trend may list a tag twice
          <span key={index}>
            <i style={{ background: penColor(index) }} />
            <span>{labelOf(series.tag)}</span>
            <strong>
              {cursorTime !== undefined && formatPenValue(valueAt(series, cursorTime * 1000), locale)}
            </strong>
          </span>
        ))}
      </div>
    </>
  )
}

function chartOptions(
  pens: number,
  seen: number,
  locale: string | undefined,
  { onCursor, onZoom }: { onCursor(chart: uPlot): void } & Pick<TrendChartProps, 'onZoom'>,
): uPlot.Options {
  const look: AxisLook = { textColor: 'var(--ui-muted)', lineColor: 'var(--ui-line)', scale: seen, locale }
  const ticks: uPlot.Axis.Ticks = {
    show: true,
    stroke: (chart) => canvasColor(chart, 'var(--ui-line-strong)'),
    width: seen,
    size: 4 * seen,
  }
  const times = timeAxis(look, 32)
  return {
    width: 0,
    height: 0,
    padding: [8 * seen, 24 * seen, 0, 0],
    legend: { show: false },
    scales: { x: { time: true }, y: valueScale({}) },
    axes: [
      {
        ...times,
        ticks,
        values: (_chart, splits, _axis, _space, step) => splits.map((at) => tickText(at, step)),
      },
      { ...valueAxis(look, 48, {}), ticks },
    ],
    series: [
      {},
      ...Array.from(
        { length: pens },
        (_, index): uPlot.Series => ({
          stroke: penColor(index),
          width: 1.5 * seen,
          points: { show: false },
          spanGaps: false,
        }),
      ),
    ],
    cursor: {
      y: false,
      drag: TIME_SELECTION,
      points: { size: 6 * seen },
      hover: { prox: 24 * seen },
      bind: {
        dblclick: () => () => {
          onZoom(undefined)
          return null
        },
      },
    },
    hooks: {
      init: [(chart) => setAxisFonts(chart, FONT_SIZE * seen)],
      ready: [zoomByTouch],
      setCursor: [onCursor],
      setSelect: [
        (chart) => {
          const { left, width } = chart.select
          const timeAt = (position: number) => chart.posToVal(position, 'x') * 1000
          if (width > 0) onZoom({ from: timeAt(left), to: timeAt(left + width) })
        },
      ],
    },
  }
}

/** Midnight is written as its date, since a week has seven midnights. `step`: seconds between two ticks. */
export function tickText(seconds: number, step: number): string {
  const text = fmtDateTime(seconds * 1000)
  if (text.endsWith('00:00:00')) return text.slice(5, 10)
  return text.slice(11, step < 60 ? undefined : 16)
}
