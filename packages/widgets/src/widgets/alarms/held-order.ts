import type { ActiveAlarm } from '@zelmora/plugin-api'
import { type RefObject, useEffect, useEffectEvent, useState } from 'react'

/** Longer than from a press to the next one: in a shower of alarms, the first may have hit what has just moved. */
const HOLD_AFTER_MS = 2000

/** Keeps every alarm in its place while somebody presses in the list, which shows some of all alarms. */
export function useHeldOrder(
  listed: readonly ActiveAlarm[],
  alarms: readonly ActiveAlarm[],
  list: RefObject<HTMLElement | null>,
): readonly ActiveAlarm[] {
  const [held, setHeld] = useState<readonly ActiveAlarm[]>()
  const rows = held ? inHeldOrder(held, listed, alarms) : listed
  const hold = useEffectEvent(() => setHeld(rows))
  useEffect(() => {
    let release: ReturnType<typeof setTimeout> | undefined
    const press = ({ target }: PointerEvent) => {
      if (!list.current?.contains(target as Node)) return
      clearTimeout(release)
      hold()
    }
    const letGo = () => {
      clearTimeout(release)
      release = setTimeout(() => setHeld(undefined), HOLD_AFTER_MS)
    }
    // The window also hears of presses that reach nothing.
    addEventListener('pointerdown', press, true)
    addEventListener('pointerup', letGo, true)
    addEventListener('pointercancel', letGo, true)
    return () => {
      clearTimeout(release)
      removeEventListener('pointerdown', press, true)
      removeEventListener('pointerup', letGo, true)
      removeEventListener('pointercancel', letGo, true)
    }
  }, [list])
  return rows
}

/** Every alarm as it is now, in the places of those `held`. What has left the list stays, and what is new comes last. */
export function inHeldOrder(
  held: readonly ActiveAlarm[],
  listed: readonly ActiveAlarm[],
  alarms: readonly ActiveAlarm[],
): ActiveAlarm[] {
  const present = new Map([...alarms, ...listed].map((alarm) => [alarm.key, alarm]))
  const heldKeys = new Set(held.map(({ key }) => key))
  return [
    ...held.map((alarm) => present.get(alarm.key) ?? { ...alarm, ...OVER }),
    ...listed.filter(({ key }) => !heldKeys.has(key)),
  ]
}

/** The engine no longer tells of an alarm that has returned, is acknowledged and counts like any other. */
const OVER = {
  state: 'NORMAL',
  active: false,
  acked: true,
  shelved: undefined,
  suppressed: undefined,
  outOfService: undefined,
} as const
