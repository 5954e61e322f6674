/** What the horn looks at of an active alarm. */
interface HornAlarm {
  active: boolean
  acked: boolean
  shelved?: unknown
}

/** Whether an alarm sounds: active, unacknowledged and not shelved. Suppressed and out-of-service alarms count too. */
export function hornState(alarms: readonly HornAlarm[]): boolean {
  return alarms.some((alarm) => alarm.active && !alarm.acked && !alarm.shelved)
}
