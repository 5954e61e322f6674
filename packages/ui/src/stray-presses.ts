/**
 * Tells a press that was meant for something else: one that comes right after another at the same place acts only on
 * what took presses there then, and none acts on what has just come by itself to where something else was.
 */

/** What of a press does not reach what lies under it: all of it, or its click alone. */
export type Refused = 'all' | 'click' | undefined

interface Press {
  pointerId: number
  x: number
  y: number
  /** All that lay under it, from the inside out. */
  path: readonly Thing[]
  /** As far as to what took it: whatever is disabled may take the next one. */
  pressed: readonly Thing[]
  /** What could be pressed within reach of it. */
  beside: readonly Thing[]
  refused: Refused
  /** Once all that it did is drawn. */
  endedAt: number
}

interface Thing {
  element: Element
  parent: Element | null
  box: DOMRect
}

interface Gone {
  name: string | null
  box: DOMRect
  at: number
}

export const BUTTONS = 'button, [role=button]'
/** Its click areas are no elements of their own: it takes their presses. */
export const SCREEN = '.hmi-screen'
const TAKES_PRESSES = `${BUTTONS}, a, input, select, textarea, label, option, [role=option], [tabindex], ${SCREEN}`
/** As long as a press may still be meant for what lay there before. */
export const SETTLING_MS = 500
/** Across and down: two presses no farther apart are at the same place. */
export const FINGER_PX = 30
/** Farther inside, a thing with round corners is hit. */
const EDGE_PX = 12

let recent: Press[] = []
const arrivedAt = new WeakMap<Element, number>()
const shownAt = new WeakMap<Element, number>()
const gone: Gone[] = []
/** What is drawn now answers a press. */
let isAnswering = false

/**
 * Tells that something has come to where other things lay. Unless it answers a press, whoever presses there next may not
 * have seen it.
 */
export function hasArrived(element: Element): void {
  if (!isAnswering) arrivedAt.set(element, performance.now())
}

/**
 * For what comes and goes with a value: it takes no press that was meant for another thing at its place. One that blinks
 * can be pressed whenever it is seen. Answers what to call before the element goes.
 */
export function hasShown(element: Element): () => void {
  if (!isAnswering) shownAt.set(element, performance.now())
  return () => {
    while (gone[0] && !isSettling(gone[0].at, performance.now())) gone.shift()
    if (!element.matches(TAKES_PRESSES) && !element.querySelector(TAKES_PRESSES)) return
    gone.push({ name: nameOf(element), box: element.getBoundingClientRect(), at: performance.now() })
  }
}

/** Where somebody has just pressed. */
export function pressedPlace(): Pick<Press, 'x' | 'y'> | undefined {
  return recent.findLast(({ endedAt }) => isSettling(endedAt, performance.now()))
}

/** React draws what a press changes in the same turn. */
export function answerPress(): void {
  isAnswering = true
  setTimeout(() => {
    isAnswering = false
  })
}

export function judgePress(pointer: PointerEvent): Refused {
  const { pointerId, clientX: x, clientY: y, timeStamp, target } = pointer
  // No other is down, whether its end was reported or not.
  if (pointer.isPrimary) for (const press of recent) endPressOf(press.pointerId)
  const isHere = (press: Press) => isNear(press.x - x, press.y - y)
  recent = recent.filter(({ endedAt }) => isSettling(endedAt, timeStamp))
  // Whoever has seen what a press did, and pressed elsewhere since, comes back on purpose: keys that change places in the
  // middle of a word. A busy page hears of a press long after it, and may only then answer the one before.
  recent = recent.filter((press) => press.endedAt > timeStamp || isHere(press))
  if (!(target instanceof Element)) return undefined
  const thing = takerOf(target)
  const isStray =
    hasJustCome(target, timeStamp) ||
    hasCoveredOther(thing, x, y, timeStamp) ||
    recent.some((press) => isHere(press) && !wasThere(thing, press, x, y))
  // A disabled one may be enabled before the press is over.
  const refused = isStray ? 'all' : thing.matches(':disabled') ? 'click' : undefined
  const path = pathOf(target)
  recent.push({
    pointerId,
    x,
    y,
    path,
    pressed: path.slice(0, path.findIndex(({ element }) => element === thing) + 1),
    beside: thingsBeside(x, y),
    refused,
    endedAt: Number.POSITIVE_INFINITY,
  })
  return refused
}

