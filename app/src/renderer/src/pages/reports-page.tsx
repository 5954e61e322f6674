/*
 * Lets the operator choose one of the project's reports, has the engine run it and previews the
 * answer as a sheet of paper. The answer of a run is kept in state, and the preview, the CSV and
 * the PDF are all taken from it, so an export holds what was previewed without a second run.
 * Choosing a report drops that answer, and one that arrives after another report was chosen is
 * thrown away.
 */
import type { ReportData, ReportOutput } from '@zelmora/plugin-api'
import { REPORT_PERIOD_LABELS } from '@zelmora/project-schema'
import { Button, EmptyState, toast } from '@zelmora/ui'
import { failureOf, useEngine } from '@zelmora/widgets'
import Download from 'lucide-react/icons/download'
import FileSpreadsheet from 'lucide-react/icons/file-spreadsheet'
import FileText from 'lucide-react/icons/file-text'
import Play from 'lucide-react/icons/play'
import { useEffect, useRef, useState } from 'react'
import { saveCsv } from '../csv-export.ts'
import { saveOrTell } from '../host.ts'
import { useRt } from '../page-context.ts'
import './pages.css'
import './reports.css'

export function ReportsPage() {
  const client = useEngine()
  const { project } = useRt()
  const reports = project?.reports ?? []
  // With no reports in the project, `selected` below stays undefined and the run button disabled.
  const [selectedId, setSelectedId] = useState(reports[0]?.id ?? '')
  const [output, setOutput] = useState<ReportOutput>()
  const [isRunning, setRunning] = useState(false)
  // A waiting run still sees the `selectedId` of the render that started it, while the ref holds
  // the newest one. Started for `a` with `b` chosen meanwhile, the run finds `b` here and drops
  // its answer.
  const shownId = useRef(selectedId)
  useEffect(() => {
    shownId.current = selectedId
  }, [selectedId])

  const selected = reports.find(({ id }) => id === selectedId)
  // Clearing the answer also disables both exports. A click on the report that is already chosen
  // clears it too.
  const choose = (id: string) => {
    setSelectedId(id)
    setOutput(undefined)
  }
  const run = async () => {
    // Leaves before the running flag is set, since nothing would clear it again.
    if (!client) return
    setRunning(true)
    try {
      const language = project?.settings.locale
      const answer = await client.call('reports.run', { reportId: selectedId, language })
      // The user may have chosen another report, under whose name this one must not stand.
      if (shownId.current === selectedId) setOutput(answer)
    } catch (failure) {
      toast('err', 'Report failed', failureOf(failure).message)
    }
    // Reached after success and failure alike, because the catch does not throw again. The flag
    // belongs to no single report: after another is chosen, its run must still wait for this
    // answer.
    setRunning(false)
  }
  const savePdf = async ({ data, html }: ReportOutput) => {
    const name = fileName(data, 'pdf')
    const path = await saveOrTell((host) => host.savePdf({ name, html }))
    if (path !== null) toast('ok', 'PDF saved', path)
  }
  return (
    <div className="zm-page fills zm-reports">
      <header>
        <h1>Reports</h1>
      </header>
      <div className="zm-beside grow">
        <section className="zm-section">
          <header>
            <h2>Available reports</h2>
          </header>
          {reports.length === 0 && <p className="body note">No reports defined in the project.</p>}
          <ul className="zm-side-list">
            {reports.map(({ id, name, period, blocks }) => (
              <li key={id}>
                <button type="button" aria-current={id === selectedId} onClick={() => choose(id)}>
                  <FileText aria-hidden size={16} />
                  <strong>{name}</strong>
                  {REPORT_PERIOD_LABELS[period]} · {blocks.length} section(s)
                </button>
              </li>
            ))}
          </ul>
        </section>
        <section className="zm-section">
          <header>
            <h2>{selected?.name ?? 'Report'}</h2>
            <div className="actions">
              <Button variant="primary" disabled={!selected || isRunning} onClick={run}>
                <Play aria-hidden size={16} />
                {isRunning ? 'Running…' : 'Run report'}
              </Button>
              <Button
                disabled={!output}
                onClick={() => output && saveCsv(fileName(output.data, 'csv'), output.csv)}
              >
                <FileSpreadsheet aria-hidden size={16} />
                CSV
              </Button>
              <Button disabled={!output} onClick={() => output && savePdf(output)}>
                <Download aria-hidden size={16} />
                PDF
              </Button>
            </div>
          </header>
          {output ? (
            <Preview html={output.html} />
          ) : (
            <EmptyState className="grow" icon={<FileText aria-hidden size={20} />} title="No report yet">
              Run the report to preview it here, then export it as CSV or PDF.
            </EmptyState>
          )}
        </section>
      </div>
    </div>
  )
}

/** When the report was made, in UTC and to the minute. */
export function fileName({ id, generated }: Pick<ReportData, 'id' | 'generated'>, extension: string): string {
  // `2026-03-12T09:05:30.000Z` is cut to 16 characters and becomes `2026-03-12-09-05`, as Windows
  // allows no colon in file names. Two reports made within one minute share a stamp, and an
  // unreadable date throws a RangeError.
  const stamp = new Date(generated).toISOString().slice(0, 16).replace(/[T:]/g, '-')
  return `${id}-${stamp}.${extension}`
}

/**
 * A sheet of paper. It takes neither focus nor pointer: the window's own keys and dropped files must not end in it. So
 * it cannot scroll by itself and is as long as its report. The page can measure that since the sheet has the window's
 * origin, but no scripts run in it.
 */
function Preview({ html }: { html: string }) {
  const [height, setHeight] = useState(0)
  // Kept across renders so that the next load, or the unmount, can stop the observer of the last
  // load.
  const watch = useRef<ResizeObserver>(undefined)
  useEffect(() => () => watch.current?.disconnect(), [])
  const measure = (page: HTMLElement) => {
    watch.current?.disconnect()
    // An observer also reports once when it starts, which replaces the initial height of 0.
    // Rounding up keeps a last partial row of pixels: 840.2 becomes 841.
    watch.current = new ResizeObserver(() => setHeight(Math.ceil(page.getBoundingClientRect().height)))
    watch.current.observe(page)
  }
  return (
    <div className="desk">
      <div className="sheet">
        <iframe
          title="Report preview"
          sandbox="allow-same-origin"
          scrolling="no"
          tabIndex={-1}
          srcDoc={html}
          style={{ height }}
          onLoad={({ currentTarget }) => measure(currentTarget.contentDocument!.documentElement)}
        />
      </div>
    </div>
  )
}
