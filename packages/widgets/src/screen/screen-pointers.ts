import { claimedHotspot, isInnerControl, type ResolvedElement } from '@zelmora/project-schema'
import type { KeyboardEvent, MouseEvent, PointerEvent, SyntheticEvent } from 'react'
import type { ShownScreen } from './shown-screen.ts'

/**
 * Reads the events of the page for one screen box: which element or click area they are for, and whether a pointer is
 * still on it. Screens can stand inside each other, and a dialog of a screen stands elsewhere in the page although
 * React hands its events on to the screen.
 */
export class ScreenPointers {
  readonly #shown: ShownScreen
  readonly #box: { readonly current: HTMLElement | null }
  /** The box under each pointer that is down. */
  readonly #boxes = new Map<number, Element>()

  constructor(shown: ShownScreen, box: { readonly current: HTMLElement | null }) {
    this.#shown = shown
    this.#box = box
  }

  get #root(): HTMLElement {
    return this.#box.current!
  }

  /**
   * Follows pointers and keys until they go up anywhere in the window, whatever stops their events on the way. Answers
   * a function that ends this.
   */
  listen(): () => void {
    const end = new AbortController()
    const options = { signal: end.signal, capture: true }
    const shown = this.#shown
    window.addEventListener(
      'pointerdown',
      ({ pointerId }) => shown.handle({ type: 'down', pointer: pointerId }),
      options,
    )
    window.addEventListener('pointermove', (event) => this.#move(event), options)
    window.addEventListener('pointerup', (event) => this.#up(event), options)
    window.addEventListener('pointercancel', (event) => this.#leave('cancel', event), options)
    window.addEventListener('lostpointercapture', (event) => this.#leave('captureLost', event), options)
    window.addEventListener('keyup', (event) => shown.handle({ type: 'keyUp', key: keyOf(event) }), options)
    const signal = { signal: end.signal }
    window.addEventListener('blur', () => shown.handle({ type: 'end', reason: 'blur' }), signal)
    const hide = () => shown.handle({ type: 'end', reason: 'hidden' })
    window.addEventListener('pagehide', hide, signal)
    document.addEventListener(
      'visibilitychange',
      () => document.visibilityState === 'hidden' && hide(),
      signal,
    )
    return () => end.abort()
  }

  readonly onPointerDown = (event: PointerEvent): void => {
    if (event.button !== 0) return
    const target = this.#targetOf(event)
    if (!target) return
    event.stopPropagation()
    const { pointerId } = event
    const box = target.box ?? this.#root
    this.#boxes.set(pointerId, box)
    // After this, the box gets the pointer's moves and its end from anywhere, and nothing else reacts to them.
    if (target.box && isHeldDown(this.#shown.live.plan.byId.get(target.id)!.el)) {
      box.setPointerCapture(pointerId)
    }
    this.#shown.handle({ type: 'press', pointer: pointerId, target: target.id })
  }

  readonly onClick = (event: MouseEvent): void => {
    // React types clicks as mouse events. The browser also tells the pointer, which is -1 for a click without one.
    const { pointerId } = event.nativeEvent as unknown as { pointerId: number }
    const pressed = this.#shown.operator.gestures.clickableBy(pointerId)
    const isArea =
      pressed !== undefined && this.#isClickArea(pressed) && this.#root.contains(event.target as Node)
    const target = isArea ? pressed : this.#targetOf(event)?.id
    if (target === undefined) return
    event.stopPropagation()
    this.#shown.handle({ type: 'click', target, pointer: pointerId < 0 ? undefined : pointerId })
  }

  readonly onKeyDown = (event: KeyboardEvent): void => {
    const box = event.target as HTMLElement
    const id = this.#ownBox(box) === box ? box.dataset.el : undefined
    if (id === undefined || !isActivating(event)) return
    const { live } = this.#shown
    const state = live.stateOf(id)
    if (!state.shown || !state.clickable) return
    event.preventDefault()
    event.stopPropagation()
    if (!event.repeat && !state.blocked) {
      this.#shown.handle({ type: 'keyDown', key: keyOf(event.nativeEvent), target: id })
    }
  }

  readonly onBlur = (event: SyntheticEvent): void => {
    const { el } = (event.target as HTMLElement).dataset
    if (el !== undefined && this.#root.contains(event.target as Node)) {
      this.#shown.handle({ type: 'focusLost', target: el })
    }
  }

  /** While a touch holds an output, a long press must not open a menu, and no drag may begin. */
  readonly onContextMenu = (event: SyntheticEvent): void => {
    if (this.#targetOf(event as PointerEvent)) event.preventDefault()
  }

  #move(event: globalThis.PointerEvent): void {
    const { pointerId, buttons } = event
    if (this.#shown.operator.gestures.targetOf(pointerId) === undefined) return
    this.#shown.handle({
      type: 'move',
      pointer: pointerId,
      inside: this.#isInside(event),
      down: (buttons & 1) !== 0,
    })
  }

  #up(event: globalThis.PointerEvent): void {
    this.#shown.handle({ type: 'up', pointer: event.pointerId, inside: this.#isInside(event) })
    this.#boxes.delete(event.pointerId)
  }

  #leave(type: 'cancel' | 'captureLost', { pointerId }: globalThis.PointerEvent): void {
    this.#shown.handle({ type, pointer: pointerId })
    if (type === 'cancel') this.#boxes.delete(pointerId)
  }

  /** Whether the pointer is still on the element that it has pressed, at that element's present place. */
  #isInside({ pointerId, clientX, clientY }: globalThis.PointerEvent): boolean {
    const target = this.#shown.operator.gestures.targetOf(pointerId)
    const box = this.#boxes.get(pointerId)
    if (target === undefined || !box?.isConnected) return false
    if (!this.#isClickArea(target)) {
      const { left, right, top, bottom } = box.getBoundingClientRect()
      return left <= clientX && clientX <= right && top <= clientY && clientY <= bottom
    }
    const point = this.#screenPoint(clientX, clientY)
    const state = this.#shown.live.stateOf(target)
    if (!point || !state.shown) return false
    const { x, y, w, h } = state.el
    return x <= point.x && point.x <= x + w && y <= point.y && point.y <= y + h
  }

  #isClickArea(id: string): boolean {
    return this.#shown.live.plan.byId.get(id)?.el.hotspot ?? false
  }

  /**
   * The nearest button around the pressed place, or else the click area there; `undefined` for a place outside this
   * screen.
   */
  #targetOf(event: MouseEvent | PointerEvent): { id: string; box?: HTMLElement } | undefined {
    const { live, screen } = this.#shown
    const hit = event.target as Element
    if (screen.mode !== 'live' || !this.#root.contains(hit)) return undefined
    const own = this.#ownBox(hit)
    for (let box = own; box; box = this.#ownBox(box.parentElement)) {
      const id = box.dataset.el!
      const state = live.stateOf(id)
      if (state.shown && state.clickable) return { id, box }
      // The control is disabled. The elements around it must not act in its place.
      if (isInnerControl(live.plan.byId.get(id)!.el)) return undefined
    }
    const point = this.#screenPoint(event.clientX, event.clientY)
    const area = point && claimedHotspot(live.liveHotspots(), point.x, point.y, own?.dataset.el)
    return area && { id: area.id }
  }

  /** The nearest element box of this screen. Boxes of a screen that is embedded in it do not count. */
  #ownBox(from: Element | null): HTMLElement | undefined {
    let box = from?.closest<HTMLElement>('[data-el]')
    while (box && this.#root.contains(box)) {
      const screen = box.closest('.hmi-screen')
      if (screen === this.#root) return box
      box = screen?.parentElement?.closest<HTMLElement>('[data-el]')
    }
    return undefined
  }

  /** A place in the screen's own pixels, since the stage scales the screen. */
  #screenPoint(clientX: number, clientY: number): { x: number; y: number } | undefined {
    const { left, top, width, height } = this.#root.getBoundingClientRect()
    if (width === 0 || height === 0) return undefined
    return {
      x: ((clientX - left) / width) * this.#root.offsetWidth,
      y: ((clientY - top) / height) * this.#root.offsetHeight,
    }
  }
}

/** Whether it matters how long the element stays pressed. */
export function isHeldDown({ events: { click, press, release } }: Pick<ResolvedElement, 'events'>): boolean {
  return Boolean(press?.length || release?.length) || click.some(({ type }) => type === 'momentary')
}

function keyOf({ code, key }: globalThis.KeyboardEvent): string {
  return code || key
}

function isActivating({ key, altKey, metaKey, ctrlKey }: KeyboardEvent): boolean {
  return (key === 'Enter' || key === ' ') && !altKey && !metaKey && !ctrlKey
}
