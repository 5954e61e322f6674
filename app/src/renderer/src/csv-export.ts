import { quotedCell, withoutFormulas } from '@zelmora/basics'
import { CSV_FILTERS, saveOrTell } from './host.ts'

/**
 * Texts whose quotes cannot be written as in JSON: readers that know only doubled quotes would go on past the end of the
 * cell.
 */
const MISREAD_QUOTES = /,|^[^"]*"$/

/** The text as a JSON literal, in such a way that readers of JSON and of CSV both see one column. */
export function literalCell(text: string): string {
  const literal = JSON.stringify(withoutFormulas(text))
  return MISREAD_QUOTES.test(text) ? `"${literal.slice(1, -1).replaceAll('\\"', '\\u0022')}"` : literal
}

/** The value as it is, or as a literal when it would break its line or column. */
export function bareCell(text: string): string {
  const safe = withoutFormulas(text)
  return /[",\r\n]/.test(safe) ? literalCell(text) : safe
}

/** The value in quotes where it needs them, with its own quotes doubled. */
export function csvCell(text: string): string {
  const safe = withoutFormulas(text)
  return /[",\r\n]/.test(safe) ? quotedCell(safe) : safe
}

/** Saves a table and answers its path, or `null` when nothing was saved, which the operator then knows. */
export function saveCsv(name: string, csv: string): Promise<string | null> {
  // Spreadsheets take a file without this mark for the system's old character set, and break its letters.
  const content = `\uFEFF${csv}`
  return saveOrTell((host) => host.saveFile({ name, content, filters: CSV_FILTERS }))
}
