import { quotedCell, withoutFormulas } from '@zelmora/basics'
import { twoDigits } from '@zelmora/project-schema'
import { toast } from '@zelmora/ui'
import type { SystemApi } from '../../system-api.ts'
import { failureOf } from '../../writes/write-intents.ts'

/** Without this mark, spreadsheets take UTF-8 for another encoding. */
const BYTE_ORDER_MARK = '\uFEFF'

export function csvCell(text: string): string {
  const safe = withoutFormulas(text)
  return /[",;\r\n]/.test(safe) ? quotedCell(safe) : safe
}

export function tableCsv(headers: readonly string[], rows: readonly (readonly string[])[]): string {
  const lines = [headers, ...rows].map((cells) => cells.map(csvCell).join(','))
  return `${BYTE_ORDER_MARK}${lines.join('\r\n')}\r\n`
}

export function csvFileName(screenId: string, elementId: string, at: Date): string {
  const [year, month, day, hours, minutes, seconds] = [
    at.getFullYear(),
    at.getMonth() + 1,
    at.getDate(),
    at.getHours(),
    at.getMinutes(),
    at.getSeconds(),
  ].map(twoDigits)
  const name = `${screenId || 'screen'}-${elementId || 'table'}-${year}${month}${day}-${hours}${minutes}${seconds}.csv`
  return name.replace(/[^A-Za-z0-9._-]/g, '_')
}

/**
 * Saves a table, and tells how it went; an operator who cancels is told nothing. `content` fails when the rows cannot
 * be read.
 */
export async function saveCsv(
  save: NonNullable<SystemApi['saveFile']>,
  name: string,
  content: () => string | Promise<string>,
): Promise<void> {
  try {
    const path = await save(name, await content())
    if (path) toast('ok', 'Exported', path)
  } catch (failure) {
    toast('err', 'Export failed', failureOf(failure).message)
  }
}
