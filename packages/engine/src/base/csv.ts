import { quotedCell } from '@zelmora/basics'

/** The cells of one line. A quoted cell cannot go on in the next line. */
export function parseCsvLine(line: string, separator: ',' | ';'): string[] {
  const cells: string[] = []
  let cell = ''
  let quoted = false
  for (let index = 0; index < line.length; index += 1) {
    const character = line[index]!
    if (character === '"') {
      if (quoted && line[index + 1] === '"') {
        cell += '"'
        index += 1
      } else {
        quoted = !quoted
      }
    } else if (character === separator && !quoted) {
      cells.push(cell)
      cell = ''
    } else {
      cell += character
    }
  }
  return [...cells, cell]
}

export function csvCell(text: string): string {
  return /[",\n]/.test(text) ? quotedCell(text) : text
}
