import { machineTime } from '@zelmora/basics/node'
import { DbFailure } from './failures.ts'

/** Whole ms until a call's end, at least 1. Fails when it has passed. */
export function timeLeft(endsAt: number): number {
  const left = endsAt - machineTime()
  if (left > 0) return Math.max(1, Math.floor(left))
  throw new DbFailure('timeout', 'The time for this call was over')
}
