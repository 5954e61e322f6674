/** What can be pressed, and what has lately come, gone or moved in the window: somebody may have seen something else. */

/** As it lay there when it was last looked at. */
export interface Thing {
  element: Element
  parent: Element | null
  dialog: Element | null
  box: DOMRect
  /** Of an element of a screen: all that decides what it does. */
  purpose: string | undefined
}

/** What was drawn inside one element in one go. */
export interface Change {
  came: readonly Element[]
  gone: readonly { element: Element; parent: Node; next: Node | null }[]
  /** What came over other things, or to where others were. */
  covers: readonly Element[]
  /** What stands for something else now. */
  swapped: readonly Element[]
  /** Drawn by a press, and not by anything that went on meanwhile. */
  isAnswer: boolean
  /** Once it is painted. */
  seenAt: number
  /** Nobody can act sooner on what comes by itself. */
  reactionMs: number
}

export const BUTTONS = 'button, [role=button]'
/** It takes the presses of the click areas that are drawn on it. */
export const SCREEN = '.hmi-screen'
const CLICK_AREA = '#hit'
const COVERS = '[role=dialog], .hmi-backdrop, .zm-scrim'
const TAKES_PRESSES = `${BUTTONS}, a, input, select, textarea, label, option, [role=option], [tabindex], ${SCREEN}`
/** Also what takes presses at other times. */
const THINGS = `${TAKES_PRESSES}, ${COVERS}, .disabled, .zm-toast`
/** What changes by itself. Pages and other dialogs answer somebody, though often the engine has to answer first. */
const LIVE = `${SCREEN}, .zm-keypad, .zm-confirm, .zm-toast`
const REACTION_MS = 500
/** What comes back within this time blinks, and what goes within this time after a press on it answers that. */
const MEMORY_MS = 2000

/** What the elements of a screen do, by their ids. */
const purposes = new WeakMap<Element, (id: string) => object | undefined>()
let changes: readonly Change[] = []
let observer: MutationObserver | undefined
/** While it is not 0, what is drawn answers a press. */
let answering = 0
/** Unless it follows the process. */
let isFollowing = false
let pressed: { element: Element; at: number } | undefined

export function followDrawing(): void {
  observer ??= new MutationObserver((records) => {
    const byParent = new Map<Node, MutationRecord[]>()
    for (const record of records) {
      const known = byParent.get(record.target)
      if (known) known.push(record)
      else byParent.set(record.target, [record])
    }
    const unpainted = new Set(changesThat(({ seenAt }) => seenAt === Infinity).flatMap(({ came }) => came))
    note([...byParent].flatMap(([parent, ofParent]) => changeIn(parent, ofParent, unpainted) ?? []))
  })
  observer.observe(document, { childList: true, subtree: true })
}

/** React draws what a press changes in the same turn, or with the next message that it sends itself. */
export function answerPress(): void {
  isFollowing = false
  answering += 1
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => {
    answering -= 1
    port1.close()
  }
  setTimeout(() => port2.postMessage(undefined))
}

/** What is drawn in this turn follows the process: a busy window may still be answering a press meanwhile. */
export function followProcess(): void {
  isFollowing = true
  setTimeout(() => {
    isFollowing = false
  })
}

/** What takes it away may have to ask the engine first, and is no surprise. */
export function expectAnswer(element: Element): void {
  pressed = { element, at: performance.now() }
}

/** For what stays in the document, but stands for something else now: another row, or a question that has changed. */
export function noteSwap(element: Element): void {
  note([newChange({ swapped: [element] }, answering === 0)])
}

/** Tells what the elements of a screen do. */
export function notePurposes(screen: Element, purposeOf: (id: string) => object | undefined): void {
  purposes.set(screen, purposeOf)
}

