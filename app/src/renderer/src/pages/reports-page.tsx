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
  const reports = useRt().project?.reports ?? []
  const [selectedId, setSelectedId] = useState(reports[0]?.id ?? '')
  const [output, setOutput] = useState<ReportOutput>()
  const [isRunning, setRunning] = useState(false)
  const shownId = useRef(selectedId)
  useEffect(() => {
    shownId.current = selectedId
  }, [selectedId])

  const selected = reports.find(({ id }) => id === selectedId)
  const choose = (id: string) => {
    setSelectedId(id)
    setOutput(undefined)
  }
  const run = async () => {
    if (!client) return
    setRunning(true)
    try {
      const answer = await client.call('reports.run', { reportId: selectedId })
      // It must not stand under another report's name.
      if (shownId.current === selectedId) setOutput(answer)
    } catch (failure) {
      toast('err', 'Report failed', failureOf(failure).message)
    }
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
                onClick={() => output && void saveCsv(fileName(output.data, 'csv'), output.csv)}
              >
                <FileSpreadsheet aria-hidden size={16} />
                CSV
              </Button>
              <Button disabled={!output} onClick={() => output && void savePdf(output)}>
                <Download aria-hidden size={16} />
                PDF
              </Button>
            </div>
          </header>
          {output ? (
            <Preview output={output} />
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
  const stamp = new Date(generated).toISOString().slice(0, 16).replace(/[T:]/g, '-')
  return `${id}-${stamp}.${extension}`
}

/**
 * A sheet of paper. It takes neither focus nor pointer: the window's own keys and dropped files must not end in it. So
 * it cannot scroll by itself and is as long as its report.
 */
function Preview({ output: { data, html } }: { output: ReportOutput }) {
  return (
    <div className="desk">
      <div className="sheet">
        <iframe
          title="Report preview"
          sandbox=""
          tabIndex={-1}
          srcDoc={html}
          style={{ height: previewHeight(data) }}
        />
      </div>
    </div>
  )
}

const HEAD_AND_FOOT_PX = 200
const SECTION_PX = 80
const LINE_PX = 20
const ROW_PADDING_PX = 9
/** Of the sheet's text, when it fills the whole width. */
const CHARACTERS_PER_LINE = 76
/** What the padding of a cell takes. */
const CHARACTERS_PER_GAP = 2
/** Longer words are broken. */
const CHARACTERS_PER_WORD = 17
/** A line that ends with a whole word is not full. */
const WRAPPING = 1.25

/** The frame's content cannot be asked. Rather too long than cut off. */
function previewHeight({ sections }: ReportOutput['data']): number {
  return sections.reduce((height, section) => height + sectionHeight(section), HEAD_AND_FOOT_PX)
}

/** As browsers lay out a table: a column gets the room of its longest word, and of the rest more the more it lacks. */
function sectionHeight({ columns, rows }: ReportOutput['data']['sections'][number]): number {
  const lines = [columns, ...rows].map((cells) => cells.map((cell) => String(cell ?? '')))
  const needs = columns.map((_, column) => {
    const texts = lines.map((cells) => cells[column] ?? '')
    const words = texts.flatMap((text) => text.split(/\s+/)).map(({ length }) => length)
    const least = Math.max(1, ...words.filter((length) => length <= CHARACTERS_PER_WORD))
    return { least, lacks: Math.max(...texts.map(({ length }) => length), least) - least }
  })
  const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)
  const taken = sum(needs.map(({ least }) => least + CHARACTERS_PER_GAP))
  const free = Math.max(0, CHARACTERS_PER_LINE - taken) / Math.max(1, sum(needs.map(({ lacks }) => lacks)))
  const widths = needs.map(({ least, lacks }) => least + lacks * Math.min(1, free))
  const linesOf = ({ length }: string, width: number) =>
    length <= width ? 1 : Math.ceil((length * WRAPPING) / width)
  return sum([
    SECTION_PX,
    ...lines.map(
      (cells) =>
        ROW_PADDING_PX +
        LINE_PX * Math.max(1, ...cells.map((cell, column) => linesOf(cell, widths[column]!))),
    ),
  ])
}
