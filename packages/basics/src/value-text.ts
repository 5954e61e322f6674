const DECIMAL = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?$/
const PREFIXED_INTEGER = /^0(?:[xX][\da-fA-F]+|[oO][0-7]+|[bB][01]+)$/

/** The number that a text stands for, or `undefined` when it is not numeric text ("Infinity" is not). */
export function numberFromText(text: string): number | undefined {
  const trimmed = text.trim()
  if (!DECIMAL.test(trimmed) && !PREFIXED_INTEGER.test(trimmed)) return undefined
  const value = Number(trimmed)
  return Number.isFinite(value) ? value : undefined
}

/** The number in a value that projects hold as a number or as text. */
export function finiteNumber(value: unknown): number | undefined {
  if (typeof value === 'string') return numberFromText(value)
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** The value of a plain decimal text, blanks around it ignored; any other text, "0x10" and "1,5" too, is not a number. */
export function decimalNumber(text: string): number {
  const trimmed = text.trim()
  return DECIMAL.test(trimmed) ? Number(trimmed) : Number.NaN
}
