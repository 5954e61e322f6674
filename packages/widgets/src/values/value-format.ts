import type { Quality, TagValue, Vqt } from '@zelmora/plugin-api'
import {
  alarmMessage,
  clamp,
  decimalNumber,
  FROM_THE_RIGHT,
  roundHalfUp,
  type Tag,
  type TagState,
} from '@zelmora/project-schema'

/**
 * How process values are shown, read back from typed text, and marked when they cannot be trusted. Everything that
 * shows a number on a screen uses these functions, and so the screen's language: the same value as "1.234" and as
 * "1,234" would look a thousand times as large in one of the two places.
 */

export const MAX_DECIMALS = 20
export const NO_VALUE = '– – –'

const FORMATS_MAX = 256
/** By "<locale>|<decimals>". They are remembered, since making one takes far longer than using it. */
const numberFormats = new Map<string, Intl.NumberFormat>()

interface FormatOptions {
  /** Used in place of the tag's units. An empty text shows none. */
  units?: unknown
  onText?: string | undefined
  offText?: string | undefined
}

export function fmtValue(
  vqt: Pick<Vqt, 'v'> | undefined,
  tag: Pick<Tag, 'decimals' | 'units'> | undefined,
  decimals: number | undefined,
  valueFormat: string | undefined,
  locale: string | undefined,
  options: FormatOptions = {},
): string {
  const value = vqt?.v
  if (value === undefined || value === null) return NO_VALUE
  if (typeof value === 'boolean') {
    return value ? options.onText?.trim() || 'ON' : options.offText?.trim() || 'OFF'
  }
  if (typeof value !== 'number') return value
  const text =
    formattedBy(valueFormat, value, locale) ??
    formatNumber(locale, value, { decimals: clampDecimals(decimals) ?? clampDecimals(tag?.decimals) ?? 1 })
  const units = 'units' in options ? options.units : tag?.units
  return withUnits(text, typeof units === 'string' ? units.trim() : '')
}

const NO_STATES: readonly TagState[] = []

/** The names that an integer tag gives to its values. */
export function tagStates(tag: Pick<Tag, 'dataType' | 'states'> | undefined): readonly TagState[] {
  return (tag && /^u?int/.test(tag.dataType) && tag.states) || NO_STATES
}

export function stateName(
  value: TagValue | undefined,
  tag: Pick<Tag, 'dataType' | 'states'> | undefined,
): string | undefined {
  return tagStates(tag).find((state) => state.value === value)?.label
}

/**
 * Writes a number by a format such as "%.2f", "0.00" or "000"; `undefined` for a format that says nothing about
 * numbers.
 */
function formattedBy(
  format: string | undefined,
  value: number,
  locale: string | undefined,
): string | undefined {
  if (!format) return undefined
  const digits = /%\.(\d+)f/.exec(format)?.[1]
  const decimals = digits === undefined ? /\.(\d+)/.exec(format)?.[1]?.length : Number(digits)
  if (decimals !== undefined) return formatNumber(locale, value, { decimals })
  return /^0+$/.test(format) ? String(roundHalfUp(value)) : undefined
}

/** A number in the locale's notation. Without `digits` it has as many decimals as it needs, up to three. */
export function formatNumber(
  locale: string | undefined,
  value: number,
  { decimals }: { decimals?: number | undefined } = {},
): string {
  const digits = clampDecimals(decimals)
  const format = numberFormat(safeLocale(locale), digits)
  // The number is rounded as text by its exact binary value: 1.005 is stored as slightly less, and becomes 1.00, never
  // 1.01.
  const isPlain = digits !== undefined && Math.abs(value) < 1e21
  return format.format(isPlain ? exactDecimals(value, digits) : value)
}

/** The number of decimals that a value has, but at least `least`. For values that must not be rounded. */
export function decimalsOf(value: number, least: number): number {
  let decimals = least
  while (decimals < MAX_DECIMALS && Number(value.toFixed(decimals)) !== value) decimals += 1
  return decimals
}

/**
 * A number that is written with a point, in the language's notation but without groups of thousands. Beside a field,
 * somebody would copy "1.500" with a decimal point; and the number of a batch or a year has no thousands.
 */
export function ungrouped(plain: string | number, locale: string | undefined): string {
  return String(plain).replace('.', separator(safeLocale(locale), 'decimal', 1.1))
}

/** An alarm's message in the window's language, in which its number is written, too. */
export function shownAlarmMessage(
  project: Parameters<typeof alarmMessage>[0],
  alarm: Parameters<typeof alarmMessage>[1],
  locale = project?.settings?.locale,
): string {
  return alarmMessage(project, alarm, locale, (reading) => ungrouped(reading, locale))
}

/** The number that was typed without groups, with a point or with the language's own sign. */
export function parseUngroupedNumber(text: string, locale: string | undefined): number | undefined {
  const sign = separator(safeLocale(locale), 'decimal', 1.1)
  const value = decimalNumber(text.includes('.') ? text : text.replace(sign, '.'))
  return Number.isFinite(value) ? value : undefined
}

function exactDecimals(value: number, digits: number): Intl.StringNumericLiteral {
  const text = value.toFixed(digits) as Intl.StringNumericLiteral
  return Object.is(value, -0) ? (`-${text}` as Intl.StringNumericLiteral) : text
}

/** A number format; `locale` has to be canonical. */
function numberFormat(locale: string, decimals: number | undefined): Intl.NumberFormat {
  const key = `${locale}|${decimals ?? ''}`
  let format = numberFormats.get(key)
  if (!format) {
    if (numberFormats.size > FORMATS_MAX) numberFormats.clear()
    format = new Intl.NumberFormat(
      locale,
      decimals === undefined ? {} : { minimumFractionDigits: decimals, maximumFractionDigits: decimals },
    )
    numberFormats.set(key, format)
  }
  return format
}

