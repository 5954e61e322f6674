/** A whole number below `count` for each attempt, far from those of the attempts before. */
export function scattered(attempt: number, count: number): number {
  // Multiples of the golden ratio never come close to each other.
  return Math.floor(((attempt * 0.618034) % 1) * count)
}
