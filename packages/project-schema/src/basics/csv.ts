/** With the separators of any language. */
const SIGNED_NUMBER = /^[-+]\d[\d.,'’\u00a0\u202f]*(e[+-]?\d+)?$/i

/** Where spreadsheets are Japanese, the wide forms of these signs begin a formula, too. */
const FORMULA = /^"*[=+\-@＝＋－＠\t\r]/

/**
 * The text with an apostrophe wherever a spreadsheet would run it as a formula. Where numbers have a decimal comma,
 * semicolons separate columns, so that a formula can also begin after one, whatever quotes are around it.
 */
export function withoutFormulas(text: string): string {
  const parts = text.split(';')
  return parts.map((part) => (FORMULA.test(part) && !SIGNED_NUMBER.test(part) ? `'${part}` : part)).join(';')
}

export function quotedCell(text: string): string {
  return `"${text.replaceAll('"', '""')}"`
}
