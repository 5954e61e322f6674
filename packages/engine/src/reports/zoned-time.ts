/** A clock's reading; `month` counts from 1. */
interface LocalTime {
  year: number
  month: number
  day: number
  hour: number
  minute: number
  second: number
}

/** The operating system's time zone by its IANA name. */
export function osTimeZone(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'
}

// Kept by time zone: making a converter takes as long as a hundred conversions.
const converters = new Map<string, Intl.DateTimeFormat>()

function converterOf(zone: string): Intl.DateTimeFormat {
  let converter = converters.get(zone)
  if (!converter) {
    converter = new Intl.DateTimeFormat('en-US', {
      timeZone: zone,
      calendar: 'gregory',
      numberingSystem: 'latn',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
      // "2-digit" hours would show midnight as 24.
      hourCycle: 'h23',
    })
    converters.set(zone, converter)
  }
  return converter
}

/** What a clock in the zone shows at an instant (ms since 1970). */
export function localTime(instant: number, zone: string): LocalTime {
  const parts = new Map(
    converterOf(zone)
      .formatToParts(instant)
      .map(({ type, value }) => [type, Number(value)]),
  )
  const part = (type: keyof LocalTime) => parts.get(type)!
  return {
    year: part('year'),
    month: part('month'),
    day: part('day'),
    hour: part('hour'),
    minute: part('minute'),
    second: part('second'),
  }
}

/** Minutes east of UTC at an instant. */
function tzOffsetMin(instant: number, zone: string): number {
  return offsetOf(localTime(instant, zone), instant)
}

function offsetOf({ year, month, day, hour, minute, second }: LocalTime, instant: number): number {
  const shown = Date.UTC(year, month - 1, day, hour, minute, second)
  return Math.round((shown - Math.floor(instant / 1000) * 1000) / 60_000) + 0
}

/**
 * The instant at which a clock in the zone shows a full hour. Days and months out of range roll over. An hour that a
 * clock change skips or repeats gives an instant beside it.
 */
export function zonedTime(year: number, month: number, day: number, hour: number, zone: string): number {
  const wanted = Date.UTC(year, month - 1, day, hour)
  const guess = wanted - tzOffsetMin(wanted, zone) * 60_000
  return wanted - tzOffsetMin(guess, zone) * 60_000
}

/** An offset in minutes as "+05:30". */
function fmtOffset(minutes: number): string {
  const size = Math.abs(minutes)
  return `${minutes < 0 ? '-' : '+'}${twoDigits(Math.floor(size / 60))}:${twoDigits(size % 60)}`
}

/** An instant as "2024-03-31 03:00:00 +02:00". */
export function fmtZoned(instant: number, zone: string): string {
  const local = localTime(instant, zone)
  const date = [local.year, twoDigits(local.month), twoDigits(local.day)].join('-')
  const time = [local.hour, local.minute, local.second].map(twoDigits).join(':')
  return `${date} ${time} ${fmtOffset(offsetOf(local, instant))}`
}

/** Tells how the times of a period are written, with both offsets when a clock change lies in it. */
export function timeLabel(from: number, to: number, zone: string): string {
  const start = fmtOffset(tzOffsetMin(from, zone))
  const end = fmtOffset(tzOffsetMin(to, zone))
  return `Local time (UTC${start === end ? start : `${start} → UTC${end}`})`
}

import { twoDigits } from '@zelmora/project-schema'
