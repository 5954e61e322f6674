/** With the separators of any language. */
const SIGNED_NUMBER = String.raw`[-+]\d[\d.,'’\u00a0\u202f]*(?:e[-+]?\d+)?`

/** Where spreadsheets are Japanese, the wide forms of these signs begin a formula, too. */
const FORMULA = String.raw`"*[=+\-@＝＋－＠\t\r]`

/**
 * Where a formula begins. Where numbers have a decimal comma, semicolons separate columns, and then the quotes around a
 * text do not count: a cell can also begin after a semicolon or a line break in it.
 */
const FORMULA_START = new RegExp(`(?<=^|[;\\r\\n])(?=${FORMULA})(?!${SIGNED_NUMBER}(?:[;\\r\\n]|$))`, 'gi')

/** The text with an apostrophe wherever a spreadsheet would run it as a formula. */
export function withoutFormulas(text: string): string {
  return text.replace(FORMULA_START, "'")
}

export function quotedCell(text: string): string {
  return `"${text.replaceAll('"', '""')}"`
}
