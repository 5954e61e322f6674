import { isRecord } from '@zelmora/basics'

/** The colours for the curves of a trend and the bars of a chart, in this order and then again from the first. */
export const PEN_COLORS = ['#6f93f5', '#d9a04a', '#4fb886', '#d677a8', '#4fb1d1', '#b3a446'] as const

/** The colour of a pen. `colors` are rows of the project with a "color" each, which may be empty. */
export function penColor(index: number, colors?: unknown): string {
  const row: unknown = Array.isArray(colors) ? colors[index] : undefined
  const own = isRecord(row) && typeof row.color === 'string' ? row.color.trim() : ''
  return own || PEN_COLORS[index % PEN_COLORS.length]!
}
