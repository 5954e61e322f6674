import { FINGER_PX, pressedPlace } from '@zelmora/ui'

/** Pixels between a moved dialog and the edges of the window. */
const MARGIN = 8

/**
 * Moves the digits of a keypad away from the finger that has opened it, where the rest of a double tap would type a
 * digit. The keypad stays where it is when a small window has no other room for it.
 */
export function moveBesideFinger(keys: HTMLElement): void {
  const finger = pressedPlace()
  const dialog = keys.closest<HTMLElement>('[role="dialog"]')
  if (!finger || !dialog) return
  const move = () => {
    const way = wayFrom(finger, keys, dialog)
    if (way) dialog.style.translate = `${way.x}px ${way.y}px`
    return way !== undefined
  }
  if (move()) return
  // On a low panel the keys stand beside the display, and can change places with it.
  dialog.dataset.keys = 'left'
  if (!move()) delete dialog.dataset.keys
}

interface Place {
  x: number
  y: number
}

function wayFrom(finger: Place, keys: HTMLElement, dialog: HTMLElement): Place | undefined {
  const digits = [...keys.querySelectorAll('.digit')].map((digit) => digit.getBoundingClientRect())
  const reach = FINGER_PX + 1
  const right = finger.x + reach - Math.min(...digits.map(({ left }) => left))
  const left = finger.x - reach - Math.max(...digits.map(({ right }) => right))
  const down = finger.y + reach - Math.min(...digits.map(({ top }) => top))
  const up = finger.y - reach - Math.max(...digits.map(({ bottom }) => bottom))
  if (right <= 0 || left >= 0 || down <= 0 || up >= 0) return { x: 0, y: 0 }
  const box = dialog.getBoundingClientRect()
  return [
    { x: right, y: 0 },
    { x: left, y: 0 },
    { x: 0, y: down },
    { x: 0, y: up },
  ]
    .filter(({ x }) => box.left + x >= MARGIN && box.right + x <= innerWidth - MARGIN)
    .filter(({ y }) => box.top + y >= MARGIN && box.bottom + y <= innerHeight - MARGIN)
    .sort((a, b) => Math.abs(a.x + a.y) - Math.abs(b.x + b.y))[0]
}
