import { COMMAND_LIFE_MS } from '@zelmora/plugin-api'
import type { Clock } from '../base/clock.ts'
import type { WriteRefusal, WriteRequest } from './write-request.ts'

/** For how many more ms a command may begin. Endless for a write for which no operator stands and waits. */
export function commandTimeLeft(
  clock: Pick<Clock, 'monotonic'>,
  { givenAt = Number.POSITIVE_INFINITY }: Pick<WriteRequest, 'givenAt'>,
): number {
  return givenAt + COMMAND_LIFE_MS - clock.monotonic()
}

/**
 * Refuses a command that is too old: its operator has let go or turned away, or was told that it failed. Nothing may
 * begin to move for it now.
 */
export function lateCommandRefusal(
  clock: Pick<Clock, 'monotonic'>,
  { givenAt, tag }: Pick<WriteRequest, 'givenAt' | 'tag'>,
): WriteRefusal | undefined {
  if (commandTimeLeft(clock, { givenAt }) >= 0) return undefined
  const reason = `the command is more than ${COMMAND_LIFE_MS / 1000} s old and was not carried out`
  return { code: 'too_late', error: `${tag}: ${reason}` }
}
