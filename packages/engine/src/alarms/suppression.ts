import { type AlarmRuntime, type Moment, SHORT_LOSS_MS } from './alarm-record.ts'

/**
 * Whether an expression that suppresses alarms holds: "perhaps" if it does so by a value that is no longer known, and
 * nothing while it waits for first values.
 */
export type Suppression = (expression: string) => boolean | 'perhaps' | undefined

/**
 * Whether the alarm is suppressed, or nothing where that cannot be told yet. A lost value hides no alarm whose own value
 * is known: the cleaning may have ended since. Where the alarm's value is lost as well, what was known before stands:
 * whoever switches off a machine with its controller wants no alarm for that.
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
  const isLost = alarm.unknown || (alarm.def.type === 'quality' && alarm.cond)
  return isLost && alarm.suppressed === true
}

function answerOf(holds: Suppression, expression: string): ReturnType<Suppression> {
  try {
    return holds(expression)
  } catch {
    return false
  }
}
