import { FINGER_PX, pressedPlace } from '@zelmora/ui'

/** Pixels between a moved dialog and the edges of the window. */
const MARGIN = 8

/**
 * Keeps the keys of a dialog from under the finger that has opened it: there, the first digit could not be told from the
 * rest of a double tap. The dialog stays where a small window has no other room for it.
 */
export function moveBesideFinger(keys: HTMLElement): void {
  const finger = pressedPlace()
  const dialog = keys.closest<HTMLElement>('[role="dialog"]')
  if (!finger || !dialog) return
  const { left, right, top, bottom } = keys.getBoundingClientRect()
  const reach = FINGER_PX + 1
  const ways = [
    { x: finger.x + reach - left, y: 0 },
    { x: finger.x - reach - right, y: 0 },
    { x: 0, y: finger.y + reach - top },
    { x: 0, y: finger.y - reach - bottom },
  ]
  const isUnder = ways[0]!.x > 0 && ways[1]!.x < 0 && ways[2]!.y > 0 && ways[3]!.y < 0
  if (!isUnder) return
  const box = dialog.getBoundingClientRect()
  const way = ways
    .filter(({ x }) => box.left + x >= MARGIN && box.right + x <= innerWidth - MARGIN)
    .filter(({ y }) => box.top + y >= MARGIN && box.bottom + y <= innerHeight - MARGIN)
    .sort((a, b) => Math.abs(a.x + a.y) - Math.abs(b.x + b.y))[0]
  if (way) dialog.style.translate = `${way.x}px ${way.y}px`
}
