interface Hotkey {
  ctrl: boolean
  alt: boolean
  shift: boolean
  meta: boolean
  /** In lower case. */
  key: string
}

/** Reads "Ctrl+Alt+F10"; `undefined` when no key is named. */
export function parseHotkey(text: string): Hotkey | undefined {
  const words = text
    .split('+')
    .map((word) => word.trim().toLowerCase())
    .filter((word) => word !== '')
  const key = words.pop()
  if (key === undefined) return undefined
  return {
    ctrl: words.includes('ctrl') || words.includes('control'),
    alt: words.includes('alt'),
    shift: words.includes('shift'),
    meta: words.includes('meta') || words.includes('cmd'),
    key,
  }
}

type KeyPress = Pick<KeyboardEvent, 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey' | 'key'>

/** Whether the key was pressed with exactly the modifiers that the hotkey names. */
export function hotkeyMatches(hotkey: Hotkey | undefined, press: KeyPress): boolean {
  return (
    hotkey !== undefined &&
    press.ctrlKey === hotkey.ctrl &&
    press.altKey === hotkey.alt &&
    press.shiftKey === hotkey.shift &&
    press.metaKey === hotkey.meta &&
    press.key.toLowerCase() === hotkey.key
  )
}

/** Taps into the window's top left corner open the station console. */
const CONSOLE_GESTURE_TAPS = 5
const CONSOLE_GESTURE_MS = 3000
const CONSOLE_GESTURE_CORNER_PX = 80

/** Answers a function that takes taps with their time in ms, and tells for which one the gesture is complete. */
export function cornerTapDetector(
  taps = CONSOLE_GESTURE_TAPS,
  windowMs = CONSOLE_GESTURE_MS,
  cornerPx = CONSOLE_GESTURE_CORNER_PX,
): (x: number, y: number, time: number) => boolean {
  let counted: number[] = []
  return (x, y, time) => {
    const isInside = x <= cornerPx && y <= cornerPx
    counted = isInside ? [...counted.filter((earlier) => time - earlier <= windowMs), time] : []
    if (counted.length < taps) return false
    counted = []
    return true
  }
}
