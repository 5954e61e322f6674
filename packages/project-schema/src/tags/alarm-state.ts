/** An alarm as far as its state goes, in the engine as in the lists of its clients. */
interface AlarmConditions {
  active: boolean
  acked: boolean
  shelved?: unknown
  suppressed?: boolean | undefined
  outOfService?: boolean | undefined
}

export type AlarmState = 'UNACK_ACTIVE' | 'ACK_ACTIVE' | 'UNACK_RTN' | 'NORMAL'

export function alarmStateOf({ active, acked }: Pick<AlarmConditions, 'active' | 'acked'>): AlarmState {
  if (active) return acked ? 'ACK_ACTIVE' : 'UNACK_ACTIVE'
  return acked ? 'NORMAL' : 'UNACK_RTN'
}

/** Whether the alarm counts: nobody has shelved it or taken it out of service, and no other alarm suppresses it. */
export function isInService({
  shelved,
  suppressed,
  outOfService,
}: Pick<AlarmConditions, 'shelved' | 'suppressed' | 'outOfService'>): boolean {
  return !shelved && !suppressed && !outOfService
}

/** Whether an alarm sounds: active, unacknowledged and not shelved. Suppressed and out-of-service alarms count too. */
export function hornState(alarms: readonly Pick<AlarmConditions, 'active' | 'acked' | 'shelved'>[]): boolean {
  return alarms.some(({ active, acked, shelved }) => active && !acked && !shelved)
}
