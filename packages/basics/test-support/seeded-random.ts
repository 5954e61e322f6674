/**
 * Answers a function that gives whole numbers from 0 to `limit` - 1. They are the same in every run with the same seed.
 */
export function seededRandom(seed: number): (limit: number) => number {
  let state = seed
  return (limit) => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) % limit
  }
}

/** A text of `length` items, each of which is drawn anew. */
export function randomText(
  random: (limit: number) => number,
  pieces: readonly string[],
  length: number,
): string {
  return Array.from({ length }, () => pieces[random(pieces.length)]).join('')
}
