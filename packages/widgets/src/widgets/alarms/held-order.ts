import type { ActiveAlarm } from '@zelmora/plugin-api'
import { type RefObject, useEffect, useEffectEvent, useState } from 'react'

/** Longer than from a press to the next one: in a shower of alarms, the first may have hit what has just moved. */
const HOLD_AFTER_MS = 2000

/** Keeps every alarm in its place while somebody presses in the list. */
export function useHeldOrder(
  listed: readonly ActiveAlarm[],
  list: RefObject<HTMLElement | null>,
): readonly ActiveAlarm[] {
  const [held, setHeld] = useState<readonly ActiveAlarm[]>()
  const rows = held ? inHeldOrder(held, listed) : listed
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

/** The present alarms in the places of those `held`; what has gone keeps its place, and what is new comes last. */
export function inHeldOrder(held: readonly ActiveAlarm[], present: readonly ActiveAlarm[]): ActiveAlarm[] {
  const byKey = new Map(present.map((alarm) => [alarm.key, alarm]))
  const kept = held.map((alarm) => {
    const now = byKey.get(alarm.key)
    byKey.delete(alarm.key)
    return now ?? alarm
  })
  return [...kept, ...byKey.values()]
}
