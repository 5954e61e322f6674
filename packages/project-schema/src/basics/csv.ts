/** A spreadsheet runs a cell that begins like a formula. */
export function beginsFormula(text: string): boolean {
  return /^[=+\-@\t\r]/.test(text)
}

export function quotedCell(text: string): string {
  return `"${text.replaceAll('"', '""')}"`
}
