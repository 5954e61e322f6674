/**
 * Presses belong to what they began on, and run to their end before anything that they set off.
 *
 * A finger that goes up on what it pressed clicks it, however long it rested there. The browser sends no click after a
 * long touch, nor while another finger is down, and gives the click of a short one to whatever lies there by then.
 */

interface Finger {
  /** What lay under it when it went down, from the inside out. */
  path: readonly EventTarget[]
  /** Something has answered the press itself, and keeps the focus where it is. */
  isAnswered: boolean
  pointer: PointerEvent
}

/** Here the browser places the caret, moves the thumb and closes the list: a page cannot. */
const BROWSERS_OWN =
  'input:not([type=checkbox], [type=radio], [type=button], [type=submit]), textarea, option'
const DOUBLE_CLICK_MS = 500
/** From here on a finger swipes, by the browser's own measure. */
export const SWIPE_PX = 15
/** Longer than a busy panel needs from one step of scrolling to the next. */
const SCROLL_STEP_MS = 100

const down = new Map<number, Finger>()
let lifted: Finger[] = []
/** The pointer that went down last, until its click has passed. */
let newest: number | undefined
const waiting: (() => void)[] = []
let last: { target: Element; at: number } | undefined
let scrolled: { target: EventTarget | null; at: number } | undefined

/** For the whole window, before anything in it listens. Asked for again, it changes nothing. */
export function clickByTouch(): void {
  addEventListener('pointerdown', press, true)
  addEventListener('pointermove', move, true)
  addEventListener('pointercancel', forget, true)
  addEventListener('pointerup', lift, true)
  addEventListener('touchend', click, { capture: true, passive: false })
  addEventListener('scroll', ({ target, timeStamp }) => (scrolled = { target, at: timeStamp }), true)
}

/**
 * Runs at once, or after the press that is going on: a dialog that opened in the middle of it would take it from the
 * button that is being pressed.
 */
export function afterPress(run: () => void): void {
  if (newest === undefined) run()
  else waiting.push(run)
}

function press(pointer: PointerEvent): void {
  newest = pointer.pointerId
  // A pen clicks as a mouse does.
  if (pointer.pointerType !== 'touch') return
  const path = pointer.composedPath()
  // It may only stop what still rolls after a swipe: the browser knows, and then sends no click.
  if (scrolled && pointer.timeStamp - scrolled.at < SCROLL_STEP_MS && path.includes(scrolled.target!)) return
  down.set(pointer.pointerId, { path, isAnswered: false, pointer })
  // The window does not hear of its end when the element is replaced meanwhile.
  path[0]?.addEventListener('touchend', click as EventListener, { passive: false })
}

/** A mouse whose release was never reported, for example because it went up over another window. */
function move({ pointerId, buttons }: PointerEvent): void {
  if (buttons === 0 && pointerId === newest) endPress(pointerId)
}

/** The browser scrolls with it. */
function forget({ pointerId }: PointerEvent): void {
  down.delete(pointerId)
  endPress(pointerId)
}

/** The click comes in the same turn. */
function endPress(pointerId: number): void {
  setTimeout(() => {
    if (newest !== pointerId) return
    newest = undefined
    for (const run of waiting.splice(0)) run()
  })
}

function lift(pointer: PointerEvent): void {
  endPress(pointer.pointerId)
  const finger = down.get(pointer.pointerId)
  if (!finger) return
  down.delete(pointer.pointerId)
  // A busy page hears that the finger is up before it hears that the browser scrolled with it.
  const { clientX, clientY } = finger.pointer
  if (Math.hypot(pointer.clientX - clientX, pointer.clientY - clientY) > SWIPE_PX) return
  lifted.push({ ...finger, isAnswered: finger.pointer.defaultPrevented, pointer })
}

/** The browser sends it right after "pointerup"; nobody else's click comes once it is prevented. */
function click(event: TouchEvent): void {
  const fingers = lifted
  lifted = []
  for (const finger of fingers) {
    const target = pressedBy(finger)
    if (target?.matches(BROWSERS_OWN)) continue
    event.preventDefault()
    if (target && !target.closest(':disabled:not(fieldset)')) playClick(target, finger)
  }
}

/** As with a mouse: the innermost thing that was under the finger then and is now. */
function pressedBy({ path, pointer: { clientX, clientY } }: Finger): Element | undefined {
  const now = document.elementFromPoint(clientX, clientY)
  return path.find((then): then is Element => then instanceof Element && then.contains(now))
}

function playClick(target: Element, { isAnswered, pointer }: Finger): void {
  const { clientX, clientY, screenX, screenY, pointerId, pointerType, isPrimary, timeStamp } = pointer
  const isSecond = last?.target === target && timeStamp - last.at < DOUBLE_CLICK_MS
  last = isSecond ? undefined : { target, at: timeStamp }
  const place = { clientX, clientY, screenX, screenY, detail: isSecond ? 2 : 1 }
  const usual = { bubbles: true, cancelable: true, composed: true, view: window, ...place }

  if (!isAnswered) {
    if (target.dispatchEvent(new MouseEvent('mousedown', { ...usual, buttons: 1 }))) focusFrom(target)
    target.dispatchEvent(new MouseEvent('mouseup', usual))
  }
  target.dispatchEvent(new PointerEvent('click', { ...usual, pointerId, pointerType, isPrimary }))
  if (isSecond) target.dispatchEvent(new MouseEvent('dblclick', usual))
  if (target instanceof HTMLSelectElement) target.showPicker()
}

/** The nearest thing around a press that can have the focus gets it; beside all of them nothing has it. */
function focusFrom(target: Element): void {
  for (let place: Element | null = target; place; place = place.parentElement) {
    if (place instanceof HTMLElement || place instanceof SVGElement) place.focus({ preventScroll: true })
    if (place === document.activeElement) return
  }
}