export function refusalOf(pointerId: number): Refused {
  return recent.findLast((press) => press.pointerId === pointerId)?.refused
}

export function endPressOf(pointerId: number): void {
  for (const press of recent) {
    if (press.pointerId === pointerId) press.endedAt = Math.min(press.endedAt, performance.now())
  }
}

/** It has scrolled: what lies there now has come with the finger. */
export function forgetPress(pointerId: number): void {
  recent = recent.filter((press) => press.pointerId !== pointerId)
}

/** What would take a press on the element. */
export function takerOf(element: Element): Element {
  return element.closest(TAKES_PRESSES) ?? element
}

function isSettling(since: number, now: number): boolean {
  return now - since < SETTLING_MS
}

function isNear(right: number, below: number): boolean {
  return Math.abs(right) <= FINGER_PX && Math.abs(below) <= FINGER_PX
}

function isIn({ left, right, top, bottom }: DOMRect, x: number, y: number): boolean {
  return left <= x && x <= right && top <= y && y <= bottom
}

function hasJustCome(target: Element, now: number): boolean {
  for (let place: Element | null = target; place; place = place.parentElement) {
    if (isSettling(arrivedAt.get(place) ?? -Infinity, now)) return true
  }
  return false
}

function hasCoveredOther(thing: Element, x: number, y: number, now: number): boolean {
  const shown = thing.closest('[data-el]')
  const since = shown && shownAt.get(shown)
  if (!since || !isSettling(since, now)) return false
  const hasReplaced = gone.some(
    ({ name, box, at }) => isSettling(at, since) && name !== nameOf(shown) && isIn(box, x, y),
  )
  const screen = shown.closest(SCREEN)
  const below = document.elementsFromPoint(x, y).map(takerOf)
  return (
    hasReplaced ||
    below.some((other) => screen?.contains(other) && !shown.contains(other) && !other.contains(shown))
  )
}

function pathOf(hit: Element): Thing[] {
  const path: Thing[] = []
  for (let place: Element | null = hit; place; place = place.parentElement) path.push(thingOf(place))
  return path
}

function thingOf(element: Element): Thing {
  return { element, parent: element.parentElement, box: element.getBoundingClientRect() }
}

/** Looking what lies at a point is slow on a full screen, and so only done where something can be. */
function thingsBeside(x: number, y: number): Thing[] {
  const around = [
    [x - FINGER_PX, y],
    [x + FINGER_PX, y],
    [x, y - FINGER_PX],
    [x, y + FINGER_PX],
  ] as const
  const larger = around.map(([x, y]) => document.elementFromPoint(x, y)).filter((hit) => hit !== null)
  const things = larger.map((hit) => thingOf(takerOf(hit)))
  for (const element of document.querySelectorAll(`${TAKES_PRESSES}, .disabled`)) {
    const thing = thingOf(element)
    const { left, right, top, bottom } = thing.box
    const isBeside = isNear(nearest(x, left, right, 0) - x, nearest(y, top, bottom, 0) - y)
    if (!isBeside) continue
    const hit = document.elementFromPoint(nearest(x, left, right, EDGE_PX), nearest(y, top, bottom, EDGE_PX))
    // Also what takes no presses yet, because it is disabled.
    if (element.contains(hit) && takerOf(hit!).contains(element)) things.push(thing)
  }
  return things
}

/** The place from start to end that is nearest to the given one, and as far inside as there is room. */
function nearest(place: number, start: number, end: number, inside: number): number {
  const edge = Math.min(inside, (end - start) / 3)
  return Math.min(Math.max(place, start + edge), end - edge)
}

function wasThere(thing: Element, { path, pressed, beside }: Press, x: number, y: number): boolean {
  if (pressed.some((then) => isSame(then, thing))) return true
  const isUncovered = path.some(({ element, box }) => !element.isConnected && isIn(box, x, y))
  return !isUncovered && beside.some((then) => isSame(then, thing) && isIn(then.box, x, y))
}

function isSame({ element, parent }: Thing, now: Element): boolean {
  const isRedrawn = !element.isConnected && parent === now.parentElement && nameOf(element) === nameOf(now)
  return element === now || isRedrawn
}

function nameOf(element: Element): string | null {
  return element.getAttribute('data-el') ?? element.ariaLabel ?? element.textContent
}
