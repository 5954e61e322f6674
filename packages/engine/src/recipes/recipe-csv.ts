import { decimalNumber, messageOf, ownValue } from '@zelmora/basics'
import type { RecipeRecord } from '@zelmora/plugin-api'
import type { RecipeType } from '@zelmora/project-schema'
import { csvCell, parseCsvLine } from '../base/csv.ts'
import { DbCallError } from '../base/errors.ts'
import { clip } from '../base/text.ts'

/** Some hundred times what plants have. To read much more would hold up the engine, and with it every held output. */
const MOST_RECIPES = 10_000
const LONGEST_CSV = 2_000_000

/** One line per record; a value that the record lacks is an empty cell. */
export function recipesToCsv(type: RecipeType, records: readonly RecipeRecord[]): string {
  const lines = [
    ['name', ...type.fields.map(({ tag }) => tag)],
    ...records.map(({ name, values }) => [
      csvCell(name),
      ...type.fields.map(({ id }) => String(ownValue(values, id) ?? '')),
    ]),
  ]
  return lines.map((cells) => `${cells.join(',')}\n`).join('')
}

/** Where numbers have a decimal comma, spreadsheets write semicolons between the columns. */
const HAS_DECIMAL_COMMAS = /^(?:name|"name");/

interface CsvRecipe {
  /** As a spreadsheet counts them: the first has the names of the columns. */
  row: number
  name: string
  values: Record<string, number>
}

/** Says which row of a file was refused. */
export function refusedRow(row: number, error: unknown): unknown {
  return error instanceof DbCallError ? error : new Error(`Row ${row}: ${messageOf(error)}`)
}

/**
 * The records of a table whose columns are named by the fields' tags or ids. An empty or unreadable cell gives no
 * number, which the checks of a save refuse: read as zero it would reach the process with the next load.
 */
export function recipesFromCsv(type: RecipeType, csv: string): CsvRecipe[] {
  if (csv.length > LONGEST_CSV) {
    throw new Error(`The CSV has ${csv.length} characters; at most ${LONGEST_CSV} are imported at once`)
  }
  const rows = csv.trim().split(/\r?\n/, MOST_RECIPES + 2)
  if (rows.length > MOST_RECIPES + 1) {
    throw new Error(`The CSV has too many recipes; at most ${MOST_RECIPES} are imported at once`)
  }
  const hasDecimalCommas = HAS_DECIMAL_COMMAS.test(rows[0]!)
  const [header, ...lines] = rows.map((row) => parseCsvLine(row, hasDecimalCommas ? ';' : ','))
  if (header?.[0] !== 'name') throw new Error('CSV must start with a "name" column')
  const columns = new Map<string, number>()
  for (const [index, title] of header.entries()) {
    const field = index > 0 && type.fields.find(({ tag, id }) => title === tag || title === id)
    if (field) columns.set(field.id, index)
  }
  const numberIn = hasDecimalCommas ? decimalCommaNumber : decimalNumber
  return lines.map((cells, line) => {
    const row = line + 2
    try {
      const values = Array.from(columns, ([id, index]) => [id, numberIn(cells[index] ?? '')] as const)
      return { row, name: cells[0]!, values: Object.fromEntries(values) }
    } catch (error) {
      throw refusedRow(row, error)
    }
  })
}

function decimalCommaNumber(cell: string): number {
  if (cell.includes('.')) {
    const reason = `The point in "${clip(cell, 40)}" may stand for thousands or for decimals`
    throw new Error(`${reason}. Write numbers without points, and decimals after a comma`)
  }
  return decimalNumber(cell.replace(',', '.'))
}