function changeIn(
  parent: Node,
  records: readonly MutationRecord[],
  unpainted: ReadonlySet<Element>,
): Change | undefined {
  const came = records.flatMap(({ addedNodes }) => [...addedNodes].filter(hasThings))
  const gone = records.flatMap(({ removedNodes, nextSibling: next }) =>
    [...removedNodes].filter(hasThings).map((element) => ({ element, parent, next })),
  )
  if (came.length + gone.length === 0) return undefined
  // The elements of a screen have places of their own, and what one draws anew is still that element.
  const hasReplaced = (root: Element) =>
    gone.length > 0 &&
    (root.closest('[data-el]') === null || (!root.matches('[data-el]') && holds(root, SCREEN)))
  const covers = came.filter((root) => root.matches(COVERS) || hasReplaced(root))
  const isLive =
    (parent instanceof Element && parent.closest(SCREEN) !== null) ||
    (gone.length > 0 ? gone.map(({ element }) => element) : came).some((root) => holds(root, LIVE))
  const { element, at } = pressed ?? { element: null, at: 0 }
  const isExpected = performance.now() - at < MEMORY_MS && gone.some((root) => root.element.contains(element))
  const seen = gone.filter(({ element }) => !unpainted.has(element))
  return newChange({ came, gone: seen, covers }, answering === 0 && isLive && !isExpected)
}

function newChange(drawn: Partial<Change>, isSurprise: boolean): Change {
  const reactionMs = isSurprise ? REACTION_MS : 0
  const isAnswer = answering > 0 && !isFollowing
  return { came: [], gone: [], covers: [], swapped: [], ...drawn, isAnswer, reactionMs, seenAt: Infinity }
}

function note(drawn: readonly Change[]): void {
  // A hidden window paints nothing, and would keep all that ever was in it.
  if (drawn.length === 0 || document.hidden) return
  const forgotten = performance.now() - MEMORY_MS
  changes = changesThat(({ seenAt }) => seenAt > forgotten).concat(drawn)
  afterPainting(() => {
    for (const change of drawn) change.seenAt = performance.now()
  })
}

export function afterPainting(run: () => void): void {
  requestAnimationFrame(() => setTimeout(run))
}

export function hasGoneByItself(element: Element): boolean {
  return changes.some(
    ({ isAnswer, gone }) => !isAnswer && gone.some((root) => root.element.contains(element)),
  )
}

export function changesThat(matter: (change: Change) => boolean): readonly Change[] {
  return changes.filter(matter)
}

/**
 * What could be pressed at a place at a time before these changes, or shortly before it. Puts back for a moment what has
 * gone: to measure it whenever anything goes would cost far more.
 */
export function lookBack(x: number, y: number, at: number, later: readonly Change[]): Thing | undefined {
  const blinking = namesOfGone()
  const hasBlinked = (root: Element) => blinking.get(root.parentNode!)?.has(nameOf(root))
  const came = new Set(
    later.flatMap(({ came, seenAt }) =>
      // What came before and has gone since was there, and so was what blinks.
      seenAt > at ? came : came.filter((root) => root.isConnected && !hasBlinked(root)),
    ),
  )
  const gone = later
    .flatMap(({ gone }) => gone)
    .filter(({ element }) => !element.isConnected && !came.has(element))
  // In a list, or on a screen that scrolls, it has the place of what has gone.
  const instead = later
    .flatMap(({ covers }) => covers)
    .filter((root) => root instanceof HTMLElement && !root.matches(COVERS)) as HTMLElement[]
  const displays = instead.map(({ style }) => style.display)

  for (const { style } of instead) style.display = 'none'
  for (const { element, parent, next } of gone.toReversed()) {
    parent.insertBefore(element, next?.parentNode === parent ? next : null)
  }
  const wasThere = (element: Element) => {
    for (let place: Element | null = element; place; place = place.parentElement) {
      if (came.has(place)) return false
    }
    return true
  }
  const hits = document.elementsFromPoint(x, y).filter(wasThere)
  const top = hits.map((hit) => thingAt(hit, x, y, wasThere)).find(canBePressed)
  const thing = top && asItLies(top)
  for (const { element } of gone) element.remove()
  for (const [index, { style }] of instead.entries()) style.display = displays[index]!
  observer?.takeRecords()
  return thing
}

