/*
 * Shows the time, the date or both, or a text built from a pattern. The component turns raw
 * properties into checked options, and `formatClock` turns these and a moment into one or two
 * lines, which are then sized to fit the box. A pattern that is not blank takes precedence over
 * the format. It is cut into pieces, and each run of letters is either read as tokens throughout
 * or printed as typed. The fields of the station's own time and of patterns come from
 * `clockParts`, while month and weekday names follow the locale.
 */
import { safeLocale, scaledPx, twoDigits } from '@zelmora/project-schema'
import { ClockIcon } from 'lucide-react'
import { useNow } from '../engine/engine-hooks.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { isShown, P, type WidgetDef } from './shared/definition.ts'
import { fitLine, scaleOfLines } from './shared/text-fit.ts'
import './clock.css'

export const clock: WidgetDef = {
  type: 'core.clock',
  name: 'Clock',
  category: 'Indicators',
  icon: ClockIcon,
  size: [160, 40],
  scaleWithBox: true,
  description: 'Station time and date',
  props: [
    {
      key: 'format',
      label: 'Format',
      kind: 'select',
      default: 'both',
      options: [
        { value: 'time', label: 'Time' },
        { value: 'date', label: 'Date' },
        { value: 'both', label: 'Both' },
      ],
    },
    {
      key: 'pattern',
      label: 'Pattern',
      kind: 'text',
      default: '',
      help: "Tokens yyyy MM MMM dd HH hh mm ss a EEE. Other words print as typed. Quote text to print it as is ('a'). Empty uses Format.",
    },
    {
      key: 'hours',
      label: 'Hours',
      kind: 'select',
      default: '24',
      options: [
        { value: '24', label: '24-hour' },
        { value: '12', label: '12-hour' },
      ],
    },
    { key: 'seconds', label: 'Seconds', kind: 'bool', default: true },
    {
      key: 'locale',
      label: 'Locale',
      kind: 'text',
      default: '',
      help: 'A tag such as de-DE. Empty or invalid uses the project locale.',
    },
    {
      key: 'timeZone',
      label: 'Time zone',
      kind: 'text',
      default: '',
      help: 'IANA name. Empty uses this station.',
    },
  ],
  binds: [],
  render: Clock,
}

/** 1 January 2026, 15:34. The clock on the editor's canvas stands still. */
const DESIGN_TIME = new Date(2026, 0, 1, 15, 34)

/**
 * The options are made valid here, because `formatClock` hands locale and time zone straight to
 * Intl, which throws on bad ones.
 */
function Clock(ctx: WidgetCtx) {
  const now = useNow()
  const { time, date } = formatClock(ctx.mode === 'design' ? DESIGN_TIME : new Date(now), {
    format: P<unknown>(ctx, 'format', 'both'),
    pattern: String(P<unknown>(ctx, 'pattern', '')),
    hours: String(P<unknown>(ctx, 'hours', '24')) === '12' ? '12' : '24',
    seconds: isShown(ctx, 'seconds'),
    locale: safeLocale(ctx.el.props.locale, safeLocale(ctx.project.settings.locale)),
    timeZone: clockZone(ctx.el.props.timeZone),
  })
  // A line that is absent counts with size 0, so that the other one can use the height. The date
  // is set smaller than the time, 11.5 to 15.
  const sizes = [time === undefined ? 0 : 15, date === undefined ? 0 : 11.5]
  const scale = scaleOfLines(sizes, ctx.textScale, ctx.el.h)
  // The common scale comes from the height; each line is then fitted to the width by itself, so a
  // long date need not shrink the time.
  const size = (text: string, pixels: number) => fitLine(text, scaledPx(pixels, scale), ctx.el.w)
  return (
    <div className="hmi-clock">
      {time !== undefined && (
        <div className="time hmi-main-text" style={{ fontSize: size(time, 15) }}>
          {time}
        </div>
      )}
      {date !== undefined && (
        <div className="date" style={{ fontSize: size(date, 11.5) }}>
          {date}
        </div>
      )}
    </div>
  )
}

export interface ClockOptions {
  /** "time" or "date"; any other value shows both. */
  format: unknown
  /** Used in place of the format, when it is not blank. */
  pattern: string
  /**
   * In a pattern this also decides what HH prints, while hh has 12 hours in either case.
   */
  hours: '24' | '12'
  /**
   * When false, "ss" in a pattern prints nothing and takes the separator before it along.
   */
  seconds: boolean
  locale: string
  /** Absent for the station's time zone. */
  timeZone?: string | undefined
}

/**
 * A line that is absent is not drawn. The text of a pattern comes as `time`, even if it holds a
 * date.
 */
interface ClockFace {
  time?: string
  date?: string
}

/**
 * An unknown format passes both tests below and so gives both lines. Spreading `false` adds no
 * key, so an unwanted line is absent rather than undefined.
 */
export function formatClock(now: Date, options: ClockOptions): ClockFace {
  const { format, locale, timeZone } = options
  if (options.pattern.trim() !== '') return { time: patternText(now, options) }
  return {
    ...(format !== 'date' && { time: timeText(now, options) }),
    ...(format !== 'time' && {
      date: now.toLocaleDateString(locale, { weekday: 'short', day: '2-digit', month: 'short', timeZone }),
    }),
  }
}

