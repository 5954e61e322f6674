/**
 * Tells a press that was meant for something else: it acts only on what could be seen at its place when somebody made up
 * his mind to press there, or on what looks and does the same. Quick presses at one place are all meant for what the
 * first of them hit.
 */
import {
  afterPainting,
  asItLies,
  BUTTONS,
  type Change,
  canBePressed,
  changesThat,
  doesTheSame,
  expectAnswer,
  hasGoneByItself,
  isIn,
  lookBack,
  looksTheSame,
  type Thing,
  thingAt,
} from './drawn-changes.ts'

/** What of a press does not reach what lies under it: all of it, or its click alone. */
export type Refused = 'all' | 'click' | undefined

export interface Press {
  pointerId: number
  /** Where it went down, and later where it went up. */
  x: number
  y: number
  /** Absent where nothing can be pressed, or something was dragged. */
  meant: Thing | undefined
  refused: Refused
  /** When the first of the quick presses at its place began. */
  since: number
  /** The same, but after the last press elsewhere: who comes back has seen what his presses did. */
  backSince: number
  /** Once all that it did is painted. */
  endedAt: number
}

/** With its ✕. Whoever presses it wants it out of the way. */
const NOTICE = '.zm-toast, .zm-toast > button'
/** Presses at one place that follow each other sooner belong together. */
export const SETTLING_MS = 500
/** Across and down: two presses no farther apart are at the same place. */
export const FINGER_PX = 30

let recent: Press[] = []

/** Where somebody has just pressed. */
export function pressedPlace(): Pick<Press, 'x' | 'y'> | undefined {
  return recent.findLast(({ endedAt }) => isSettling(endedAt, performance.now()))
}

/** A busy page hears of a press long after it: what counts is when it began. */
export function judgePress({
  target,
  pointerId,
  isPrimary,
  timeStamp,
  clientX: x,
  clientY: y,
}: PointerEvent): Press {
  // No other is down, whether its end was reported or not.
  if (isPrimary) for (const press of recent) press.endedAt = Math.min(press.endedAt, timeStamp)
  recent = recent.filter(({ endedAt }) => isSettling(endedAt, timeStamp))
  const last = recent.findLast(
    (press) => isNear(press.x - x, press.y - y) || isOnGoneButton(press.meant, x, y),
  )
  const isBack = last !== recent.at(-1)
  const since = last?.since ?? timeStamp
  const backSince = last && !isBack ? last.backSince : timeStamp

  const thing = thingAt(target instanceof Element ? target : document.body, x, y)
  const press: Press = {
    pointerId,
    x,
    y,
    meant: canBePressed(thing) ? asItLies(thing) : undefined,
    // A disabled one may be enabled before the press is over.
    refused: thing.matches(':disabled') ? 'click' : undefined,
    since,
    backSince,
    endedAt: Number.POSITIVE_INFINITY,
  }
  if (thing.matches(NOTICE)) return press
  const unseen = changesThat(
    ({ seenAt, isAnswer, reactionMs }) =>
      seenAt > (isAnswer ? backSince : since) || seenAt + reactionMs > timeStamp,
  )
  // The list holds still from now on, and the next press counts.
  if (last?.meant?.element !== thing && isPartOf('swapped', unseen, thing))
    return { ...press, refused: 'all' }
  const other = seenInstead(thing, press, unseen, last, isBack)
  if (other) {
    press.refused = 'all'
    press.meant = other
    press.since = Math.min(since, ...unseen.map(({ seenAt }) => seenAt - 1))
  }
  if (press.meant?.element.matches(NOTICE)) return press
  if (press.meant) expectAnswer(press.meant.element)
  recent.push(press)
  return press
}

/** What somebody saw at the place, unless he can have meant the thing that is there now. */
function seenInstead(
  thing: Element,
  { x, y, since }: Press,
  unseen: readonly Change[],
  last: Press | undefined,
  isBack: boolean,
): Thing | undefined {
  const isNew = isPartOf('came', unseen, thing)
  const isSame = (then: Thing) => {
    const { left, top } = thing.getBoundingClientRect()
    const isRedrawn = isNew && isNear(left - then.box.left, top - then.box.top) && looksTheSame(then, thing)
    return then.element === thing || isRedrawn
  }
  const meant = last?.meant
  if (meant && isSame(meant)) return undefined
  const wasHere = meant && !isBack && isIn(meant.box, x, y)
  if (wasHere && (isNew || !isIn(meant.element.getBoundingClientRect(), x, y))) return meant
  const before = unseen.length > 0 ? lookBack(x, y, since, unseen) : undefined
  if (before) return isSame(before) && doesTheSame(before, thing) ? undefined : before
  return isPartOf('covers', unseen, thing) ? asItLies(document.body) : undefined
}

function isPartOf(kind: 'came' | 'covers' | 'swapped', changes: readonly Change[], thing: Element): boolean {
  return changes.some((change) => change[kind].some((root) => root.contains(thing)))
}

/** Who hammers on a button presses all over it. */
function isOnGoneButton(meant: Thing | undefined, x: number, y: number): boolean {
  if (!meant?.element.matches(BUTTONS)) return false
  return isIn(meant.box, x, y) && hasGoneByItself(meant.element)
}

/** Where it went up: a pointer that dragged has pressed nothing where it began. */
export function liftPress(press: Press, x: number, y: number): void {
  if (!isNear(press.x - x, press.y - y)) press.meant = undefined
  Object.assign(press, { x, y })
}

export function endPress(press: Press): void {
  afterPainting(() => {
    press.endedAt = Math.min(press.endedAt, performance.now())
  })
}

/** It has scrolled: what lies there now has come with the finger. */
export function forgetPress(press: Press): void {
  recent = recent.filter((other) => other !== press)
}

function isSettling(since: number, now: number): boolean {
  return now - since < SETTLING_MS
}

function isNear(right: number, below: number): boolean {
  return Math.abs(right) <= FINGER_PX && Math.abs(below) <= FINGER_PX
}
