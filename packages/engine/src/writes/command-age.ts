import { COMMAND_LIFE_MS } from '@zelmora/plugin-api'
import type { Clock } from '../base/clock.ts'
import type { WriteRefusal, WriteRequest } from './write-request.ts'

/** In ms. Endless where nobody stands and waits for it. */
export function commandTimeLeft(
  clock: Pick<Clock, 'monotonic'>,
  { givenAt = Number.POSITIVE_INFINITY }: Pick<WriteRequest, 'givenAt'>,
): number {
  return givenAt + COMMAND_LIFE_MS - clock.monotonic()
}

/** Its operator has let go or turned away, or has been told that it failed: nothing may begin to move for it now. */
export function lateCommandRefusal(
  clock: Pick<Clock, 'monotonic'>,
  { givenAt, tag }: Pick<WriteRequest, 'givenAt' | 'tag'>,
): WriteRefusal | undefined {
  if (commandTimeLeft(clock, { givenAt }) >= 0) return undefined
  const reason = `the command is more than ${COMMAND_LIFE_MS / 1000} s old and was not carried out`
  return { code: 'too_late', error: `${tag}: ${reason}` }
}
