import type { ResolvedElement } from '@zelmora/project-schema'
import { badgeOf } from './alarm-badges.ts'
import { type ElementState, elementState, type LiveInputs } from './element-state.ts'
import { overrideChanges } from './live-overrides.ts'
import { sameContent } from './same-content.ts'
import type { PlannedElement, ScreenPlan } from './screen-plan.ts'

const GONE: ElementState = { shown: false, dyn: {} }

/**
 * The states of a shown screen's elements. Changes only mark elements; `update`, once a frame, works out the marked
 * ones and tells the subscribers of those whose state differs.
 */
export class LiveScreen {
  #plan: ScreenPlan
  #inputs: LiveInputs
  #states = new Map<string, ElementState>()
  #marked = new Set<PlannedElement>()
  readonly #subscribers = new Map<string, Set<() => void>>()

  constructor(plan: ScreenPlan, inputs: LiveInputs) {
    this.#plan = plan
    this.#inputs = inputs
    for (const planned of plan.elements) this.#states.set(planned.id, elementState(plan, planned, inputs))
  }

  get plan(): ScreenPlan {
    return this.#plan
  }

  stateOf(id: string): ElementState {
    return this.#states.get(id) ?? GONE
  }

  /** Answers a function that ends the subscription. */
  subscribe(id: string, changed: () => void): () => void {
    const subscribers = this.#subscribers.get(id) ?? new Set()
    this.#subscribers.set(id, subscribers.add(changed))
    return () => {
      subscribers.delete(changed)
      if (subscribers.size === 0 && this.#subscribers.get(id) === subscribers) this.#subscribers.delete(id)
    }
  }

  tagChanged(tag: string): void {
    for (const planned of this.#plan.readers.get(tag) ?? []) this.#marked.add(planned)
  }

  /**
   * Takes new inputs. Marks the elements that new overrides or alarms can change, or for other inputs every element.
   */
  change(changes: Partial<LiveInputs>): void {
    const before = this.#inputs
    const now = { ...before, ...changes }
    this.#inputs = now
    const isOverridden = overrideChanges(before.overrides, now.overrides)
    const { overrides: _, alarms: __, ...others } = changes
    const isWide = Object.keys(others).length > 0
    for (const planned of this.#plan.elements) {
      const { id, bTag } = planned
      const hasNewBadge = !sameContent(badgeOf(bTag, before.alarms), badgeOf(bTag, now.alarms))
      if (isWide || hasNewBadge || isOverridden(id)) this.#marked.add(planned)
    }
  }

  /** Takes over a new plan of the same screen. Animations that are still there keep their last good values. */
  replan(plan: ScreenPlan): void {
    const before = this.#states
    for (const { id, el } of plan.elements) {
      const known = this.#plan.byId.get(id)
      // With other parameters, the element stands for another machine, whose last values are not known.
      if (known && !sameContent(known.el.animations, el.animations)) before.set(id, GONE)
    }
    this.#plan = plan
    this.#marked = new Set(plan.elements.filter(({ id }) => before.has(id)))
    this.#states = new Map(
      plan.elements.map((planned) => [
        planned.id,
        before.get(planned.id) ?? elementState(plan, planned, this.#inputs),
      ]),
    )
  }

  /** Works out the marked elements; answers those whose state has changed. */
  update(): PlannedElement[] {
    const changed: PlannedElement[] = []
    for (const planned of this.#marked) {
      const before = this.#states.get(planned.id)
      const state = elementState(this.#plan, planned, this.#inputs, before)
      if (state === before) continue
      this.#states.set(planned.id, state)
      changed.push(planned)
    }
    this.#marked.clear()
    for (const { id } of changed) for (const tell of this.#subscribers.get(id) ?? []) tell()
    return changed
  }

  /** Whether the element and everything around it is drawn. */
  isDrawn(id: string): boolean {
    const parent = this.#plan.byId.get(id)?.parent
    return this.stateOf(id).shown && (parent === undefined || this.isDrawn(parent))
  }

  /** Whether the element is drawn, clickable and not blocked. */
  isOperable(id: string): boolean {
    const state = this.stateOf(id)
    return state.shown && state.clickable && !state.blocked && this.isDrawn(id)
  }

  /**
   * The elements for hit tests of click areas, in screen coordinates. Of the click areas themselves, only those that
   * are drawn and enabled, at their present places.
   */
  liveHotspots(): ResolvedElement[] {
    return [...this.#plan.places.values()].flatMap((element) => {
      if (!element.hotspot) return [element]
      const state = this.stateOf(element.id)
      return state.shown && state.enabled ? [state.el] : []
    })
  }
}
