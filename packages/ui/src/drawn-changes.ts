/** What can be pressed, and what has lately come, gone or moved in the window: somebody may have seen something else. */

/** As it lay there when it was last looked at. */
export interface Thing {
  element: Element
  parent: Element | null
  dialog: Element | null
  box: DOMRect
}

interface Gone {
  element: Element
  parent: Node
  previous: Node | null
  next: Node | null
}

/** What was drawn inside one element in one go. */
export interface Change {
  came: readonly Element[]
  gone: readonly Gone[]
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
let changes: Change[] = []
let observer: MutationObserver | undefined
/** While it is not 0, what is drawn answers a press. */
let answering = 0
let pressed: { element: Element; at: number } | undefined

export function followDrawing(): void {
  observer ??= new MutationObserver((records) => {
    const byParent = new Map<Node, MutationRecord[]>()
    for (const record of records) {
      const known = byParent.get(record.target)
      if (known) known.push(record)
      else byParent.set(record.target, [record])
    }
    for (const [parent, ofParent] of byParent) noteDrawing(parent, ofParent)
  })
  observer.observe(document, { childList: true, subtree: true })
}

/** React draws what a press changes in the same turn, or with the next message that it sends itself. */
export function answerPress(): void {
  answering += 1
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => {
    answering -= 1
    port1.close()
  }
  setTimeout(() => port2.postMessage(undefined))
}

/** What takes it away may have to ask the engine first, and is no surprise. */
export function expectAnswer(element: Element): void {
  pressed = { element, at: performance.now() }
}

/** For what stays in the document, but stands for something else now: another row, or a question that has changed. */
export function noteSwap(element: Element): void {
  note({ came: [], gone: [], covers: [], swapped: [element] }, answering === 0)
}

/** Of a screen, which may be gone when it is asked what one of its elements did. */
export function notePurposes(screen: Element, purposeOf: (id: string) => object | undefined): void {
  purposes.set(screen, purposeOf)
}

function noteDrawing(parent: Node, records: readonly MutationRecord[]): void {
  const came = records.flatMap(({ addedNodes }) => [...addedNodes].filter(hasThings))
  const gone = records.flatMap(({ removedNodes, previousSibling: previous, nextSibling: next }) =>
    [...removedNodes].filter(hasThings).map((element) => ({ element, parent, previous, next })),
  )
  if (came.length + gone.length === 0) return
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
  const seen = gone.filter(({ element }) => wasPainted(element))
  note({ came, gone: seen, covers, swapped: [] }, answering === 0 && isLive && !isExpected)
}

function wasPainted(element: Element): boolean {
  return !changes.some(({ seenAt, came }) => seenAt === Number.POSITIVE_INFINITY && came.includes(element))
}

function note(drawn: Pick<Change, 'came' | 'gone' | 'covers' | 'swapped'>, isSurprise: boolean): void {
  const forgotten = performance.now() - MEMORY_MS
  changes = changes.filter(({ seenAt }) => seenAt > forgotten)
  const change = {
    ...drawn,
    isAnswer: answering > 0,
    seenAt: Number.POSITIVE_INFINITY,
    reactionMs: isSurprise ? REACTION_MS : 0,
  }
  changes.push(change)
  afterPainting(() => {
    change.seenAt = performance.now()
  })
}

export function afterPainting(run: () => void): void {
  requestAnimationFrame(() => setTimeout(run))
}

export function changesThat(matter: (change: Change) => boolean): readonly Change[] {
  return changes.filter(matter)
}

/**
 * What could be pressed at a place at a time before these changes, or shortly before it. Puts back for a moment what has
 * gone: to measure it whenever anything goes would cost far more.
 */
export function lookBack(x: number, y: number, at: number, later: readonly Change[]): Thing | undefined {
  const came = later.flatMap(({ came, seenAt }) =>
    // What came before and has gone since was there, and so was what blinks.
    seenAt > at ? came : came.filter((root) => root.isConnected && !hasBlinked(root)),
  )
  const gone = later.flatMap(({ gone }) => gone).filter(({ element }) => !element.isConnected)
  for (const one of gone.toReversed()) one.parent.insertBefore(one.element, placeOf(one))
  const wasThere = (element: Element) => !came.some((root) => root.contains(element))
  const hits = document.elementsFromPoint(x, y).filter(wasThere)
  const top = hits.map((hit) => thingAt(hit, x, y, wasThere)).find(canBePressed)
  const thing = top && asItLies(top)
  for (const { element } of gone) element.remove()
  observer?.takeRecords()
  return thing
}

/** Before what has come instead, which would push it away on a screen that scrolls. */
function placeOf({ parent, previous, next }: Gone): Node | null {
  if (!previous) return parent.firstChild
  if (previous.parentNode === parent) return previous.nextSibling
  return next?.parentNode === parent ? next : null
}

function hasBlinked(root: Element): boolean {
  return changes.some(({ gone }) =>
    gone.some(({ element, parent }) => parent === root.parentNode && nameOf(element) === nameOf(root)),
  )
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
  return { element, parent: element.parentElement, dialog: dialogOf(element), box }
}

/** Whether a new thing is the one that has gone, for whoever looks at it: drawn anew, or on the next screen. */
export function looksTheSame({ element, parent, dialog }: Thing, now: Element): boolean {
  if (element.isConnected || dialog !== dialogOf(now)) return false
  if (parent === now.parentElement) return nameOf(element) === nameOf(now)
  const look = lookOf(now)
  return look !== '' && look === lookOf(element)
}

/** The next pump's "Start" only looks the same. */
export function doesTheSame({ element, parent }: Thing, now: Element): boolean {
  const purpose = purposeOf(now)
  return purpose === purposeOf(element) && (purpose !== undefined || parent === now.parentElement)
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
