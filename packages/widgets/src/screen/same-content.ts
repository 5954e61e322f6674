/**
 * Whether two records of plain data hold the same. What is drawn is remembered by identity, so a new record that holds
 * the same as the old one should not take its place.
 */
export function sameContent(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a) !== Array.isArray(b)) return false
  const keys = Object.keys(a)
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && sameContent(a[key as never], b[key as never]))
  )
}

/** The value before, if the new one has the same content. */
export function kept<Value>(before: Value | undefined, now: Value): Value {
  return before !== undefined && sameContent(before, now) ? before : now
}
