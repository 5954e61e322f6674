import {
  clamp,
  decimalNumber,
  roundDecimals,
  roundHalfUp,
  shortFraction,
  shortReading,
} from '@zelmora/basics'

/**
 * How numbers are written for people, and read back from what people type. A window writes all of them in its language:
 * "1.234" beside "1,234" would be one value apart by a factor of a thousand. Without a language they have a point, as in
 * reports, journals and files.
 */

const MAX_DECIMALS = 20

/** For a number that stands alone, with groups of thousands. Without decimals: as many as it needs, up to three. */
export function formatNumber(
  locale: string | undefined,
  value: number,
  { decimals }: { decimals?: number | undefined } = {},
): string {
  const { plain, fixed } = notationOf(locale)
  if (decimals === undefined) return plain.format(value)
  const digits = clamp(roundHalfUp(decimals), 0, MAX_DECIMALS)
  fixed[digits] ??= new Intl.NumberFormat(safeLocale(locale), {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  })
  // As a text the exact binary value is rounded: 1.005 lies just below the half and becomes 1.00, never 1.01.
  return fixed[digits].format(Math.abs(value) < 1e21 ? exactDecimals(value, digits) : value)
}

/** For what must not be rounded, such as a limit or what is written: all the decimals that it has, at least so many. */
export function decimalsOf(value: number, least: number): number {
  let decimals = least
  while (decimals < MAX_DECIMALS && Number(value.toFixed(decimals)) !== value) decimals += 1
  return decimals
}

/**
 * For a number in a field, beside one or in a sentence, where a sign between thousands would pass for a decimal one. Also
 * for what has no thousands, such as a batch or a year. A text is given with a point.
 */
export function ungrouped(plain: string | number, locale: string | undefined): string {
  return String(plain).replace('.', notationOf(locale).decimalSign)
}

/** For the limits beside a field. */
export function limitsText(
  { min, max }: { min?: number | undefined; max?: number | undefined },
  units: string,
  locale: string | undefined,
): string {
  return withUnits(`${ungrouped(min ?? '−∞', locale)} … ${ungrouped(max ?? '∞', locale)}`, units)
}

/** For the values of the alarm journal. */
export function readingText(value: unknown, locale: string | undefined): string {
  const text = String(value ?? '')
  // The journal keeps numbers as texts. Other texts may look like numbers: a batch "0042" keeps its zeros.
  const number = decimalNumber(text)
  if (!Number.isFinite(number)) return text
  return ungrouped(String(number) === text ? shortReading(number) : text, locale)
}

/** For calculated numbers in texts, and for the values of recipes, which are written to the process as they are shown. */
export function fullNumber(value: number | undefined, locale: string | undefined): string {
  return value === undefined ? '' : ungrouped(shortFraction(value), locale)
}

/**
 * For the values of a trend at one moment. They are short, but a meter is read in full: its last digits are what has
 * changed.
 */
export function formatPenValue(value: number | null | undefined, locale: string | undefined): string {
  if (value === null || value === undefined || !Number.isFinite(value)) return '—'
  const size = Math.abs(value)
  if (size >= 1e12 || (size !== 0 && size < 1e-6)) return ungrouped(value.toExponential(2), locale)
  if (size >= 1_000_000) return formatNumber(locale, value)
  if (size >= 0.1 || size === 0) return formatNumber(locale, roundDecimals(value, 2))
  return ungrouped(Number(value.toPrecision(3)), locale)
}

/**
 * For a text of the audit trail. Its numbers keep their point, and lose only the last digits, which binary numbers get
 * wrong.
 */
export function recordedText(text: string): string {
  const number = Number(text)
  return String(number) === text ? String(shortFraction(number)) : text
}

/** Letters of Hebrew, Arabic and other scripts that are written from right to left. */
export const FROM_THE_RIGHT = /[\u0590-\u08ff]/

/** For a number and its units in one text. */
export function withUnits(text: string, units: string): string {
  if (units === '' || text.endsWith(` ${units}`)) return text
  const value = `${text} ${units}`
  // Else a minus sign may change the side of its number, and two such values their places: "5 → 7" would read "7 → 5".
  return FROM_THE_RIGHT.test(units) ? `\u2066${value}\u2069` : value
}

/** The number that was typed without groups, with a point or with the language's own sign. */
export function parseUngroupedNumber(text: string, locale: string | undefined): number | undefined {
  const value = decimalNumber(text.includes('.') ? text : text.replace(notationOf(locale).decimalSign, '.'))
  return Number.isFinite(value) ? value : undefined
}

/**
 * The number that was typed in the locale's notation, or with a point where that can separate no thousands; `undefined`
 * for any other text.
 */
export function parseFormattedNumber(raw: string, locale = 'en-US'): number | undefined {
  const text = raw.trim()
  if (text === '') return undefined
  if (!canonicalLocale(locale)) return finite(text)
  const { groupSign, decimalSign } = notationOf(locale)
  const hasGroups = groupSign !== '' && text.includes(groupSign)
  const plain = hasGroups ? undefined : finite(text)
  if (plain !== undefined) return plain

  const point = text.lastIndexOf(decimalSign)
  const whole = point < 0 ? text : text.slice(0, point)
  const fraction = point < 0 ? '' : text.slice(point + decimalSign.length)
  if (!/^\d*$/.test(fraction)) return undefined
  if (hasGroups && !groupedInteger(whole, groupSign)) return finite(text)
  const digits = hasGroups ? whole.replaceAll(groupSign, '') : whole
  return finite(fraction === '' ? digits : `${digits}.${fraction}`)
}

function finite(text: string): number | undefined {
  // `Number` takes an empty text for 0, which is what a lone separator leaves.
  const value = text === '' ? Number.NaN : Number(text)
  return Number.isFinite(value) ? value : undefined
}

/** One to three digits, then groups of exactly three. No language groups "0.500", which is a half and not 500. */
function groupedInteger(text: string, group: string): boolean {
  if (!text.includes(group)) return false
  const [first, ...others] = text.replace(/^[+-]/, '').split(group)
  return /^[1-9]\d{0,2}$/.test(first!) && others.every((digits) => /^\d{3}$/.test(digits))
}

function exactDecimals(value: number, digits: number): Intl.StringNumericLiteral {
  const text = value.toFixed(digits) as Intl.StringNumericLiteral
  return Object.is(value, -0) ? (`-${text}` as Intl.StringNumericLiteral) : text
}

/** How a language writes numbers. Finding out takes far longer than writing one. */
interface Notation {
  decimalSign: string
  groupSign: string
  plain: Intl.NumberFormat
  /** By their number of decimals. */
  fixed: Intl.NumberFormat[]
}

const notations = new Map<string | undefined, Notation>()

function notationOf(locale: string | undefined): Notation {
  let notation = notations.get(locale)
  if (!notation) {
    const plain = new Intl.NumberFormat(safeLocale(locale))
    // Some languages group from 10,000 on only, so a small number would not show the separator.
    const parts = plain.formatToParts(1_000_000.1)
    const sign = (name: 'decimal' | 'group') => parts.find(({ type }) => type === name)?.value ?? ''
    notation = { decimalSign: sign('decimal'), groupSign: sign('group'), plain, fixed: [] }
    if (notations.size > 256) notations.clear()
    notations.set(locale, notation)
  }
  return notation
}

export function safeLocale(locale: unknown, fallback = 'en'): string {
  return (typeof locale === 'string' && canonicalLocale(locale)) || fallback
}

function canonicalLocale(tag: string): string | undefined {
  try {
    return Intl.getCanonicalLocales(tag.trim())[0]
  } catch {
    return undefined
  }
}
