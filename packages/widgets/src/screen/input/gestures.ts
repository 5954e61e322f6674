/**
 * Tells from pointers and keys which element is pressed, let go and clicked. Each view has one such machine. It knows
 * neither the page nor what an element does: a target is the key of an element or of a click area.
 *
 * A press belongs to the finger, mouse or key that began it and ends with it, however it ends: whatever is held on a
 * machine stops then. A click counts only where the same pointer went down and came up.
 */
export type GestureInput =
  /** A pointer has gone down anywhere in the window. */
  | { type: 'down'; pointer: number }
  /** The pointer that has just gone down stands on a target. */
  | { type: 'press'; pointer: number; target: string }
  /** `down` is false when the main button is no longer pressed: its release was never reported. */
  | { type: 'move'; pointer: number; inside: boolean; down: boolean }
  | { type: 'up'; pointer: number; inside: boolean }
  /** The page no longer gets the pointer, for example because the browser scrolls with it. */
  | { type: 'cancel'; pointer: number }
  | { type: 'captureLost'; pointer: number }
  /** After "up"; without a pointer it comes from assistive technology. */
  | { type: 'click'; pointer?: number | undefined; target: string }
  | { type: 'keyDown'; key: string; target: string }
  /** The key was released, with any modifiers: only the key itself counts. */
  | { type: 'keyUp'; key: string }
  | { type: 'focusLost'; target: string }
  /** The target was disabled, blocked, hidden or removed. */
  | { type: 'inoperable'; target: string }
  | { type: 'end'; reason: EndReason }

/** The events that end everything at once. */
export type EndReason = 'blur' | 'hidden' | 'screen' | 'unmount'

export type GestureEffect =
  | { type: 'press' | 'release' | 'click'; target: string }
  /** Reported even without any pressed targets, since a pulse may be running. */
  | { type: 'releaseAll'; reason: EndReason; targets: string[] }

interface Touch {
  /** Absent where the pointer went down beside all targets. */
  target?: string
  /** The pointer came up on its target, so that a click may follow. */
  finished: boolean
}

export class Gestures {
  readonly #touches = new Map<number, Touch>()
  /** Each pressed target, with the pointer or the key that began the press. */
  readonly #pressed = new Map<string, number | string>()

  get pressed(): ReadonlySet<string> {
    return new Set(this.#pressed.keys())
  }

  /** The target under a pointer that is down. */
  targetOf(pointer: number): string | undefined {
    const touch = this.#touches.get(pointer)
    return touch?.finished ? undefined : touch?.target
  }

  /** The target for which a click of this pointer would count. */
  clickableBy(pointer: number): string | undefined {
    const touch = this.#touches.get(pointer)
    return touch?.finished ? touch.target : undefined
  }

  handle(input: GestureInput): GestureEffect[] {
    switch (input.type) {
      case 'down': {
        const missedUp = this.#letGo(input.pointer)
        this.#land(input.pointer)
        return missedUp
      }
      case 'press': {
        const touch = this.#touches.get(input.pointer) ?? this.#land(input.pointer)
        touch.target = input.target
        return this.#press(input.target, input.pointer)
      }
      case 'move':
        if (!input.down) return this.#forget(input.pointer)
        return input.inside ? [] : this.#letGo(input.pointer)
      case 'up':
        return this.#lift(input.pointer, input.inside)
      case 'cancel':
        return this.#forget(input.pointer)
      case 'captureLost':
        return this.#letGo(input.pointer)
      case 'click':
        return this.#click(input.target, input.pointer)
      case 'keyDown':
        return [...this.#press(input.target, input.key), { type: 'click', target: input.target }]
      case 'keyUp':
        return this.#letGo(input.key)
      case 'focusLost':
        return typeof this.#pressed.get(input.target) === 'string' ? this.#release(input.target) : []
      case 'inoperable':
        return this.#release(input.target)
      case 'end': {
        const targets = [...this.#pressed.keys()]
        this.#pressed.clear()
        this.#touches.clear()
        return [{ type: 'releaseAll', reason: input.reason, targets }]
      }
    }
  }

  #land(pointer: number): Touch {
    for (const [other, touch] of this.#touches) {
      if (touch.finished || other === pointer) this.#touches.delete(other)
    }
    const touch = { finished: false }
    this.#touches.set(pointer, touch)
    return touch
  }

  #lift(pointer: number, inside: boolean): GestureEffect[] {
    const touch = this.#touches.get(pointer)
    const effects = this.#letGo(pointer)
    if (!touch?.target || !inside) this.#touches.delete(pointer)
    else touch.finished = true
    return effects
  }

  #click(target: string, pointer: number | undefined): GestureEffect[] {
    if (pointer !== undefined) {
      const touch = this.#touches.get(pointer)
      if (!touch?.finished || touch.target !== target) return []
      this.#touches.delete(pointer)
    }
    return [{ type: 'click', target }]
  }

  #forget(pointer: number): GestureEffect[] {
    this.#touches.delete(pointer)
    return this.#letGo(pointer)
  }

  #press(target: string, by: number | string): GestureEffect[] {
    if (this.#pressed.has(target)) return []
    this.#pressed.set(target, by)
    return [{ type: 'press', target }]
  }

  /** Ends the presses that the pointer or key has begun. */
  #letGo(by: number | string): GestureEffect[] {
    const held = [...this.#pressed].filter(([, holder]) => holder === by)
    return held.flatMap(([target]) => this.#release(target))
  }

  #release(target: string): GestureEffect[] {
    return this.#pressed.delete(target) ? [{ type: 'release', target }] : []
  }
}
