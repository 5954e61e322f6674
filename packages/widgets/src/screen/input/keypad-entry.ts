import { decimalNumber } from '@zelmora/basics'
import { ungrouped } from '@zelmora/project-schema'
import { settledNumber } from '@zelmora/ui'
import type { KeypadLimits } from '../../widget-context.ts'
import { isAllowed, NO_DECIMALS } from '../../widgets/shared/numbers.ts'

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
      return entry.includes('.') ? entry : (entry + key).slice(0, MAX_LENGTH)
    default:
      return (entry + key).slice(0, MAX_LENGTH)
  }
}

/**
 * The number that the entry stands for, or the reason why none can be written; an empty entry has neither. The display
 * shows `text`, so that the operator sees the number that OK writes.
 */
export function readEntry(
  entry: string,
  limits: KeypadLimits,
  locale?: string,
): { text: string; value?: number; error?: string } {
  if (entry === '') return { text: entry }
  const { text, doubt } = settledNumber(entry, '.', (text) => isAllowed(numberOf(text), limits))
  if (doubt) return { text, error: `${ungrouped(doubt.readings, locale)}?` }
  const value = numberOf(text)
  const { min, max } = limits
  if (Number.isNaN(value)) return { text, error: 'Not a number' }
  if (min !== undefined && value < min) return { text, error: `Minimum is ${ungrouped(min, locale)}` }
  if (max !== undefined && value > max) return { text, error: `Maximum is ${ungrouped(max, locale)}` }
  return isAllowed(value, limits) ? { text, value } : { text, error: NO_DECIMALS }
}

function numberOf(text: string): number {
  return decimalNumber(text.replace(',', '.')) + 0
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
