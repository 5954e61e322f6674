/**
 * Presses belong to what they began on, and run to their end before anything that they set off.
 *
 * A finger that goes up on what it pressed clicks it, however long it rested there. The browser sends no click after a
 * long touch, nor while another finger is down, and gives the click of a short one to whatever lies there by then.
 * A press that was meant for something else reaches nothing.
 */
import {
  answerPress,
  BUTTONS,
  CONTROL,
  FINGER_PX,
  followChanges,
  forgetPress,
  judgePress,
  SCREEN,
} from './meant-presses.ts'

/** What of a press does not reach what lies under it: all of it, or its click alone. */
type Refused = 'all' | 'click' | undefined

interface Press {
  pointer: PointerEvent
  refused: Refused
  /** When the first of the quick presses at its place began. */
  since: number
  isOver: boolean
}

interface Finger {
  /** What lay under it when it went down, from the inside out. */
  path: readonly EventTarget[]
  press: Press
  /** Something has answered the press itself, and keeps the focus where it is. */
  isAnswered: boolean
  pointer: PointerEvent
  /** "cancelled": the browser has taken it to scroll, and does so also where nothing can. */
  end?: PointerEvent | 'cancelled'
}

/** Here the browser places the caret, moves the thumb and closes the list: a page cannot. */
const BROWSERS_OWN =
  'input:not([type=checkbox], [type=radio], [type=button], [type=submit]), textarea, option'
const DOUBLE_CLICK_MS = 500
/** From here on a finger swipes, by the browser's own measure. */
export const SWIPE_PX = 15
/** Longer than a busy panel needs from one step of scrolling to the next. */
const SCROLL_STEP_MS = 100

const fingers = new Map<number, Finger>()
/** The last one of each pointer. */
const presses = new Map<number, Press>()
/** The last one of all, until its click has passed. */
let newest: Press | undefined
const waiting: (() => void)[] = []
let last: { target: Element; at: number } | undefined
const scrolledAt = new WeakMap<EventTarget, number>()
/** Whoever works here last used a finger, no key and no mouse. */
let isByFinger = false

/** For the whole window, once, before anything in it listens. */
export function clickByTouch(): void {
  followChanges()
  addEventListener('pointerdown', begin, true)
  addEventListener('pointermove', move, true)
  addEventListener('pointercancel', cancel, true)
  addEventListener('pointerup', lift, true)
  addEventListener('touchend', click, { capture: true, passive: false })
  for (const type of ['pointerdown', 'pointerup', 'click', 'keydown'])
    addEventListener(type, answerPress, true)
  addEventListener('keydown', noteKey, true)
  hideRing(HTMLElement.prototype)
  hideRing(SVGElement.prototype)
  addEventListener('scroll', ({ target, timeStamp }) => target && scrolledAt.set(target, timeStamp), true)
  for (const type of ['mousedown', 'mouseup', 'click', 'auxclick', 'dblclick'] as const) {
    addEventListener(type, refuse, true)
  }
}

/**
 * Runs at once, or after the press that is going on: a dialog that opened in the middle of it would take it from the
 * button that is being pressed.
 */
export function afterPress(run: () => void): void {
  if (newest === undefined) run()
  else waiting.push(run)
}

/** Why the last press of a pointer does not reach what lies under it. */
export function refusalOf(pointerId: number): Refused {
  return presses.get(pointerId)?.refused
}

/** When the presses began that whatever runs now belongs to. */
export function pressedSince(): number {
  return newest?.since ?? performance.now()
}

function noteKey({ isTrusted }: KeyboardEvent): void {
  // Those of the keyboard on the screen are pressed by fingers.
  if (isTrusted) isByFinger = false
}

/**
 * The focus ring is for whoever works by keys. Wherever a script gives the focus, the browser leaves the ring out after
 * a press of the mouse, but knows nothing of the clicks that are played here. Fields that are typed in always have it.
 */
