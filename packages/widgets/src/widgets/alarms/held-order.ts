import type { ActiveAlarm } from '@zelmora/plugin-api'
import { type RefObject, useEffect, useEffectEvent, useState } from 'react'

/** In ms. Longer than from one press to the next: in a shower of alarms, rows may have moved under the first press. */
const HOLD_AFTER_MS = 2000

/** Keeps every alarm in its place while somebody presses in the list, which shows those `listed` of all `alarms`. */
export function useHeldOrder(
  listed: readonly ActiveAlarm[],
  alarms: readonly ActiveAlarm[],
  list: RefObject<HTMLElement | null>,
): readonly ActiveAlarm[] {
  const [held, setHeld] = useState<readonly ActiveAlarm[]>()
  const rows = held ? inHeldOrder(held, listed, alarms) : listed
  usePressing(list, (isPressing) => setHeld(isPressing ? rows : undefined))
  return rows
}

/** Calls `changed` when somebody begins to press in a list, and again when nobody has pressed there for a while. */
export function usePressing(
  list: RefObject<HTMLElement | null>,
  changed: (isPressing: boolean) => void,
): void {
  const tell = useEffectEvent(changed)
  useEffect(() => {
    let release: ReturnType<typeof setTimeout> | undefined
    let pressing: number | undefined
    const press = ({ target, pointerId }: PointerEvent) => {
      if (!list.current?.contains(target as Node)) return
      clearTimeout(release)
      pressing = pointerId
      tell(true)
    }
    const letGo = ({ pointerId }: PointerEvent) => {
      // Presses elsewhere must not keep new alarms at the end of the list.
      if (pointerId !== pressing) return
      pressing = undefined
      release = setTimeout(() => tell(false), HOLD_AFTER_MS)
    }
    // The window also hears of presses that no element takes.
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
}

/** Every alarm as it is now, in the order `held`. Alarms that have left the list stay, and new ones come last. */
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

/** What is true of an alarm that the engine no longer lists. */
const OVER = {
  state: 'NORMAL',
  active: false,
  acked: true,
  shelved: undefined,
  suppressed: undefined,
  outOfService: undefined,
} as const
