/*
 * Shows the recorded course of the chosen tags, either following the present or held still by a
 * pause or a zoom. Two polls feed one chart: the first asks for the whole range, the second only
 * for the zoomed part, in finer detail. The wide answer fills in until a closer one covers the
 * zoom. The CSV export takes its time from the wide answer, so a zoom does not narrow it.
 */
import { Button, Segmented } from '@zelmora/ui'
import { useEngine, useEngineHeard } from '@zelmora/widgets'
import Download from 'lucide-react/icons/download'
import RefreshCw from 'lucide-react/icons/refresh-cw'
import Unplug from 'lucide-react/icons/unplug'
import { useState } from 'react'
import { usePoll, useRt } from '../page-context.ts'
import { MAX_POINTS, type TimeSpan, type TrendAnswer, TrendChart } from './trend-chart.tsx'
import { exportTrend } from './trend-export.ts'
import { firstPens, penCandidates, penColor, withPenToggled } from './trend-pens.ts'
import './pages.css'
import './trends.css'

/** In seconds. */
export const RANGES = [
  { value: '900', label: '15 min' },
  { value: '3600', label: '1 h' },
  { value: '28800', label: '8 h' },
  { value: '86400', label: '24 h' },
  { value: '604800', label: '7 d' },
] as const

const REFRESH_MS = 3000

export function TrendsPage() {
  const { project } = useRt()
  const client = useEngine()
  // Read from the project on the first render only; after that the selection changes just by the
  // checkboxes.
  const [selection, setSelection] = useState(() => firstPens(project))
  const [range, setRange] = useState<(typeof RANGES)[number]['value']>('900')
  const [isPaused, setPaused] = useState(false)
  const [zoom, setZoom] = useState<TimeSpan>()
  const isHeard = useEngineHeard()
  // What the operator has asked for. `isLive` also needs the engine to be heard, so a lost
  // connection changes the button but not this choice.
  const isFollowing = !isPaused && !zoom
  const isLive = isFollowing && isHeard
  const { answer } = usePoll<TrendAnswer>({
    every: isPaused ? undefined : REFRESH_MS,
    question: JSON.stringify([range, selection]),
    follows: zoom,
    async ask(call, last): Promise<TrendAnswer> {
      // While zoomed, the wide answer is kept as it is, so the range does not move on beneath the
      // zoom.
      if (zoom && last) return last
      // A pen that is added to a paused or zoomed chart needs the time that the others show.
      const to = isFollowing || !answer ? Date.now() : answer.to
      // Seconds become milliseconds. A chart paused at 10,000,000 with the range `3600` begins at
      // 6,400,000: the end stays and only the beginning moves.
      const from = to - Number(range) * 1000
      const asked = { tags: selection, from, to, maxPoints: MAX_POINTS }
      // With no pens the engine is not asked, but the time span is still returned and the chart
      // keeps its axis.
      return { from, to, series: selection.length > 0 ? await call('hist.query', asked) : [] }
    },
  })
  // The extremes of a week do not tell the course of one of its hours.
  const { answer: closer } = usePoll<TrendAnswer | undefined>({
    every: zoom && REFRESH_MS,
    question: JSON.stringify([zoom, selection]),
    async ask(call, last) {
      // What is past stays as it is: only a failure is asked again.
      if (!zoom || last) return last
      const asked = { tags: selection, ...zoom, maxPoints: MAX_POINTS, withEnds: true }
      return { ...zoom, series: selection.length > 0 ? await call('hist.query', asked) : [] }
    },
  })
  // An answer that reaches beyond the zoom on both sides still serves: one for 100 to 200 covers a
  // zoom to 120 to 150, but not one to 50 to 150, which falls back to the wide answer.
  const isCloser = zoom && closer && closer.from <= zoom.from && closer.to >= zoom.to
  const shown = isCloser ? closer : answer
  // Covering is not enough here: until the answer's ends equal those of the zoom, its points were
  // picked for another span. No answer at all counts as rough too.
  const isRough = zoom !== undefined && (shown?.from !== zoom.from || shown.to !== zoom.to)

  const candidates = penCandidates(project)
  const series = shown?.series ?? []
  // Counts the points received for all shown pens together, so after any reduction by the
  // historian.
  const samples = series.reduce((sum, { ts }) => sum + ts.length, 0)
  const decimated = series.some(({ decimated }) => decimated) ? ' (min/max decimated)' : ''
  const labelOf = (name: string) => {
    const units = project?.tags.find((tag) => tag.name === name)?.units
    return units ? `${name} (${units})` : name
  }
  // The zoom is a part of the former range and goes with it. A pause stays.
  const chooseRange = (chosen: typeof range) => {
    setRange(chosen)
    setZoom(undefined)
  }
  // Clears the zoom both ways, since a zoom alone already stops the following: resuming with it
  // left in place would have no effect.
  const follow = (isWanted: boolean) => {
    setPaused(!isWanted)
    setZoom(undefined)
  }
  return (
    <div className="zm-page fills zm-trends">
      <header>
        <h1>Trends</h1>
        <Segmented aria-label="Range" value={range} onChange={chooseRange} options={RANGES} />
        <div className="actions">
          <Button
            className="live"
            aria-pressed={isLive}
            disabled={!isHeard}
            onClick={() => follow(!isFollowing)}
          >
            {isLive && <i className="zm-dot" />}
            {!isHeard && <Unplug aria-hidden size={14} />}
            {isHeard && !isLive && <RefreshCw aria-hidden size={14} />}
            {isLive ? 'Live' : isHeard ? 'Paused' : 'No connection'}
          </Button>
          <Button
            disabled={series.length === 0}
            onClick={() => client && answer && exportTrend(client, selection, answer)}
          >
            <Download aria-hidden size={16} />
            Export CSV
          </Button>
        </div>
      </header>
      <div className="zm-beside grow">
        <section className="zm-section">
          <header>
            <h2>Historized tags</h2>
          </header>
          {candidates.length === 0 && <p className="body note">No tags have history enabled.</p>}
          <ul className="pens">
            {candidates.map(({ name, description }) => {
              // The place among the selected pens decides the colour. With `A`, `B` and `C`
              // checked, unchecking `A` moves `B` from 1 to 0, and it takes over the colour of
              // `A`.
              const place = selection.indexOf(name)
              return (
                <li key={name}>
                  <label>
                    <input
                      type="checkbox"
                      checked={place >= 0}
                      onChange={() => setSelection(withPenToggled(selection, name))}
                    />
                    <i style={{ background: place >= 0 ? penColor(place) : 'transparent' }} />
                    <span className="name">
                      <strong>{description || name}</strong>
                      <span className="zm-mono">{name}</span>
                    </span>
                  </label>
                </li>
              )
            })}
          </ul>
        </section>
        <section className="zm-section chart">
          {shown && (
            <TrendChart
              answer={shown}
              isRough={isRough}
              zoom={zoom}
              onZoom={setZoom}
              labelOf={labelOf}
              locale={project?.settings.locale}
            />
          )}
          <footer className="note">
            {samples} samples from the historian{decimated}. Drag to zoom, double-click to reset.
          </footer>
        </section>
      </div>
    </div>
  )
}
