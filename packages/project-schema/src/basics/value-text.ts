const DECIMAL = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?$/
const PREFIXED_INTEGER = /^0(?:[xX][\da-fA-F]+|[oO][0-7]+|[bB][01]+)$/

/** The number that a text stands for, or `undefined` when it is not numeric text ("Infinity" is not). */
export function numberFromText(text: string): number | undefined {
  const trimmed = text.trim()
  if (!DECIMAL.test(trimmed) && !PREFIXED_INTEGER.test(trimmed)) return undefined
  const value = Number(trimmed)
  return Number.isFinite(value) ? value : undefined
}
