import type { ElementState, LiveInputs } from './element-state.ts'
import type { PlannedElement, ScreenPlan } from './screen-plan.ts'

/**
 * The states of a shown screen's elements. Changes only mark elements; `update`, once a frame, works out the marked
 * ones and tells the subscribers of those whose state differs.
 *
 * Usage: `tagChanged` from each tag watch, `change` for everything else, `stateOf` and `subscribe` for
 * `useSyncExternalStore` of each element box.
 */
export interface LiveScreen {
  readonly plan: ScreenPlan
  stateOf(id: string): ElementState
  /** Returns the end of the subscription. */
  subscribe(id: string, callback: () => void): () => void
  tagChanged(tag: string): void
  /** Marks the elements that new overrides, alarms or rights can change. */
  change(inputs: Partial<LiveInputs>): void
  /** For a new plan of the same screen; the animations keep their last good values. */
  replan(plan: ScreenPlan): void
  /** Answers the elements whose state has changed. */
  update(): readonly PlannedElement[]
  /** Drawn, with everything around it, clickable and not blocked. */
  isOperable(id: string): boolean
}
