/**
 * A press belongs to the element on which it began, and runs to its end before anything that it sets off.
 *
 * A finger that goes up on the element that it has pressed clicks it, however long it rested there. By itself, the
 * browser sends no click after a long touch, nor while another finger is down, and it gives the click of a short touch
 * to whatever lies there by then.
 *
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

/** How much of a press is kept from the element under it: all of it, or only its click. */
type Refused = 'all' | 'click' | undefined

interface Press {
  pointer: PointerEvent
  refused: Refused
  /** When the series of quick presses began to which this press belongs. */
  since: number
  isOver: boolean
}

interface Finger {
  /** The elements that lay under the finger when it went down, from the inside out. */
  path: readonly EventTarget[]
  press: Press
  /** Whether some code has prevented the browser's own answer to the press, so that the focus stays where it is. */
  isAnswered: boolean
  pointer: PointerEvent
  /**
   * Absent while the finger is down. "cancelled": the browser has taken the touch for scrolling, even where nothing can
   * scroll.
   */
  end?: PointerEvent | 'cancelled'
}

/**
 * These controls keep the browser's own clicks: only the browser can place the caret, move the thumb of a slider and
 * close a list. Where some code answers the press in its place, they are pressed like all others.
 */
const BROWSERS_OWN =
  'input:not([type=checkbox], [type=radio], [type=button], [type=submit]), textarea, option'
const DOUBLE_CLICK_MS = 500
/** A finger that has moved farther than this swipes. The browser measures by the same distance. */
export const SWIPE_PX = 15
/** In ms. Even a busy panel needs less from one step of scrolling to the next. */
const SCROLL_STEP_MS = 100

const fingers = new Map<number, Finger>()
/** The last press of each pointer, by the pointer's id. */
const presses = new Map<number, Press>()
/** The last press of all pointers, until its click has passed. */
let newest: Press | undefined
const waiting: (() => void)[] = []
let last: { target: Element; at: number } | undefined
const scrolledAt = new WeakMap<EventTarget, number>()
/** Whether the window was last operated by a finger, and not by a key or the mouse. */
let isByFinger = false

/**
 * Makes all presses in the window follow the rules above. Called once, before anything in the window listens for
 * events.
 */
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
 * Calls `run` at once, or after the press that is going on: a dialog that opened in the middle of a press would take it
 * from the button that is being pressed.
 */
export function afterPress(run: () => void): void {
  if (newest === undefined) run()
  else waiting.push(run)
}

/** Answers how much of a pointer's last press is kept from the element under it. */
export function refusalOf(pointerId: number): Refused {
  return presses.get(pointerId)?.refused
}

/** Answers when the series of presses began that has set off the code that runs now. Without a press, that is now. */
export function pressedSince(): number {
  return newest?.since ?? performance.now()
}

function noteKey({ isTrusted }: KeyboardEvent): void {
  // Events of the keyboard on the screen are not trusted. Its keys are pressed by fingers.
  if (isTrusted) isByFinger = false
}

/**
 * Leaves the focus ring out while somebody works by finger, since the ring is for those who work by keys. After a press
 * of the mouse, the browser does the same, but it knows nothing of the clicks that are played here. Fields in which
 * somebody types always have the ring.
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
  // A button that is disabled now may be enabled before the press is over.
  const isDisabled = (path[0] as Element).closest?.(':disabled')
  const refused = !isMeant ? 'all' : isDisabled ? 'click' : undefined
  const press: Press = { pointer, refused, since, isOver: false }
  newest = press
  presses.set(pointerId, press)
  if (refused === 'all') pointer.stopPropagation()
  // The styles draw no button as pressed while a refused press goes on.
  document.documentElement.toggleAttribute('data-stray', refused === 'all')

  // The browser itself clicks for a pen, as it does for a mouse.
  if (pointer.pointerType !== 'touch') return
  // The touch may only stop a list that still rolls after a swipe. The browser knows that, and then sends no click.
  if (hasScrolled(path, pointer.timeStamp - SCROLL_STEP_MS)) return
  fingers.set(pointerId, { path, press, isAnswered: false, pointer })
  // When the element is replaced meanwhile, the window is not told of the end of the touch, but the element is.
  path[0]?.addEventListener('touchend', click as EventListener, { passive: false })
}

/**
 * Keeps the mouse events of a refused press from the elements. Clicks by keys have no pointer, and so are never
 * refused.
 */
