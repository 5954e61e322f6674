import { followTimeZone } from '@zelmora/basics/node'

const WINDOW = /^(\d{1,2}):(\d{2})\s*[-–]\s*(\d{1,2}):(\d{2})$/

/**
 * Whether the local time of a date lies in a window such as "22:00-02:00", whose end does not belong to it. `made` is
 * when the release was made that is to be installed: a clock that stands before that time is wrong, and opens no
 * window.
 */
export function inTimeWindow(window: string | undefined, date: Date, made: string | undefined): boolean {
  const match = WINDOW.exec(window?.trim() ?? '')
  if (!match || (made !== undefined && date.getTime() < Date.parse(made))) return false
  followTimeZone()
  const [startHour = 0, startMinute = 0, endHour = 0, endMinute = 0] = match.slice(1).map(Number)
  const start = startHour * 60 + startMinute
  const end = endHour * 60 + endMinute
  const time = date.getHours() * 60 + date.getMinutes()
  return start <= end ? start <= time && time < end : time >= start || time < end
}