/** By their parents, of all that has gone lately: what comes back blinks. */
function namesOfGone(): ReadonlyMap<Node, ReadonlySet<string>> {
  const names = new Map<Node, Set<string>>()
  for (const { element, parent } of changes.flatMap(({ gone }) => gone)) {
    const known = names.get(parent)
    if (known) known.add(nameOf(element))
    else names.set(parent, new Set([nameOf(element)]))
  }
  return names
}

/** What would take a press on the element. */
export function takerOf(element: Element): Element {
  return element.closest(TAKES_PRESSES) ?? element
}

/** The click areas of components let presses through to the screen. */
export function thingAt(hit: Element, x: number, y: number, isThere = (_: Element) => true): Element {
  const thing = hit.closest(THINGS) ?? hit
  if (!thing.matches(SCREEN)) return thing
  const id = hit.closest('[data-el]')?.getAttribute('data-el')
  const isHit = (area: Element) =>
    (!id || id.startsWith(componentOf(area)!)) && isThere(area) && isIn(area.getBoundingClientRect(), x, y)
  return [...thing.querySelectorAll(`[data-el$="${CLICK_AREA}"]`)].findLast(isHit) ?? thing
}

export function canBePressed(thing: Element): boolean {
  return thing.matches(THINGS) && !thing.matches(SCREEN)
}

export function asItLies(element: Element): Thing {
  const box = element.getBoundingClientRect()
  const [parent, dialog, purpose] = [element.parentElement, dialogOf(element), purposeOf(element)]
  return { element, parent, dialog, box, purpose }
}

/** Whether a new thing is the one that has gone, for whoever looks at it: drawn anew, or on the next screen. */
export function looksTheSame({ element, parent, dialog }: Thing, now: Element): boolean {
  if (element.isConnected || dialog !== dialogOf(now)) return false
  if (parent === now.parentElement) return nameOf(element) === nameOf(now)
  const look = lookOf(now)
  return look !== '' && look === lookOf(element)
}

/** The next pump's "Start" only looks the same. */
export function doesTheSame({ parent, purpose }: Thing, now: Element): boolean {
  return parent === now.parentElement || (purpose !== undefined && purpose === purposeOf(now))
}

function purposeOf(element: Element): string | undefined {
  const id = element.closest('[data-el]')?.getAttribute('data-el')
  const screen = element.closest(SCREEN)
  return id && screen ? JSON.stringify(purposes.get(screen)?.(id)) : undefined
}

function nameOf(element: Element): string {
  return element.getAttribute('data-el') ?? element.innerHTML
}

/** Empty without a text: it may only lie over what is seen. */
function lookOf(element: Element): string {
  const component = componentOf(element)
  const drawn = component
    ? [...element.parentElement!.children].filter((part) =>
        part.getAttribute('data-el')?.startsWith(component),
      )
    : [element]
  return drawn.some((part) => part.textContent) ? drawn.map((part) => part.innerHTML).join('') : ''
}

/** What the ids of all that a component draws begin with, for its click area. */
function componentOf(area: Element): string | undefined {
  const id = area.getAttribute('data-el')
  return id?.endsWith(CLICK_AREA) ? `${id.slice(0, -CLICK_AREA.length)}/` : undefined
}

function dialogOf(element: Element): Element | null {
  return element.closest('[role=dialog]')
}

function hasThings(node: Node): node is Element {
  return node instanceof Element && holds(node, THINGS)
}

function holds(root: Element, selector: string): boolean {
  return root.matches(selector) || root.querySelector(selector) !== null
}

export function isIn({ left, right, top, bottom }: DOMRect, x: number, y: number): boolean {
  return left <= x && x <= right && top <= y && y <= bottom
}