/** The time zone of that name; `undefined` when the platform does not know it. */
export function clockZone(name: unknown): string | undefined {
  const timeZone = typeof name === 'string' ? name.trim() : ''
  try {
    // The constructor throws a RangeError for a name it does not know. Otherwise the new object is
    // truthy and the `&&` passes on the trimmed name.
    return timeZone === '' ? undefined : new Intl.DateTimeFormat('en', { timeZone }) && timeZone
  } catch {
    // An unknown zone thus ends up as the station's own time instead of breaking the widget.
    return undefined
  }
}

/**
 * The time as text. The station's own time looks the same in every language, that of another zone as its locale writes
 * it.
 */
function timeText(now: Date, { hours, seconds, locale, timeZone }: ClockOptions): string {
  if (timeZone) {
    return now.toLocaleTimeString(locale, {
      hour: '2-digit',
      minute: '2-digit',
      ...(seconds && { second: '2-digit' }),
      hourCycle: hours === '12' ? 'h12' : 'h23',
      timeZone,
    })
  }
  // No zone is passed, so these are the fields of the station's own time.
  const parts = clockParts(now)
  const time = [
    hours === '12' ? parts.hour12 : parts.hour24,
    parts.minute,
    ...(seconds ? [parts.second] : []),
  ]
  return time.join(':') + (hours === '12' ? ` ${parts.dayPeriod}` : '')
}

/**
 * The fields of the moment as text with leading zeros, in the given zone or else the station's.
 * The fixed locale keeps digits and calendar the same whatever locale the clock has, and h23 makes
 * midnight 00 rather than 24.
 */
function clockParts(now: Date, timeZone?: string) {
  const format = new Intl.DateTimeFormat('en-US', {
    hourCycle: 'h23',
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    timeZone,
  })
  // The separators all share the key 'literal' and overwrite each other, which does no harm as
  // they are not read.
  const parts = new Map(format.formatToParts(now).map(({ type, value }) => [type, value]))
  const part = (type: Intl.DateTimeFormatPartTypes) => parts.get(type) ?? ''
  // For 12 hours, 15 % 12 gives 3 and so "03"; 0 and 12 both give 0, which the `||` turns into 12.
  const hour = Number(part('hour'))
  return {
    year: part('year'),
    month: part('month'),
    day: part('day'),
    hour24: part('hour'),
    hour12: twoDigits(hour % 12 || 12),
    minute: part('minute'),
    second: part('second'),
    dayPeriod: hour < 12 ? 'AM' : 'PM',
  }
}

/** The tokens in the order in which they are tried, so that "yyyy" is not read as "yy" twice. */
const CLOCK_TOKENS = ['yyyy', 'yy', 'MMM', 'MM', 'dd', 'HH', 'hh', 'mm', 'ss', 'EEE', 'a'] as const
type ClockToken = (typeof CLOCK_TOKENS)[number]

/** A quotation mark, a quoted text, a run of letters, or anything else. */
const PATTERN_PIECE = /''|'((?:[^']|'')*)(?:'|$)|([A-Za-z]+)|[^A-Za-z']+/g

/**
 * Builds the text piece by piece from left to right. The order matters, since a hidden "ss"
 * changes what has been written before it.
 */
function patternText(now: Date, options: ClockOptions): string {
  const { pattern, hours, seconds, locale, timeZone } = options
  const parts = clockParts(now, timeZone)
  const named = (part: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(locale, { ...part, timeZone }).format(now)
  // Functions, so that a month or weekday is formatted only when its token occurs. "ss" is left
  // out because it depends on `seconds` and is handled in the loop.
  const values: Record<Exclude<ClockToken, 'ss'>, () => string> = {
    yyyy: () => parts.year,
    yy: () => parts.year.slice(-2),
    MMM: () => named({ month: 'short' }),
    MM: () => parts.month,
    dd: () => parts.day,
    HH: () => (hours === '12' ? parts.hour12 : parts.hour24),
    hh: () => parts.hour12,
    mm: () => parts.minute,
    EEE: () => named({ weekday: 'short' }),
    a: () => parts.dayPeriod,
  }
  let text = ''
  for (const [piece, quoted, letters] of pattern.trim().matchAll(PATTERN_PIECE)) {
    const tokens = letters === undefined ? undefined : clockTokenRun(letters)
    if (!tokens) {
      // Two quotation marks outside a quoted text print one. A quoted text loses its outer marks
      // and has doubled ones halved, so 'o''clock' prints o'clock; words, digits and separators
      // print as they are.
      text += piece === "''" ? "'" : (quoted?.replaceAll("''", "'") ?? piece)
      continue
    }
    for (const token of tokens) {
      // The check also narrows the type, as `values` has no entry for "ss". With seconds hidden,
      // "HH:mm:ss" has come to "15:34:" at this point, and the last branch takes the colon off.
      if (token !== 'ss') text += values[token]()
      else if (seconds) text += parts.second
      else text = text.replace(/[:.]$/, '')
    }
  }
  // Hidden seconds can leave two spaces in a row or one at the end. Wide gaps typed into the
  // pattern shrink to one space as well.
  return text.replace(/\s{2,}/g, ' ').trim()
}

/** The tokens in a run of letters; `undefined` for letters that are a word. */
function clockTokenRun(letters: string): ClockToken[] | undefined {
  const tokens: ClockToken[] = []
  for (let rest = letters; rest !== ''; ) {
    // The first match is the longest, given the order of the tokens: "EEEdd" is read as EEE and
    // dd.
    const token = CLOCK_TOKENS.find((token) => rest.startsWith(token))
    // One letter that fits no token makes the whole run a word, so "Uhr" and "Hmm" are printed
    // unchanged.
    if (!token) return undefined
    tokens.push(token)
    rest = rest.slice(token.length)
  }
  return tokens
}
