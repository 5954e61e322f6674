import { ungrouped } from '@zelmora/project-schema'
import { numberDoubt } from '@zelmora/ui'
import type { KeypadLimits } from '../../widget-context.ts'

/**
 * The text that the operator types on the keypad. Texts such as "1." and "-" are on their way to a number. A point
 * stands for the language's own decimal sign, and a comma for the other sign, when a real keyboard has typed that.
 */

export type KeypadKey =
  '0' | '1' | '2' | '3' | '4' | '5' | '6' | '7' | '8' | '9' | '.' | ',' | '⌫' | 'C' | '±'

const MAX_LENGTH = 14

export function typeKey(entry: string, key: KeypadKey): string {
  switch (key) {
    case '⌫':
      return entry.slice(0, -1)
    case 'C':
      return ''
    case '±':
      return entry.startsWith('-') ? entry.slice(1) : `-${entry}`
    case '.':
    case ',':
      return /[.,]/.test(entry) ? entry : (entry + key).slice(0, MAX_LENGTH)
    default:
      return (entry + key).slice(0, MAX_LENGTH)
  }
}

/** The number that the entry stands for: `undefined` while it is empty, not-a-number while it is unfinished. */
export function entryNumber(entry: string): number | undefined {
  if (entry === '') return undefined
  if (!/^-?(\d+[.,]?\d*|[.,]\d+)$/.test(entry)) return Number.NaN
  const value = Number(entry.replace(',', '.'))
  return value === 0 ? 0 : value
}

export function entryError(entry: string, { min, max }: KeypadLimits, locale?: string): string | undefined {
  const value = entryNumber(entry)
  if (value === undefined) return undefined
  if (!Number.isFinite(value)) return 'Not a number'
  const doubt = numberDoubt(entry, '.')
  if (doubt) return `${ungrouped(doubt.readings, locale)}?`
  if (min !== undefined && value < min) return `Minimum is ${ungrouped(min, locale)}`
  if (max !== undefined && value > max) return `Maximum is ${ungrouped(max, locale)}`
  return undefined
}

type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey' | 'repeat'>

/** What a key of a real keyboard does on the keypad. With Ctrl, Alt or Meta it belongs to the browser. */
export function keypadKeyOf(
  { key, ctrlKey, altKey, metaKey, repeat }: KeyPress,
  locale?: string,
): KeypadKey | 'OK' | undefined {
  if (ctrlKey || altKey || metaKey) return undefined
  if (/^[0-9]$/.test(key)) return key as KeypadKey
  switch (key) {
    case '.':
    case ',':
      return key === ungrouped('.', locale) ? '.' : ','
    case 'Backspace':
      return '⌫'
    case '-':
      return '±'
    case 'Enter':
      return repeat ? undefined : 'OK'
    default:
      return undefined
  }
}
