/**
 * So many tags go into one request. Between the parts of a longer list, the engine takes what others ask, and it ends
 * the connection for a request that is very long.
 */
const MOST_NAMES = 1000

export function inParts(names: readonly string[]): string[][] {
  const count = Math.ceil(names.length / MOST_NAMES)
  return Array.from({ length: count }, (_, part) => names.slice(part * MOST_NAMES, (part + 1) * MOST_NAMES))
}
