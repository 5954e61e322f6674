/** The nearest whole number, halves going up towards positive infinity (-2.5 gives -2). */
export function roundHalfUp(value: number): number {
  // Adding 0 turns -0 into 0, which would otherwise show up in stored documents and comparisons.
  return Math.round(value) + 0
}

/** The nearest value with `digits` decimals, halves going up. */
export function roundDecimals(value: number, digits: number): number {
  const factor = 10 ** digits
  return Math.round(value * factor) / factor + 0
}

/**
 * Rounds values for display. A half is decided by the exact binary value: 1.005 is stored as slightly less, and gives
 * 1.
 */
export function shownDecimals(value: number, digits: number): number {
  return Number(value.toFixed(digits)) + 0
}

export function clamp(value: number, low: number, high: number): number {
  return Math.min(Math.max(value, low), high)
}

/**
 * The shortest number that 32 bits hold as this value: 12.3 for 12.300000190734863. Nine digits are enough to tell all
 * such values apart, so a number with no more digits stays as it is, and a counter loses no unit.
 */
export function shortFloat(value: number): number {
  const full = Number(value.toPrecision(9))
  if (full === value || Math.fround(full) !== value) return value
  const short = [6, 7, 8].map((digits) => Number(value.toPrecision(digits)))
  return short.find((number) => Math.fround(number) === value) ?? full
}

/** A value from the process for people, without meaningless digits: 30 for 30.0003616898148. */
export function shortReading(value: number): number {
  return Number(Math.abs(value) < 1 ? value.toPrecision(4) : value.toFixed(3))
}

/** A calculated fraction without its last digits, which binary numbers get wrong: 0.3 for 0.30000000000000004. */
export function shortFraction(value: number): number {
  return value % 1 === 0 ? value : Number(value.toPrecision(15))
}