function hideRing(elements: HTMLOrSVGElement & Element): void {
  const { focus } = elements
  elements.focus = function (this: typeof elements, options) {
    const isHidden = isByFinger && !this.matches(BROWSERS_OWN)
    focus.call(this, isHidden ? { ...options, focusVisible: false } : options)
  }
}

function begin(pointer: PointerEvent): void {
  const { pointerId } = pointer
  isByFinger = pointer.pointerType === 'touch'
  for (const [id, { isOver }] of presses) if (isOver) presses.delete(id)
  const path = pointer.composedPath()
  const { isMeant, since } = judgePress(pointer)
  // A disabled one may be enabled before the press is over.
  const isDisabled = (path[0] as Element).closest?.(':disabled')
  const refused = !isMeant ? 'all' : isDisabled ? 'click' : undefined
  const press: Press = { pointer, refused, since, isOver: false }
  newest = press
  presses.set(pointerId, press)
  if (refused === 'all') pointer.stopPropagation()
  // Nor does it look pressed, as if it held something.
  document.documentElement.toggleAttribute('data-stray', refused === 'all')

  // A pen clicks as a mouse does.
  if (pointer.pointerType !== 'touch') return
  // It may only stop what still rolls after a swipe: the browser knows, and then sends no click.
  if (hasScrolled(path, pointer.timeStamp - SCROLL_STEP_MS)) return
  fingers.set(pointerId, { path, press, isAnswered: false, pointer })
  // The window does not hear of its end when the element is replaced meanwhile.
  path[0]?.addEventListener('touchend', click as EventListener, { passive: false })
}

/** The rest of a press. Keys have no pointer, and of what is played here the click tells it. */
function refuse(event: MouseEvent): void {
  const pointerId =
    event instanceof PointerEvent ? event.pointerId : event.isTrusted ? newest?.pointer.pointerId : undefined
  const refusal = pointerId !== undefined && refusalOf(pointerId)
  if (!refusal || (refusal === 'click' && event.type.startsWith('mouse'))) return
  event.stopPropagation()
  event.preventDefault()
}

/** A mouse whose release was never reported, for example because it went up over another window. */
function move({ pointerId, buttons }: PointerEvent): void {
  if (buttons === 0 && pointerId === newest?.pointer.pointerId) end(newest)
}

function cancel({ pointerId }: PointerEvent): void {
  const finger = fingers.get(pointerId)
  const press = presses.get(pointerId)
  if (finger) finger.end = 'cancelled'
  else forgetPress()
  if (press) end(press)
}

/** The click comes in the same turn. The same pointer may be down again before the page comes to the rest. */
function end(press: Press): void {
  setTimeout(() => {
    press.isOver = true
    if (newest !== press) return
    newest = undefined
    answerPress()
    for (const run of waiting.splice(0)) run()
  })
}

function lift(pointer: PointerEvent): void {
  const { pointerId, clientX, clientY } = pointer
  const press = presses.get(pointerId)
  if (press) {
    const { pointer: down } = press
    const isDragged = Math.max(Math.abs(clientX - down.clientX), Math.abs(clientY - down.clientY)) > FINGER_PX
    if (isDragged) forgetPress()
    end(press)
  }
  const finger = fingers.get(pointerId)
  if (!finger) return
  finger.end = pointer
  finger.isAnswered = finger.pointer.defaultPrevented
}