function refuse(event: MouseEvent): void {
  const pointerId =
    event instanceof PointerEvent ? event.pointerId : event.isTrusted ? newest?.pointer.pointerId : undefined
  const refusal = isLate(event) ? 'all' : pointerId !== undefined && refusalOf(pointerId)
  if (!refusal || (refusal === 'click' && event.type.startsWith('mouse'))) return
  event.stopPropagation()
  event.preventDefault()
}

/**
 * Whether the next press has begun before a busy browser clicks the field that a finger has tapped. The field has had the
 * focus since, and would take it from the next one, in the middle of a number.
 */
function isLate({ isTrusted, timeStamp }: MouseEvent): boolean {
  return isTrusted && [...presses.values()].some(({ pointer }) => pointer.timeStamp > timeStamp)
}

/** Ends the press of a mouse whose release was never reported, for example because it went up over another window. */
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

/**
 * Ends a press after its click, which comes in the same turn. By then, the same pointer may have begun another press.
 */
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

/**
 * Clicks what the finger has pressed. The browser sends "touchend" right after "pointerup", and no click of its own
 * once "touchend" is prevented.
 */
function click(event: TouchEvent): void {
  for (const [pointerId, finger] of fingers) {
    const { path, end, isAnswered, pointer, press } = finger
    const up = end === 'cancelled' ? [...event.changedTouches].find(({ target }) => target === path[0]) : end
    if (!up) continue
    fingers.delete(pointerId)
    const isRolled = Math.hypot(up.clientX - pointer.clientX, up.clientY - pointer.clientY) > SWIPE_PX
    const target = isRolled || end === 'cancelled' ? rolledOn(finger, up) : pressedBy(finger)
    if (target instanceof HTMLElement && target.matches(BROWSERS_OWN) && !press.refused && !isAnswered) {
      // A busy browser gives the focus long after. What somebody types meanwhile is meant for this field.
      const isTapped = !isRolled && end !== 'cancelled'
      if (isTapped && !target.matches('option, [type=range]')) target.focus({ preventScroll: true })
      continue
    }
    if (!target && end === 'cancelled') forgetPress()
    if (event.cancelable) event.preventDefault()
    if (!target || press.refused === 'all') continue
    // As with a mouse, a press on a disabled button still ends what is being typed.
    if (press.refused || target.closest(':disabled:not(fieldset)')) focusFrom(target)
    else playClick(target, finger)
  }
  // No finger is down any more, even if the browser has not reported the end of every touch.
  if (event.touches.length === 0) fingers.clear()
}

/**
 * Answers what the finger clicks. As with a mouse, it is the innermost element that lay at the pressed place and still
 * lies there.
 */
function pressedBy({ path, pointer: { clientX, clientY } }: Finger): Element | undefined {
  const now = document.elementFromPoint(clientX, clientY)
  return path.find((then): then is Element => then instanceof Element && then.contains(now))
}

/**
 * Answers the button on which a finger has rolled without leaving it, unless the finger scrolled. Rows of a list take
 * no such click, since they are swiped.
 */
function rolledOn(
  { path, pointer, isAnswered }: Finger,
  up: Pick<Touch, 'clientX' | 'clientY'>,
): Element | undefined {
  const under = path[0] as Element
  const taker = takerOf(under)
  if (taker.matches(BROWSERS_OWN)) return isAnswered ? undefined : taker
  const pressed = taker.matches(BUTTONS) ? taker : taker.matches(SCREEN) && under.closest('[data-el]')
  const now = document.elementFromPoint(up.clientX, up.clientY)
  if (!pressed || !now || !pressed.contains(now) || takerOf(now) !== taker) return undefined
  const isSwipe =
    hasScrolled(path, pointer.timeStamp) ||
    canScroll(path, up.clientX - pointer.clientX, up.clientY - pointer.clientY)
  return isSwipe ? undefined : pressed
}

/**
 * Whether anything under the finger can scroll in its direction. A busy page is told that the finger is up before it is
 * told that the browser has scrolled.
 */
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

/** Answers the element that takes a press on this one. */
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
  // For all other code, a cancelled pointer has ended without a click, so that this click must not name it.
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

/**
 * Gives the focus to the nearest element around a press that can have it. If there is none, nothing keeps the focus.
 */
function focusFrom(target: Element): void {
  for (let place: Element | null = target; place; place = place.parentElement) {
    if (place instanceof HTMLElement || place instanceof SVGElement) place.focus({ preventScroll: true })
    if (place === document.activeElement && place !== document.body) return
  }
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}
