/** A trial shows that the benchmarks still run. Its figures say nothing. */
const isTrial = process.env.BENCHMARKS === 'tried'

/** How often to do something, or how much of it: so much for a figure, or less for a trial. */
export function amount(measured: number, tried = 1): number {
  return isTrial ? tried : measured
}

export interface Figure {
  /** The best time of each, in milliseconds. */
  milliseconds: number
  baselineMilliseconds: number
  ratio: number
}

/**
 * Runs both functions in turn and compares their best times, so that a busy machine slows both alike. Prints the
 * figure as one JSON line.
 */
export function compareTimes(
  name: string,
  run: () => unknown,
  baseline: () => unknown,
  rounds = amount(10),
): Figure {
  run()
  baseline()
  collectGarbage()
  let best = Number.POSITIVE_INFINITY
  let baselineBest = Number.POSITIVE_INFINITY
  for (let round = 0; round < rounds; round += 1) {
    baselineBest = Math.min(baselineBest, timeOf(baseline))
    best = Math.min(best, timeOf(run))
  }
  return printFigure(name, best, baselineBest)
}

/** Like `compareTimes`, for work that waits for the event loop. */
export async function compareAsyncTimes(
  name: string,
  run: () => Promise<unknown>,
  baseline: () => unknown,
  rounds = amount(10),
): Promise<Figure> {
  await run()
  baseline()
  collectGarbage()
  let best = Number.POSITIVE_INFINITY
  let baselineBest = Number.POSITIVE_INFINITY
  for (let round = 0; round < rounds; round += 1) {
    baselineBest = Math.min(baselineBest, timeOf(baseline))
    const start = performance.now()
    await run()
    best = Math.min(best, performance.now() - start)
  }
  return printFigure(name, best, baselineBest)
}

/**
 * Collects garbage before a measurement. A collection that is under way makes every write to old objects slower, on
 * whichever side it happens to fall.
 */
function collectGarbage(): void {
  globalThis.gc?.()
}

/** Prints two best times in milliseconds and their ratio. */
export function printFigure(name: string, best: number, baselineBest: number): Figure {
  const figure = {
    milliseconds: rounded(best),
    baselineMilliseconds: rounded(baselineBest),
    ratio: rounded(best / baselineBest),
  }
  console.log(JSON.stringify({ name, ...figure }))
  return figure
}

export function timeOf(run: () => unknown): number {
  const start = performance.now()
  run()
  return performance.now() - start
}

function rounded(value: number): number {
  return Number(value.toPrecision(3))
}

/** The longest time in milliseconds for which the event loop took up nothing else while this ran. */
export async function longestHold(run: () => Promise<unknown>): Promise<number> {
  let longest = 0
  let turn = performance.now()
  const look = () => {
    const now = performance.now()
    longest = Math.max(longest, now - turn)
    turn = now
  }
  const timer = setInterval(look, 1)
  await run()
  look()
  clearInterval(timer)
  return longest
}