/** The browser sends it right after "pointerup"; nobody else's click comes once it is prevented. */
function click(event: TouchEvent): void {
  for (const [pointerId, finger] of fingers) {
    const { path, end, pointer, press } = finger
    const up = end === 'cancelled' ? [...event.changedTouches].find(({ target }) => target === path[0]) : end
    if (!up) continue
    fingers.delete(pointerId)
    const isRolled = Math.hypot(up.clientX - pointer.clientX, up.clientY - pointer.clientY) > SWIPE_PX
    const target = isRolled || end === 'cancelled' ? rolledOn(finger, up) : pressedBy(finger)
    if (target?.matches(BROWSERS_OWN) && !press.refused) continue
    if (!target && end === 'cancelled') forgetPress()
    if (event.cancelable) event.preventDefault()
    if (!target || press.refused === 'all') continue
    // As with a mouse, a press on a disabled button still ends what is being typed.
    if (press.refused || target.closest(':disabled:not(fieldset)')) focusFrom(target)
    else playClick(target, finger)
  }
  // The browser may have kept the end of one for itself.
  if (event.touches.length === 0) fingers.clear()
}

/** As with a mouse: the innermost thing that was under the finger then and is now. */
function pressedBy({ path, pointer: { clientX, clientY } }: Finger): Element | undefined {
  const now = document.elementFromPoint(clientX, clientY)
  return path.find((then): then is Element => then instanceof Element && then.contains(now))
}

/** The button that a finger has rolled on without leaving it, unless it scrolled. Rows are only swiped. */
function rolledOn({ path, pointer }: Finger, up: Pick<Touch, 'clientX' | 'clientY'>): Element | undefined {
  const under = path[0] as Element
  const taker = takerOf(under)
  if (taker.matches(BROWSERS_OWN)) return taker
  const pressed = taker.matches(BUTTONS) ? taker : taker.matches(SCREEN) && under.closest('[data-el]')
  const now = document.elementFromPoint(up.clientX, up.clientY)
  if (!pressed || !now || !pressed.contains(now) || takerOf(now) !== taker) return undefined
  const isSwipe =
    hasScrolled(path, pointer.timeStamp) ||
    canScroll(path, up.clientX - pointer.clientX, up.clientY - pointer.clientY)
  return isSwipe ? undefined : pressed
}

/** A busy page hears that the finger is up before it hears that the browser scrolled with it. */
function canScroll(path: readonly EventTarget[], right: number, below: number): boolean {
  const isUpright = Math.abs(below) > Math.abs(right)
  for (const place of path) {
    if (!(place instanceof Element)) return false
    const { touchAction, overflowX, overflowY } = getComputedStyle(place)
    if (touchAction === 'none' || touchAction === 'pinch-zoom') return false
    if (!/auto|scroll/.test(isUpright ? overflowY : overflowX)) continue
    const { scrollTop, scrollLeft, scrollHeight, scrollWidth, clientHeight, clientWidth } = place
    const before = isUpright ? scrollTop : scrollLeft
    const after = isUpright ? scrollHeight - clientHeight - before : scrollWidth - clientWidth - before
    if ((isUpright ? below : right) > 0 ? before > 0 : after >= 1) return true
  }
  return false
}

/** What would take a press on the element. */
function takerOf(element: Element): Element {
  return element.closest(`${CONTROL}, ${SCREEN}`) ?? element
}

function hasScrolled(path: readonly EventTarget[], since: number): boolean {
  return path.some((place) => (scrolledAt.get(place) ?? -Infinity) > since)
}

function playClick(target: Element, { isAnswered, end, pointer }: Finger): void {
  const { clientX, clientY, screenX, screenY, pointerType, isPrimary, timeStamp } = pointer
  const isSecond = last?.target === target && timeStamp - last.at < DOUBLE_CLICK_MS
  last = isSecond ? undefined : { target, at: timeStamp }
  const place = { clientX, clientY, screenX, screenY, detail: isSecond ? 2 : 1 }
  const usual = { bubbles: true, cancelable: true, composed: true, view: window, ...place }
  // For everybody else, a cancelled pointer has ended without a click.
  const pointerId = end === 'cancelled' ? -1 : pointer.pointerId

  if (!isAnswered) {
    const field = target.closest('label')?.control ?? target
    if (target.dispatchEvent(new MouseEvent('mousedown', { ...usual, buttons: 1 }))) focusFrom(field)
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
    if (place === document.activeElement && place !== document.body) return
  }
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}