export function clampDecimals(decimals: unknown): number | undefined {
  if (typeof decimals !== 'number' || !Number.isFinite(decimals)) return undefined
  return clamp(roundHalfUp(decimals), 0, MAX_DECIMALS)
}

const canonicalLocales = new Map<string, string | undefined>()

export function safeLocale(locale: unknown, fallback = 'en'): string {
  const tag = typeof locale === 'string' ? locale.trim() : ''
  if (!canonicalLocales.has(tag)) {
    if (canonicalLocales.size > FORMATS_MAX) canonicalLocales.clear()
    canonicalLocales.set(tag, canonicalLocale(tag))
  }
  return canonicalLocales.get(tag) ?? fallback
}

function canonicalLocale(tag: string): string | undefined {
  try {
    return tag === '' ? undefined : Intl.getCanonicalLocales(tag)[0]
  } catch {
    return undefined
  }
}

export function withUnits(text: string, units: string): string {
  if (units === '' || text.endsWith(` ${units}`)) return text
  const value = `${text} ${units}`
  // Without these marks, a minus sign may change the side of its number, and two such values their places: "5 → 7"
  // would read "7 → 5".
  return FROM_THE_RIGHT.test(units) ? `\u2066${value}\u2069` : value
}

/**
 * The number that was typed in the locale's notation, or with a point where that can separate no thousands; `undefined`
 * for any other text.
 */
export function parseFormattedNumber(raw: string, locale = 'en-US'): number | undefined {
  const text = raw.trim()
  if (text === '') return undefined
  const known = canonicalLocale(locale.trim())
  if (!known) return finite(text)
  // The separator is taken from a large number, since some languages group only from 10,000 on.
  const group = separator(known, 'group', 1_000_000)
  const decimal = separator(known, 'decimal', 1.1)

  const hasGroups = group !== '' && text.includes(group)
  const plain = hasGroups ? undefined : finite(text)
  if (plain !== undefined) return plain

  const point = decimal === '' ? -1 : text.lastIndexOf(decimal)
  const whole = point < 0 ? text : text.slice(0, point)
  const fraction = point < 0 ? '' : text.slice(point + decimal.length)
  if (!/^\d*$/.test(fraction)) return undefined
  if (hasGroups && !groupedInteger(whole, group)) return finite(text)
  const digits = hasGroups ? whole.replaceAll(group, '') : whole
  return finite(fraction === '' ? digits : `${digits}.${fraction}`)
}

function separator(locale: string, type: 'group' | 'decimal', sample: number): string {
  const parts = numberFormat(locale, undefined).formatToParts(sample)
  return parts.find((part) => part.type === type)?.value ?? ''
}

function finite(text: string): number | undefined {
  // `Number` reads an empty text as 0, and a lone separator leaves an empty text.
  const value = text === '' ? Number.NaN : Number(text)
  return Number.isFinite(value) ? value : undefined
}

/**
 * Whether the text has one to three digits, followed by groups of exactly three. No language groups "0.500", which is a
 * half and not 500.
 */
function groupedInteger(text: string, group: string): boolean {
  if (group === '' || !text.includes(group)) return false
  const [first, ...others] = text.replace(/^[+-]/, '').split(group)
  return /^[1-9]\d{0,2}$/.test(first!) && others.every((digits) => /^\d{3}$/.test(digits))
}

type Judged = Pick<Vqt, 'q' | 'sub'> & Partial<Pick<Vqt, 'v'>>

/**
 * The quality of a value. A result such as 0/0 is no number and so unknown, however good the values are from which it
 * was calculated.
 */
export function qualityOf(vqt: Judged | undefined): Quality {
  if (!vqt) return 'uncertain'
  const isNone = vqt.v === null || Number.isNaN(vqt.v)
  return isNone && vqt.q === 'good' ? 'uncertain' : vqt.q
}

export function num(vqt: Pick<Vqt, 'v'> | undefined): number | undefined {
  if (typeof vqt?.v === 'boolean') return vqt.v ? 1 : 0
  return typeof vqt?.v === 'number' ? vqt.v : undefined
}

/** Whether a condition holds: a bad value proves nothing. */
export function truthy(vqt: Pick<Vqt, 'v' | 'q'> | undefined): boolean {
  return valueOn(vqt) && vqt?.q !== 'bad'
}

export function valueOn(vqt: Pick<Vqt, 'v'> | undefined): boolean {
  return Boolean(vqt?.v)
}

export function boolOn(value: unknown): boolean {
  return value === true || value === 1
}

export type QualityMark = '?' | 'BAD' | 'COMM'

export interface MarkedQuality {
  mark: QualityMark
  /** The status detail of the value. */
  title?: string | undefined
}

const RANK: Record<QualityMark, number> = { '?': 1, BAD: 2, COMM: 3 }

export function qualityMark(vqt: Judged | undefined): QualityMark | undefined {
  const quality = vqt && qualityOf(vqt)
  if (!quality || quality === 'good') return undefined
  if (quality === 'uncertain') return '?'
  return vqt.sub === 'CommFailure' ? 'COMM' : 'BAD'
}

/** The mark of the worst value. Of equally bad ones, the first. */
export function worstMark(values: Iterable<Judged | undefined>): MarkedQuality | undefined {
  let worst: MarkedQuality | undefined
  for (const vqt of values) {
    const mark = qualityMark(vqt)
    if (mark && (!worst || RANK[mark] > RANK[worst.mark])) worst = { mark, title: vqt?.sub }
  }
  return worst
}
