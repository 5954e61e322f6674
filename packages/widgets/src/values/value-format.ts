import { roundHalfUp } from '@zelmora/basics'
import type { Quality, TagValue, Vqt } from '@zelmora/plugin-api'
import { formatNumber, type Tag, type TagState, withUnits } from '@zelmora/project-schema'

/** How the values of tags are shown, and marked when they cannot be trusted. */

export const NO_VALUE = '– – –'

interface FormatOptions {
  /** Used in place of the tag's units. An empty text shows none. */
  units?: unknown
  onText?: string | undefined
  offText?: string | undefined
}

/** For a value of any type with its units, wherever a screen shows it. */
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
    formatNumber(locale, value, { decimals: decimals ?? tag?.decimals ?? 1 })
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
