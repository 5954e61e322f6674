import { formatPenValue } from '@zelmora/project-schema'

const TIME: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }
const minutesFormat = new Intl.DateTimeFormat(undefined, TIME)
const secondsFormat = new Intl.DateTimeFormat(undefined, { ...TIME, second: '2-digit' })

/** The local time of day for `seconds` since 1970; empty where there is no time. */
export function formatTrendTime(seconds: number, { withSeconds = true } = {}): string {
  const date = new Date(seconds * 1000)
  if (Number.isNaN(date.getTime())) return ''
  return (withSeconds ? secondsFormat : minutesFormat).format(date)
}

const dayFormat = new Intl.DateTimeFormat(undefined, { day: 'numeric', month: 'short' })

/**
 * The label of a tick on the time axis, with `step` seconds between two ticks. Midnight is named by its day, since a
 * week has seven of them.
 */
export function formatTrendTick(seconds: number, step: number): string {
  const date = new Date(seconds * 1000)
  const isMidnight = date.getHours() + date.getMinutes() + date.getSeconds() === 0
  return isMidnight ? dayFormat.format(date) : formatTrendTime(seconds, { withSeconds: step < 60 })
}

/**
 * The index of the last of the rising times that is not after `time`, since its value still held then. -1 before the
 * first one.
 */
export function heldIndex(times: ArrayLike<number>, time: number): number {
  let index = times.length - 1
  while (index >= 0 && !(times[index]! <= time)) index -= 1
  return index
}

export interface ReadoutPen {
  tag: string
  color: string
}

/**
 * Writes a time, in seconds since 1970, and the values at that time into an element. Without a time, the element is
 * hidden.
 */
export function fillReadout(
  element: HTMLElement,
  pens: readonly ReadoutPen[],
  [times = [], ...courses]: ArrayLike<number | null | undefined>[],
  time: number | undefined,
  locale: string | undefined,
): void {
  element.hidden = time === undefined || times.length === 0
  if (time === undefined || element.hidden) {
    element.replaceChildren()
    return
  }
  const index = heldIndex(times as ArrayLike<number>, time)
  const values = pens.map(({ tag, color }, pen) => {
    const value = document.createElement('span')
    value.textContent = `${tag} ${formatPenValue(courses[pen]?.[index], locale)}`
    value.style.color = color
    return value
  })
  element.replaceChildren(formatTrendTime(time) || '—', ...values)
}
