import { type AlarmRuntime, type Moment, SHORT_LOSS_MS } from './alarm-record.ts'

/**
 * Whether an expression that suppresses alarms holds: "perhaps" if it has read of something that was on when its device
 * was lost, and nothing while it waits for first values.
 */
export type Suppression = (expression: string) => boolean | 'perhaps' | undefined

/**
 * Whether the alarm is suppressed, or nothing where that cannot be told yet. What was on when its device was lost, such
 * as a cleaning, may be over by now: it goes on hiding alarms, but hides none that comes up later.
 */
export function isSuppressed(alarm: AlarmRuntime, holds: Suppression, now: Moment): boolean | undefined {
  const { suppressWhen } = alarm.def
  const answer = suppressWhen ? answerOf(holds, suppressWhen) : false
  if (answer !== 'perhaps') {
    alarm.suppressionLostAt = undefined
    return answer
  }
  alarm.suppressionLostAt ??= now.monotonic
  if (now.monotonic - alarm.suppressionLostAt < SHORT_LOSS_MS) return alarm.suppressed
  const isLater = (alarm.pendingOn ?? 0) - alarm.suppressionLostAt >= SHORT_LOSS_MS
  return alarm.suppressed === true && !isLater
}

function answerOf(holds: Suppression, expression: string): ReturnType<Suppression> {
  try {
    return holds(expression)
  } catch {
    return false
  }
}
