import { roundDecimals } from '@zelmora/project-schema'
import { formatNumber, ungrouped } from '../../values/value-format.ts'

const NOTHING = '—'

export function formatPenValue(value: number | null | undefined, locale: string | undefined): string {
  if (value === null || value === undefined || !Number.isFinite(value)) return NOTHING
  const size = Math.abs(value)
  if (size >= 1_000_000 || (size !== 0 && size < 0.001)) return ungrouped(value.toExponential(2), locale)
  return formatNumber(locale, roundDecimals(value, 2))
}

const TIME: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }
const minutesFormat = new Intl.DateTimeFormat(undefined, TIME)
const secondsFormat = new Intl.DateTimeFormat(undefined, { ...TIME, second: '2-digit' })

/** The local time of day; empty where there is none. `seconds` since 1970. */
export function formatTrendTime(seconds: number, { withSeconds = true } = {}): string {
  const date = new Date(seconds * 1000)
  if (Number.isNaN(date.getTime())) return ''
  return (withSeconds ? secondsFormat : minutesFormat).format(date)
}

const dayFormat = new Intl.DateTimeFormat(undefined, { day: 'numeric', month: 'short' })

/** Midnight by its day, since a week has seven of them. `step`: seconds between two ticks. */
export function formatTrendTick(seconds: number, step: number): string {
  const date = new Date(seconds * 1000)
  const isMidnight = date.getHours() + date.getMinutes() + date.getSeconds() === 0
  return isMidnight ? dayFormat.format(date) : formatTrendTime(seconds, { withSeconds: step < 60 })
}

/** Of two equally near ones the first. */
export function nearestIndex(xs: ArrayLike<number>, x: number): number | undefined {
  if (!Number.isFinite(x)) return undefined
  let nearest: number | undefined
  for (let index = 0; index < xs.length; index++) {
    if (nearest === undefined || Math.abs(xs[index]! - x) < Math.abs(xs[nearest]! - x)) nearest = index
  }
  return nearest
}

export interface ReadoutPen {
  tag: string
  color: string
}

/** Writes the time and the values there into an element; without a time it is hidden. */
export function fillReadout(
  element: HTMLElement,
  pens: readonly ReadoutPen[],
  data: ArrayLike<ArrayLike<number | null | undefined>>,
  index: number | undefined,
  locale: string | undefined,
): void {
  const time = index === undefined ? undefined : data[0]?.[index]
  element.hidden = typeof time !== 'number' || !Number.isFinite(time)
  if (element.hidden || index === undefined) {
    element.replaceChildren()
    return
  }
  const values = pens.map(({ tag, color }, pen) => {
    const value = document.createElement('span')
    value.textContent = `${tag} ${formatPenValue(data[pen + 1]?.[index], locale)}`
    value.style.color = color
    return value
  })
  element.replaceChildren(formatTrendTime(time!) || NOTHING, ...values)
}
