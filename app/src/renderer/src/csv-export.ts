import { beginsFormula, quotedCell } from '@zelmora/project-schema'
import { CSV_FILTERS, saveOrTell } from './host.ts'

/** With an apostrophe before what a spreadsheet would take for a formula. */
function harmless(text: string): string {
  return beginsFormula(text) && Number.isNaN(Number(text)) ? `'${text}` : text
}

/** Where a reader that knows only doubled quotes would go on past the end of the cell. */
const MISREAD_QUOTES = /,|^[^"]*"$/

/** A text as a JSON literal. It stays one column for readers of JSON and of CSV alike. */
export function literalCell(text: string): string {
  const literal = JSON.stringify(harmless(text))
  return MISREAD_QUOTES.test(text) ? `"${literal.slice(1, -1).replaceAll('\\"', '\\u0022')}"` : literal
}

/** A value as it stands, or as a literal when it would break its line or column. */
export function bareCell(text: string): string {
  const safe = harmless(text)
  return /[",\r\n]/.test(safe) ? literalCell(text) : safe
}

/** With doubled quotes where it needs them. */
export function csvCell(text: string): string {
  const safe = harmless(text)
  return /[",\r\n]/.test(safe) ? quotedCell(safe) : safe
}

/** Answers the path; `null` when nothing was saved, which the operator then knows. */
export function saveCsv(name: string, content: string): Promise<string | null> {
  return saveOrTell((host) => host.saveFile({ name, content, filters: CSV_FILTERS }))
}
