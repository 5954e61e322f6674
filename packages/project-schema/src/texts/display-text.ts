import { safeLocale } from './number-text.ts'

/** A name as part of a file name or an address; its case is kept. */
export function slugify(text: string): string {
  const plain = text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^A-Za-z0-9._-]+/g, '-')
  let start = 0
  let end = plain.length
  while (start < end && isEdge(plain[start]!)) start += 1
  while (end > start && isEdge(plain[end - 1]!)) end -= 1
  return plain.slice(start, Math.min(end, start + 80)) || 'station'
}

function isEdge(character: string): boolean {
  return character === '-' || character === '.'
}

/** HH:MM:SS in the time zone of this machine. */
export function fmtLocalTime(timestamp: number): string {
  const date = new Date(timestamp)
  return [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(':')
}

/** YYYY-MM-DD HH:MM:SS in the time zone of this machine, on request with its offset from UTC (+05:30). */
export function fmtLocalDateTime(timestamp: number, withOffset = false): string {
  const date = new Date(timestamp)
  const day = [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('-')
  const local = `${day} ${fmtLocalTime(timestamp)}`
  if (!withOffset) return local
  const minutesEast = -date.getTimezoneOffset()
  const minutes = Math.abs(minutesEast)
  return `${local} ${minutesEast < 0 ? '-' : '+'}${twoDigits(Math.floor(minutes / 60))}:${twoDigits(minutes % 60)}`
}

/** The time alone on the day of `now`, else with its date. */
export function fmtLocalMoment(timestamp: number, now: number): string {
  const isToday = new Date(timestamp).toDateString() === new Date(now).toDateString()
  return isToday ? fmtLocalTime(timestamp) : fmtLocalDateTime(timestamp)
}

/** The same for places without room for a whole date: "06:12:33", or "Dec 25, 06:12" in the reader's language. */
export function fmtShortMoment(timestamp: number, now: number, locale: string | undefined): string {
  const date = new Date(timestamp)
  if (date.toDateString() === new Date(now).toDateString()) return fmtLocalTime(timestamp)
  return date.toLocaleString(safeLocale(locale), {
    day: 'numeric',
    month: 'short',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
    numberingSystem: 'latn',
  })
}

export function twoDigits(value: number): string {
  return String(value).padStart(2, '0')
}
