import { DbFailure } from './failures.ts'

/** Ms on the machine's monotonic clock, which all processes share. */
export function machineTime(): number {
  return Number(process.hrtime.bigint()) / 1e6
}

/** Whole ms until a call's end, at least 1. Fails when it has passed. */
export function timeLeft(endsAt: number): number {
  const left = endsAt - machineTime()
  if (left > 0) return Math.max(1, Math.floor(left))
  throw new DbFailure('timeout', 'The time for this call was over')
}

/** Waits for work, which goes on, but only for `ms`; then for what `late` makes of it. */
export function within<Result>(ms: number, work: Promise<Result>, late: () => Result): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      try {
        resolve(late())
      } catch (error) {
        reject(error)
      }
    }, ms)
    work.finally(() => clearTimeout(timer)).then(resolve, reject)
  })
}
